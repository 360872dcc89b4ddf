/*
 * Shows content and, while a binding is true, a second element as a sheet over it. SheetView reads
 * the binding and hands SheetNode either the sheet's content or an empty element. SheetNode shows
 * the content as its wrapped child and owns a PresentationNode for the sheet, which presents
 * itself to the scene on its first update and withdraws when destroyed. The lifetime of that node
 * is therefore what opens and closes the sheet.
 */
#include "Platform/Interface/Appearance.h"
#include "Platform/Interface/Nodes/Card.h"
#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/Presentation.h"
#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Panes.h"

namespace platform::ui {
namespace {

/// Asked for its content on its own, so that what the content reads doesn't build the window below anew.
struct SheetContent {
    Handler<Element()> content;
    Element body() const { return content(); }
};

struct SheetValues {
    Element content;
    Element sheet;
    Handler<> dismiss;
};

/// The window's content, and what is presented over it.
class SheetNode final : public NodeWith<SheetNode, WrapperNode, SheetValues> {
protected:
    void update(const Recipe*) override
    {
        show(values().content);
        // Destroying the node is all that is needed to close the sheet, since its destructor
        // withdraws it from the scene.
        if (!values().sheet) {
            card_.reset();
            return;
        }
        // A copy of the environment, so that dismiss is replaced for the sheet's content only and
        // not for the content below.
        auto inside = std::make_shared<Environment>(environment());
        inside->dismiss = values().dismiss;
        std::unique_ptr<Node> node = std::move(card_);
        showIn(node, resolve(makeElement<PresentationNode>({values().sheet, values().dismiss}), inside), *this);
        card_ = std::move(node);
    }

private:
    std::unique_ptr<Node> card_;
};

struct SheetView {
    Element content;
    Binding<bool> isShown;
    Handler<Element()> sheet;

    Element body() const
    {
        // One for as long as the view is shown: the sheet's environment then stays equal.
        const auto dismiss = state([&] { return Handler<>([binding = isShown] { binding.set(false); }); });
        // The sheet's handler isn't called here but in SheetContent::body, so a hidden sheet never
        // builds its content.
        return makeElement<SheetNode>({content, isShown.get() ? Element(SheetContent{sheet}) : Element(), dismiss});
    }
};

} // namespace

PresentationNode::~PresentationNode()
{
    // The scene was given a reference to this node, which must be gone before the node is.
    repaint();
    scene().withdraw(*this);
}

void PresentationNode::update(const Recipe* previous)
{
    show(values().content);
    // Presented once only, to match the single withdrawal in the destructor; later updates just
    // change the content.
    if (!previous)
        scene().present(*this);
}

Measured PresentationNode::measureFor(const Proposal& proposal)
{
    // As large as it likes to be, within the window.
    const Size ideal = WrapperNode::measureFor({}).size;
    // The height is left open so that content made narrower can grow taller. Content that would
    // like 600 by 400, with 500 by 800 on offer, is measured again at width 500; if it then needs
    // a height of 480 it gets that, and at most 800.
    const Proposal room{std::min(ideal.width, proposal.width.value_or(infinity)), std::nullopt};
    const Size fitting = WrapperNode::measureFor(room).size;
    return {{fitting.width, std::min(fitting.height, proposal.height.value_or(infinity))}};
}

void PresentationNode::arrange(Size size, const Proposal&)
{
    if (child())
        child()->placeFromLeading({}, {size.width, size.height});
}

void PresentationNode::drawChildren(Painting& painting, Point origin)
{
    const Rect card = snapped(Rect{origin.x, origin.y, frame().width, frame().height}, painting.scale);
    const ColorScheme scheme = environment().colorScheme;
    QPainter& painter = painting.painter;
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    // Drawn before the clip is set, so that only the content is cut at the rounded corners and not
    // what belongs to the card itself.
    drawCard(painter, toQt(card), scheme, 18);
    painter.setClipPath(toQt(Path().addRoundedRect(card, cardRadius)), Qt::IntersectClip);
    WrapperNode::drawChildren(painting, origin);
    painter.restore();
}

Modifier sheet(Binding<bool> isShown, Handler<Element()> content)
{
    return [=](Element element) { return Element(SheetView{std::move(element), isShown, content}); };
}

} // namespace platform::ui
