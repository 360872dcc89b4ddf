/*
 * Implements buttons, links and shortcuts. Input reaches ButtonNode, whose setLook() has the
 * content rebuilt with the new state, and press() is the common way to the action for pointer,
 * keyboard and shortcuts. ShortcutNode wraps some content and, when its key is pressed, looks for
 * the first suitable control in it. Link is a button with a plain look whose action opens a URL.
 */
#include "Platform/Interface/Buttons.h"

#include "Platform/Interface/Appearance.h"
#include "Platform/Interface/Nodes/ButtonNode.h"
#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Text.h"

namespace platform::ui {

const EnvironmentKey<bool> isDefaultButton{false};

void ButtonNode::update(const Recipe*) { rebuild(); }

void ButtonNode::rebuild()
{
    build(recipe(), [this] {
        const Environment& around = readEnvironment();
        const ButtonLook look{values().label, isPressed_, isHovered_, around.isEnabled, around[isDefaultButton]};
        // Without a style in the environment the button is bordered.
        return around.buttonStyle ? around.buttonStyle(look) : borderedStyle()(look);
    });
}

void ButtonNode::setLook(bool isPressed, bool isHovered)
{
    // Pointer moves arrive often, so the content is only rebuilt when a flag really changes.
    if (isPressed_ == isPressed && isHovered_ == isHovered)
        return;
    isPressed_ = isPressed;
    isHovered_ = isHovered;
    scene().needsBody(*this, [this] { rebuild(); });
}

void ButtonNode::pointerOver(bool isOver) { setLook(isPressed_, isOver); }

bool ButtonNode::pointerDown(const PointerEvent&)
{
    if (isEnabled())
        setLook(true, true);
    // A disabled button also answers true, though it shows no reaction.
    return true;
}

// Dragging out of the button releases its look and dragging back in presses it again, matching
// what letting go at that point would do.
void ButtonNode::pointerMoved(const PointerEvent& event) { setLook(isEnabled() && event.isInside, event.isInside); }

void ButtonNode::pointerUp(const PointerEvent& event)
{
    // The look is reset before the action runs, because this node may no longer exist afterwards.
    setLook(false, event.isInside);
    if (event.isInside)
        press();
}

void ButtonNode::pointerCancelled() { setLook(false, false); }

void ButtonNode::focusChanged(bool hasFocus)
{
    hasFocus_ = hasFocus;
    repaint();
}

bool ButtonNode::keyDown(const KeyPress& press)
{
    // Return isn't handled here; it arrives through the ShortcutNode that defaultAction() adds.
    if (press != KeyPress{Key::space} || !isEnabled())
        return false;
    this->press();
    return true;
}

void ButtonNode::press()
{
    // The handler is copied before the call, so it outlives the node's values if the action
    // removes the button. The check is needed here because pointerUp() calls this for disabled
    // buttons too.
    if (isEnabled())
        Handler<>(values().action)(); // last: it may do away with this button
}

SpeechItems ButtonNode::speech()
{
    SpeechItem item;
    item.role = values().role;
    // The label's own speech is merged into one string, so a screen reader meets a single element,
    // not the texts and images within.
    item.label = joinedWords(BuildingNode::speech());
    item.value = values().value;
    item.isEnabled = isEnabled();
    if (isEnabled())
        item.press = values().action;
    item.frame = frameInScene();
    item.node = this;
    return {std::move(item)};
}

namespace {

// The ring round the button that has the focus.
constexpr double ringDistance = 2;
constexpr double ringWidth = 3;

} // namespace

Rect ButtonNode::reach() const
{
    // The line is centred 2 outside the frame and is 3 wide, so it ends 3.5 outside. Reaching out
    // by 5 covers that with room to spare: a button of 100 by 24 reaches over 110 by 34.
    const Rect ring = Rect{0, 0, frame().width, frame().height}.inset(-ringDistance - ringWidth);
    return ring.united(BuildingNode::reach());
}

void ButtonNode::draw(Painting& painting, Point origin)
{
    if (!hasFocus_)
        return;
    const Rect ring = Rect{origin.x, origin.y, frame().width, frame().height}.inset(-ringDistance);
    painting.painter.setRenderHint(QPainter::Antialiasing);
    painting.painter.strokePath(toQt(Path().addRoundedRect(ring, 7)),
        penFor(Color::accent.opacity(0.55).in(environment().colorScheme), {.width = ringWidth}));
}

namespace {

/// The first button, or the first field that takes the focus.
Node* controlIn(Node& node)
{
    // The search goes depth first and accepts a disabled button as well. ShortcutNode then
    // declines the key instead of moving on to a later button.
    if (dynamic_cast<ButtonNode*>(&node) || (node.takesFocus() && node.wantsFirstFocus()))
        return &node;
    for (Node* child : node.children())
        if (Node* found = controlIn(*child))
            return found;
    return nullptr;
}

struct ShortcutValues {
    Element content;
    KeyPress press;
};

class ShortcutNode final : public NodeWith<ShortcutNode, WrapperNode, ShortcutValues> {
public:
    bool shortcutPressed(const KeyPress& press) override
    {
        Node* const control = press == values().press ? controlIn(*this) : nullptr;
        if (!control || !control->environment().isEnabled)
            return false;
        if (auto* const button = dynamic_cast<ButtonNode*>(control))
            button->press();
        else
            scene().setFocus(control);
        return true;
    }

protected:
    void update(const Recipe*) override { show(values().content); }
};

} // namespace

Button::Button(std::string title, Handler<> action) : Button(Text(std::move(title)), std::move(action)) {}
Button::Button(Element label, Handler<> action)
    : Element(makeElement<ButtonNode>({std::move(label), std::move(action)}))
{}

namespace {

struct LinkView {
    Element label;
    std::string url;

    Element body() const
    {
        // The environment's handler and the host are fetched while the body is built, as the
        // action runs later, outside of it. The host opens the URL only if the handler returns
        // false.
        return makeElement<ButtonNode>({label,
                   [this, open = environment().openURL, host = BuildingNode::current()->scene().host()] {
                       if (!open(url) && host)
                           host->openURL(url);
                   },
                   SpeechItem::Role::link, url}) |
               buttonStyle([](const ButtonLook& look) { return look.label; });
    }
};

} // namespace

Link::Link(Element label, std::string url) : Element(LinkView{std::move(label), std::move(url)}) {}

Modifier shortcut(KeyPress press)
{
    return [=](Element element) { return makeElement<ShortcutNode>({std::move(element), press}); };
}

Modifier defaultAction()
{
    return [](Element element) {
        // The flag gives every button inside the default look where the style honours it, but
        // Return presses only the first one found.
        return std::move(element) | environment(isDefaultButton, true) | shortcut({Key::enter});
    };
}

Modifier cancelAction() { return shortcut({Key::escape}); }

} // namespace platform::ui
