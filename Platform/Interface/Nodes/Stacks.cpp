/*
 * Lays out rows, columns, layers, spacers and dividers. The constructors at the end pack their
 * arguments into a values struct and make the element for the node class that does the work.
 * Layout has two steps: measureFor() finds the size for a proposal, and arrange() works out the
 * same offers again to place the members, so both have to divide the room alike. Spacers and
 * dividers hold no members; they ask their parent for its stackAxis() to learn which way they run.
 */
#include "Platform/Interface/Stacks.h"

#include "Platform/Interface/Color.h"
#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/StackLayout.h"

#include <cmath>

namespace platform::ui {
namespace {

// The gap before something of this length, counted from the leading edge. In a room of 100, a
// length of 40 begins at 0, 30 or 60 for leading, center and trailing. A length greater than the
// room gives a negative start for the last two, so that a centered one sticks out equally on both
// sides.
double alongStart(Horizontal alignment, double room, double length)
{
    return alignment == Horizontal::leading ? 0 : (room - length) / (alignment == Horizontal::center ? 2 : 1);
}

struct RowValues {
    HStack::Style style;
    Elements members;
};

class RowNode final : public NodeWith<RowNode, ContainerNode, RowValues> {
public:
    std::optional<Axis> stackAxis() const override { return Axis::horizontal; }

protected:
    void update(const Recipe* previous) override
    {
        // Spacing and alignment move the members without changing them, so a change has to
        // invalidate the layout here. The members are handed on in any case.
        if (previous && (valuesOf(*previous).style.spacing != values().style.spacing ||
                            valuesOf(*previous).style.alignment != values().style.alignment))
            invalidateLayout();
        show(values().members);
    }

    Measured measureFor(const Proposal& proposal) override
    {
        return arranged(proposal, [](Node&, Point, const Proposal&) {});
    }

    // The given size isn't used: arranged() derives the row's height from its members again and
    // aligns them within that.
    void arrange(Size, const Proposal& proposal) override
    {
        arranged(proposal,
            [](Node& member, Point origin, const Proposal& given) { member.placeFromLeading(origin, given); });
    }

private:
    // Serves both steps, with a `place` that does nothing while measuring, so that size and
    // positions can't drift apart. It takes two loops because a member's y depends on the heights
    // of those after it too.
    template <class Place>
    Measured arranged(const Proposal& proposal, Place place)
    {
        const auto& style = values().style;
        const std::vector<Proposal> proposals = proposalsInStack(members(), Axis::horizontal, style.spacing, proposal);
        const bool isOnBaseline =
            style.alignment == Vertical::firstTextBaseline || style.alignment == Vertical::lastTextBaseline;
        double above = 0; // the common baseline, or just the greatest height
        double below = 0;
        for (std::size_t index = 0; index < proposals.size(); ++index) {
            const Measured member = members()[index]->measure(proposals[index]);
            // Without baselines the whole height counts as above, and `below` stays 0. With them,
            // a member 20 high with its baseline at 15 and one 12 high with its baseline at 4 give
            // 15 above and 8 below: the row is 23 high, more than either, and they begin at 0 and
            // 11.
            const double baseline = isOnBaseline ? member.baseline(style.alignment) : member.size.height;
            above = std::max(above, baseline);
            below = std::max(below, member.size.height - baseline);
        }
        const double height = above + below;
        Measured result;
        double x = 0;
        for (std::size_t index = 0; index < proposals.size(); ++index) {
            const Measured member = members()[index]->measure(proposals[index]);
            double y = 0;
            if (isOnBaseline)
                y = above - member.baseline(style.alignment);
            else if (style.alignment != Vertical::top)
                y = (height - member.size.height) / (style.alignment == Vertical::center ? 2 : 1);
            place(*members()[index], {x, y}, proposals[index]);
            // The first member that has a baseline sets the row's first one, while the lowest last
            // baseline becomes the row's last.
            if (member.firstBaseline && !result.firstBaseline)
                result.firstBaseline = y + *member.firstBaseline;
            if (member.lastBaseline)
                result.lastBaseline = std::max(result.lastBaseline.value_or(0), y + *member.lastBaseline);
            x += member.size.width + style.spacing;
        }
        // The loop adds spacing after the last member too, which is taken off here. An empty row
        // would otherwise get a negative width.
        result.size = {proposals.empty() ? 0 : x - style.spacing, height};
        return result;
    }
};

struct ColumnValues {
    VStack::Style style;
    Elements members;
};

class ColumnNode final : public NodeWith<ColumnNode, ContainerNode, ColumnValues> {
public:
    std::optional<Axis> stackAxis() const override { return Axis::vertical; }

protected:
    void update(const Recipe* previous) override
    {
        if (previous && (valuesOf(*previous).style.spacing != values().style.spacing ||
                            valuesOf(*previous).style.alignment != values().style.alignment))
            invalidateLayout();
        show(values().members);
    }

    Measured measureFor(const Proposal& proposal) override
    {
        const double spacing = values().style.spacing;
        const auto proposals = proposalsInStack(members(), Axis::vertical, spacing, proposal);
        Measured result;
        double y = 0;
        for (std::size_t index = 0; index < proposals.size(); ++index) {
            const Measured member = members()[index]->measure(proposals[index]);
            result.size.width = std::max(result.size.width, member.size.width);
            if (member.firstBaseline && !result.firstBaseline)
                result.firstBaseline = y + *member.firstBaseline;
            // Each later member overwrites this, so the last one with a baseline decides.
            if (member.lastBaseline)
                result.lastBaseline = y + *member.lastBaseline;
            y += member.size.height + spacing;
        }
        result.size.height = proposals.empty() ? 0 : y - spacing;
        return result;
    }

    // Unlike a row, a column uses the size it is given: members narrower than it are aligned
    // within its width.
    void arrange(Size size, const Proposal& proposal) override
    {
        const auto& style = values().style;
        const auto proposals = proposalsInStack(members(), Axis::vertical, style.spacing, proposal);
        double y = 0;
        for (std::size_t index = 0; index < proposals.size(); ++index) {
            Node& member = *members()[index];
            const Size own = member.measure(proposals[index]).size;
            member.placeFromLeading({alongStart(style.alignment, size.width, own.width), y}, proposals[index]);
            y += own.height + style.spacing;
        }
    }
};

struct LayerValues {
    Alignment alignment;
    Elements members;
};

class LayerNode final : public NodeWith<LayerNode, ContainerNode, LayerValues> {
protected:
    void update(const Recipe* previous) override
    {
        if (previous && valuesOf(*previous).alignment != values().alignment)
            invalidateLayout();
        show(values().members);
    }

    // Layers don't share the room: each is offered the whole proposal. Width and height may come
    // from different members, so 80 by 20 and 30 by 50 make 80 by 50.
    Measured measureFor(const Proposal& proposal) override
    {
        Measured result;
        for (const auto& member : members()) {
            const Size size = member->measure(proposal).size;
            result.size = {std::max(result.size.width, size.width), std::max(result.size.height, size.height)};
        }
        // A second loop, since the offset of a member depends on the final size. The first member
        // with a baseline decides: 20 high with its baseline at 15, centered in 50, it begins at
        // 15 and gives 30.
        for (const auto& member : members()) {
            const Measured measured = member->measure(proposal);
            if (!measured.firstBaseline)
                continue;
            const double y = alignedOrigin(values().alignment, result.size, measured.size).y;
            result.firstBaseline = y + *measured.firstBaseline;
            result.lastBaseline = y + measured.lastBaseline.value_or(*measured.firstBaseline);
            break;
        }
        return result;
    }

    void arrange(Size size, const Proposal& proposal) override
    {
        for (const auto& member : members())
            member->placeFromLeading(alignedOrigin(values().alignment, size, member->measure(proposal).size), proposal);
    }
};

struct SpacerValues {
    double leastLength;
};

class SpacerNode final : public NodeWith<SpacerNode, Node, SpacerValues> {
public:
    // Puts spacers last in shareOut(), so they get what the others leave, with their least length
    // reserved. In a row of 200 without spacing, a member beside a spacer of at least 8 is offered
    // 192; if it takes 60, the spacer is offered 140.
    double layoutPriority() const override { return -infinity; }

protected:
    void update(const Recipe*) override { invalidateLayout(); }

    // Across the parent's axis the length is 0, so that a spacer doesn't make the stack thicker.
    // If there is no axis it takes up both directions. No offer, or one that is too small, gives
    // the least length.
    Measured measureFor(const Proposal& proposal) override
    {
        const double least = values().leastLength;
        const auto length = [&](std::optional<double> offered) { return std::max(least, offered.value_or(least)); };
        const auto axis = parent() ? parent()->stackAxis() : std::nullopt;
        return {{axis == Axis::vertical ? 0 : length(proposal.width),
            axis == Axis::horizontal ? 0 : length(proposal.height)}};
    }
};

struct NoValues {};

class DividerNode final : public NodeWith<DividerNode, Node, NoValues> {
protected:
    // There are no values to compare, and draw() reads the color from the environment each time.
    void update(const Recipe*) override {}

    // One unit thick and as long as the offer, or 10 without one. It stands upright in a row and
    // lies flat anywhere else.
    Measured measureFor(const Proposal& proposal) override
    {
        const bool isUpright = parent() && parent()->stackAxis() == Axis::horizontal;
        return isUpright ? Measured{{1, proposal.height.value_or(10)}} : Measured{{proposal.width.value_or(10), 1}};
    }

    void draw(Painting& painting, Point origin) override
    {
        fillRect(painting, frame().moved(origin - frame().origin()), Color::separator.in(environment().colorScheme));
    }
};

} // namespace

// The braces fill the values structs by position, so the arguments have to keep the order of the
// fields.
HStack::HStack(Style style, Elements members) : Element(makeElement<RowNode>({style, std::move(members)})) {}
VStack::VStack(Style style, Elements members) : Element(makeElement<ColumnNode>({style, std::move(members)})) {}
ZStack::ZStack(Alignment alignment, Elements members) : Element(makeElement<LayerNode>({alignment, std::move(members)}))
{}
Spacer::Spacer(double leastLength) : Element(makeElement<SpacerNode>({leastLength})) {}
Divider::Divider() : Element(makeElement<DividerNode>({})) {}

} // namespace platform::ui
