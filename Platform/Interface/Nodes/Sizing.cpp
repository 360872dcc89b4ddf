/*
 * Changes the size or position that wrapped content gets in the layout. A wrapper turns the
 * proposal it receives into one for its child, and the child's measured size into its own. Where
 * it alters the proposal, measuring and arranging both go through the same inner() function, and
 * have to, or the child would be placed for another size than was measured. The modifiers at the
 * end create these nodes; SizeReportNode differs in that it only tells a handler the size that
 * came out.
 */
#include "Platform/Interface/Sizing.h"

#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Nodes/StackLayout.h"

#include <algorithm>

namespace platform::ui {
namespace {

/// A wrapper whose values only matter to the layout.
template <class NodeType, class Values>
class LayoutWrapper : public NodeWith<NodeType, WrapperNode, Values> {
protected:
    void update(const Recipe* previous) override
    {
        // The comparison leaves out the content, which is passed on by show() below. A value added
        // to one of the structs must be added to its hasSameLayout too, or changing it won't lead
        // to a new layout.
        if (!previous || !this->valuesOf(*previous).hasSameLayout(this->values()))
            this->invalidateLayout();
        this->show(this->values().content);
    }
};

std::optional<double> less(std::optional<double> length, double by)
{
    // A length that isn't set stays unset, and one that is never falls below zero: 10 less 16
    // gives 0.
    return length ? std::optional(std::max(0.0, *length - by)) : length;
}

struct PaddingValues {
    Element content;
    Edges edges;
    bool hasSameLayout(const PaddingValues& other) const { return edges == other.edges; }
};

class PaddingNode final : public LayoutWrapper<PaddingNode, PaddingValues> {
protected:
    Measured measureFor(const Proposal& proposal) override
    {
        if (!child())
            return {};
        const Edges& edges = values().edges;
        // With 8 on every side and a width of 100 proposed, the child is offered 84. If it takes
        // 84 by 20 with a baseline at 15, the result is 100 by 36 with the baseline at 23.
        Measured result = child()->measure(inner(proposal));
        // Negative edges can take away more than the child's size, hence the lower limit of zero.
        result.size.width = std::max(0.0, result.size.width + edges.before() + edges.after());
        result.size.height = std::max(0.0, result.size.height + edges.above() + edges.below());
        for (auto* baseline : {&result.firstBaseline, &result.lastBaseline})
            if (*baseline)
                **baseline += edges.above();
        return result;
    }
    void arrange(Size, const Proposal& proposal) override
    {
        if (child())
            child()->placeFromLeading({values().edges.before(), values().edges.above()}, inner(proposal));
    }

private:
    Proposal inner(const Proposal& proposal) const
    {
        const Edges& edges = values().edges;
        return {
            less(proposal.width, edges.before() + edges.after()), less(proposal.height, edges.above() + edges.below())};
    }
};

/// One direction of a frame.
struct Bounds {
    std::optional<double> fixed, least, ideal, greatest;

    // What the child is offered. With least 50 and greatest 200, a proposal of 300 becomes 200 and
    // one of 20 becomes 50. Without a proposal the ideal length is used, within the same limits,
    // and without that the child stays free to choose. If greatest is below least, least wins.
    std::optional<double> offered(std::optional<double> proposed) const
    {
        if (fixed)
            return fixed;
        if (!proposed)
            proposed = ideal;
        if (!proposed)
            return proposed;
        return std::min(
            std::max(*proposed, least.value_or(0)), std::max(greatest.value_or(infinity), least.value_or(0)));
    }
    // What the frame takes once the child has its length. A least length lets the frame be smaller
    // than its child: least 100, child 250 and proposal 150 give 150. A greatest length lets it
    // grow to the proposal: greatest 200, child 40 and proposal 300 give 200. With neither a
    // proposal nor an ideal the frame keeps to the child within its limits.
    double result(double child, std::optional<double> proposed) const
    {
        if (fixed)
            return *fixed;
        const double wanted = proposed.value_or(ideal.value_or(child));
        double length = child;
        // The ideal length replaces the child's only where nothing is proposed.
        if (ideal && !proposed)
            length = *ideal;
        if (least)
            length = std::max(*least, std::min(length, wanted));
        if (greatest)
            length = std::max(least.value_or(0), std::min(*greatest, std::max(length, wanted)));
        return length;
    }
};

struct FrameValues {
    Element content;
    Frame frame;
    bool hasSameLayout(const FrameValues& other) const { return frame == other.frame; }
    // The order has to be that of the fields in Bounds: fixed, least, ideal, greatest.
    Bounds across() const { return {frame.width, frame.minWidth, frame.idealWidth, frame.maxWidth}; }
    Bounds down() const { return {frame.height, frame.minHeight, frame.idealHeight, frame.maxHeight}; }
};

class FrameNode final : public LayoutWrapper<FrameNode, FrameValues> {
protected:
    Measured measureFor(const Proposal& proposal) override
    {
        const Measured own = child() ? child()->measure(inner(proposal)) : Measured();
        Measured result = own;
        result.size = {values().across().result(own.size.width, proposal.width),
            values().down().result(own.size.height, proposal.height)};
        // The baselines move with the child: one that is 20 high and centred in 50 starts at 15,
        // so its baseline at 12 becomes 27.
        const double y = alignedOrigin(values().frame.alignment, result.size, own.size).y;
        for (auto* baseline : {&result.firstBaseline, &result.lastBaseline})
            if (*baseline)
                **baseline += y;
        return result;
    }
    void arrange(Size size, const Proposal& proposal) override
    {
        if (!child())
            return;
        const Proposal given = inner(proposal);
        // Measured once more with the same proposal, because alignment needs the child's own size
        // and not the frame's.
        child()->placeFromLeading(alignedOrigin(values().frame.alignment, size, child()->measure(given).size), given);
    }

private:
    Proposal inner(const Proposal& proposal) const
    {
        return {values().across().offered(proposal.width), values().down().offered(proposal.height)};
    }
};

struct IdealValues {
    Element content;
    bool width;
    bool height;
    bool hasSameLayout(const IdealValues& other) const { return width == other.width && height == other.height; }
};

class IdealNode final : public LayoutWrapper<IdealNode, IdealValues> {
protected:
    Measured measureFor(const Proposal& proposal) override { return WrapperNode::measureFor(inner(proposal)); }
    void arrange(Size size, const Proposal& proposal) override { WrapperNode::arrange(size, inner(proposal)); }

private:
    Proposal inner(const Proposal& proposal) const
    {
        // Leaving a direction without a proposal is what makes the content choose its own length
        // there; the other direction is passed on unchanged.
        return {values().width ? std::nullopt : proposal.width, values().height ? std::nullopt : proposal.height};
    }
};

struct PriorityValues {
    Element content;
    double priority;
    bool hasSameLayout(const PriorityValues& other) const { return priority == other.priority; }
};

class PriorityNode final : public LayoutWrapper<PriorityNode, PriorityValues> {
public:
    double layoutPriority() const override { return values().priority; }
};

struct OffsetValues {
    Element content;
    Point by;
    bool hasSameLayout(const OffsetValues& other) const { return by == other.by; }
};

// Measuring isn't overridden, so the size reported is the one without the offset; just the child's
// place changes.
class OffsetNode final : public LayoutWrapper<OffsetNode, OffsetValues> {
protected:
    void arrange(Size, const Proposal& proposal) override
    {
        if (child())
            child()->placeFromLeading(values().by, proposal);
    }
};

struct BaselineValues {
    Element content;
    double fraction;
    bool hasSameLayout(const BaselineValues& other) const { return fraction == other.fraction; }
};

class BaselineNode final : public LayoutWrapper<BaselineNode, BaselineValues> {
protected:
    Measured measureFor(const Proposal& proposal) override
    {
        Measured result = WrapperNode::measureFor(proposal);
        // Replaces both baselines of the content: with a height of 40 and a fraction of 0.5 they
        // lie at 20.
        result.firstBaseline = result.lastBaseline = result.size.height * values().fraction;
        return result;
    }
};

struct SizeReportValues {
    Element content;
    Handler<void(Size)> changed;
};

class SizeReportNode final : public NodeWith<SizeReportNode, WrapperNode, SizeReportValues> {
protected:
    void update(const Recipe*) override { show(values().content); }
    void arrange(Size size, const Proposal& proposal) override
    {
        WrapperNode::arrange(size, proposal);
        // Nothing has been reported at first, which equals no size, so the first layout calls the
        // handler even for an empty size.
        if (reported_ == size)
            return;
        reported_ = size;
        // Put off until the refresh is over, so that a handler that changes state doesn't do so in
        // the middle of a layout. Handler and size are copied, so the call doesn't depend on this
        // node still existing.
        scene().afterRefresh([changed = values().changed, size] { changed(size); });
    }

private:
    std::optional<Size> reported_;
};

template <class NodeType, class... Rest>
Modifier wrapped(Rest... rest)
{
    // An empty element stays empty and doesn't become a node that takes up space, such as padding
    // around nothing.
    return [=](Element element) { return element ? makeElement<NodeType>({std::move(element), rest...}) : Element(); };
}

} // namespace

Modifier padding(double everySide) { return padding({.horizontal = everySide, .vertical = everySide}); }

Modifier padding(Edges edges) { return wrapped<PaddingNode>(edges); }

Modifier frame(Frame frame)
{
    // Unlike wrapped(), this makes a node for an empty element too, so a frame with fixed lengths
    // still takes up its space.
    return [=](Element element) { return makeElement<FrameNode>({std::move(element), frame}); };
}

Modifier frame(double width, double height, Alignment alignment)
{
    return frame({.width = width, .height = height, .alignment = alignment});
}

Modifier fillWidth(Horizontal alignment)
{
    // With no upper limit the frame grows to whatever width is proposed, while the height stays
    // the content's. Where no width is proposed, it keeps the content's width.
    return frame({.maxWidth = infinity, .alignment = {alignment, Vertical::center}});
}

Modifier fill(Alignment alignment)
{
    return frame({.maxWidth = infinity, .maxHeight = infinity, .alignment = alignment});
}

Modifier idealSize() { return wrapped<IdealNode>(true, true); }

Modifier idealWidth() { return wrapped<IdealNode>(true, false); }

Modifier idealHeight() { return wrapped<IdealNode>(false, true); }

Modifier layoutPriority(double priority) { return wrapped<PriorityNode>(priority); }

Modifier offset(double x, double y) { return wrapped<OffsetNode>(Point{x, y}); }

Modifier baselineAt(double fractionOfHeight) { return wrapped<BaselineNode>(fractionOfHeight); }

Modifier onSize(Handler<void(Size)> changed) { return wrapped<SizeReportNode>(changed); }

} // namespace platform::ui
