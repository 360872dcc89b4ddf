/*
 * Three containers whose content depends on the space they get. One shows the first of several
 * alternatives that fits, one builds its content from the size it was given, and one leaves
 * measuring and placing to a layout object. That object reaches the member nodes through Subview,
 * whose methods pass each call on to the node. What is shown or built is settled in arrange, since
 * only then is the final size known.
 */
#include "Platform/Interface/Layout.h"

#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Nodes/ViewNode.h"

namespace platform::ui {
namespace {

struct FittingValues {
    bool countsWidth;
    bool countsHeight;
    Elements alternatives;
};

class FittingNode final : public NodeWith<FittingNode, ContainerNode, FittingValues> {
protected:
    void update(const Recipe*) override { show(values().alternatives); }

    Measured measureFor(const Proposal& proposal) override
    {
        Node* const node = fitting(proposal);
        return node ? node->measure(proposal) : Measured();
    }

    void arrange(Size, const Proposal& proposal) override
    {
        Node* const shown = fitting(proposal);
        // The alternatives all stay members, so those not chosen have to be concealed, and one
        // chosen again has to be revealed.
        for (const auto& member : members())
            member->setConcealed(member.get() != shown);
        if (shown)
            shown->placeFromLeading({}, proposal);
    }

private:
    // Measuring and arranging both ask this, so they agree on the alternative as long as they get
    // the same proposal.
    Node* fitting(const Proposal& proposal) const
    {
        constexpr double tolerance = 0.01;
        // A side that counts is left open, to learn how large the alternative would like to be.
        // With 200 offered, ideal widths of 320 and 180 select the second.
        const Proposal open{values().countsWidth ? std::nullopt : proposal.width,
            values().countsHeight ? std::nullopt : proposal.height};
        for (const auto& member : members()) {
            const Size ideal = member->measure(open).size;
            // A side without a proposal has no limit, so anything fits there. The tolerance keeps
            // sums of fractions from rejecting an exact fit.
            if ((!values().countsWidth || ideal.width <= proposal.width.value_or(infinity) + tolerance) &&
                (!values().countsHeight || ideal.height <= proposal.height.value_or(infinity) + tolerance))
                return member.get();
        }
        // If nothing fits, the last alternative is shown all the same.
        return members().empty() ? nullptr : members().back().get();
    }
};

struct ReaderValues {
    Handler<Element(Size)> content;
};

class ReaderNode final : public NodeWith<ReaderNode, BuildingNode, ReaderValues> {
protected:
    void update(const Recipe*) override
    {
        // Only marks the content as outdated. It is built in the next arrange, which knows the
        // size to pass.
        isCurrent_ = false;
        invalidateLayout();
    }
    void rebuild() override { update(nullptr); }

    Measured measureFor(const Proposal& proposal) override
    {
        // Can't depend on the content, which doesn't exist before the size is settled.
        return {{proposal.width.value_or(10), proposal.height.value_or(10)}};
    }

    void arrange(Size size, const Proposal&) override
    {
        // Arranging again at the same size keeps the content, so the handler runs once for each
        // size or update.
        if (!isCurrent_ || size != built_) {
            built_ = size;
            isCurrent_ = true;
            build(recipe(), [&] { return values().content(size); });
        }
        if (child())
            child()->placeFromLeading({}, {size.width, size.height});
    }

private:
    Size built_;
    bool isCurrent_ = false;
};

struct ArrangedValues {
    std::shared_ptr<const AnyLayout> layout;
    Elements members;
};

class ArrangedNode final : public NodeWith<ArrangedNode, ContainerNode, ArrangedValues> {
protected:
    void update(const Recipe*) override
    {
        invalidateLayout();
        show(values().members);
    }

    Measured measureFor(const Proposal& proposal) override
    {
        return {values().layout->sizeThatFits(proposal, subviews())};
    }

    void arrange(Size size, const Proposal&) override
    {
        // The layout may hide members through Subview::hide. Revealing them all first means that
        // it has to hide only those it leaves out this time.
        for (const auto& member : members())
            member->setConcealed(false);
        values().layout->place(size, subviews());
    }

private:
    // Made anew for each call, in the order of the members, so that it matches those present now.
    Subviews subviews() const
    {
        Subviews views;
        for (const auto& member : members())
            views.emplace_back(*member);
        return views;
    }
};

} // namespace

ViewThatFits::ViewThatFits(Elements alternatives)
    : Element(makeElement<FittingNode>({true, true, std::move(alternatives)}))
{}

// The other side is neither left open nor compared: its proposal goes to the alternatives as it
// is.
ViewThatFits::ViewThatFits(Axis axis, Elements alternatives)
    : Element(makeElement<FittingNode>({axis == Axis::horizontal, axis == Axis::vertical, std::move(alternatives)}))
{}

GeometryReader::GeometryReader(Handler<Element(Size)> content) : Element(makeElement<ReaderNode>({std::move(content)}))
{}

Arranged::Arranged(std::shared_ptr<const AnyLayout> layout, Elements members)
    : Element(makeElement<ArrangedNode>({std::move(layout), std::move(members)}))
{}

Size Subview::size(Proposal proposal) const { return node_->measure(proposal).size; }

double Subview::priority() const { return node_->layoutPriority(); }

void Subview::place(Point origin, Proposal proposal) const { node_->placeFromLeading(origin, proposal); }

void Subview::hide() const { node_->setConcealed(true); }

} // namespace platform::ui
