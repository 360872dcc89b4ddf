/*
 * Implements the modifiers for colours, fonts, backgrounds, overlays and borders. One group
 * changes a value in the environment of the element it is applied to. The other wraps the element
 * in a DecoratedNode, which lays out the content as usual and then gives the decoration the size
 * that resulted.
 */
#include "Platform/Interface/Appearance.h"

#include "Platform/Interface/Environment.h"
#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Nodes/StackLayout.h"

namespace platform::ui {
namespace {

/// An element with another one behind or above it that gets its size.
struct DecoratedValues {
    Element content;
    Element decoration;
    Alignment alignment;
    bool isBehind;
};

class DecoratedNode final : public NodeWith<DecoratedNode, WrapperNode, DecoratedValues> {
public:
    std::vector<Node*> children() const override
    {
        // The list runs from back to front: a background goes before the content, an overlay after
        // it.
        std::vector<Node*> all = WrapperNode::children();
        if (decoration_)
            all.insert(values().isBehind ? all.begin() : all.end(), decoration_.get());
        return all;
    }
    // Passes on the axis of the surrounding stack, so that wrapping an element doesn't hide it
    // from its content.
    std::optional<Axis> stackAxis() const override { return parent() ? parent()->stackAxis() : std::nullopt; }

protected:
    void update(const Recipe* previous) override
    {
        if (previous &&
            (valuesOf(*previous).alignment != values().alignment || valuesOf(*previous).isBehind != values().isBehind))
            invalidateLayout();
        show(values().content);
        // The decoration is resolved in this node's own environment, the same one that surrounds
        // the content.
        showIn(decoration_, resolve(values().decoration, environmentPointer()), *this);
    }
    void arrange(Size size, const Proposal& proposal) override
    {
        WrapperNode::arrange(size, proposal);
        if (!decoration_)
            return;
        // Content of 80 by 24 proposes exactly that to the decoration. If the decoration measures
        // smaller or larger, the alignment places it, and the size of this node is unaffected.
        const Proposal own{size.width, size.height};
        decoration_->placeFromLeading(alignedOrigin(values().alignment, size, decoration_->measure(own).size), own);
    }

private:
    std::unique_ptr<Node> decoration_;
};

Modifier decorated(Element decoration, Alignment alignment, bool isBehind)
{
    return [=](Element element) {
        // An empty element stays empty instead of leaving a decoration without content. The
        // decoration is copied, not moved, because one modifier may be applied to several
        // elements.
        return element ? makeElement<DecoratedNode>({std::move(element), decoration, alignment, isBehind}) : Element();
    };
}

} // namespace

Modifier foreground(Color color)
{
    return changeEnvironment([=](Environment& environment) { environment.foreground = color; });
}

Modifier tint(Color color)
{
    return changeEnvironment([=](Environment& environment) { environment.tint = color; });
}

Modifier font(Font font)
{
    return changeEnvironment([=](Environment& environment) { environment.font = font; });
}

Modifier font(double size, Weight weight) { return font(Font{size, weight}); }

Modifier weight(Weight weight)
{
    // Keeps the size that is set in the environment, whereas font() replaces size and weight
    // together.
    return changeEnvironment([=](Environment& environment) { environment.font.weight = weight; });
}

Modifier background(Color color) { return background(color, Shape::rectangle()); }

Modifier background(Color color, Shape shape) { return decorated(shape.filled(color), Alignment::center, true); }

Modifier background(Element behind, Alignment alignment) { return decorated(std::move(behind), alignment, true); }

Modifier overlay(Element above, Alignment alignment) { return decorated(std::move(above), alignment, false); }

Modifier border(Color color, Shape shape, double lineWidth)
{
    // The border is an overlay, so it takes no room in the layout and lies on top of the content.
    return decorated(shape.bordered(color, {.width = lineWidth}), Alignment::center, false);
}

} // namespace platform::ui
