/*
 * Wraps elements in nodes that pass pointer, key and focus events to handlers. The nodes read a
 * handler from their values when the event comes, so the one from the latest update runs. Focus
 * goes both ways: a wanted value makes the node ask the scene to move the focus, and the scene's
 * answer comes back through the handler. Modifiers copy what they captured into each element they
 * are applied to.
 */
#include "Platform/Interface/Events.h"

#include "Platform/Interface/Environment.h"
#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Nodes/Scene.h"

namespace platform::ui {
namespace {

struct TapValues {
    Element content;
    Handler<> action;
    int clicks;
};

class TapNode final : public NodeWith<TapNode, WrapperNode, TapValues> {
public:
    bool takesPointer() const override { return true; }
    bool pointerDown(const PointerEvent& event) override
    {
        // Accepts this many clicks or more: with 1, the second press of a double click counts as
        // well; with 2, the first press is declined.
        return environment().isEnabled && event.clicks >= values().clicks;
    }
    void pointerUp(const PointerEvent& event) override
    {
        // A release outside the element cancels the tap. The handler is copied before the call,
        // here and in the nodes below, because the action may lead to an update that replaces
        // values() while it still runs.
        if (event.isInside)
            Handler<>(values().action)();
    }
    SpeechItems speech() override
    {
        SpeechItems items = WrapperNode::speech();
        // Items that already have a press keep it, so the innermost tap wins. A press stands for
        // the action whatever the number of clicks.
        for (SpeechItem& item : items)
            if (!item.press && environment().isEnabled)
                item.press = values().action;
        return items;
    }

protected:
    void update(const Recipe*) override { show(values().content); }
};

struct HoverValues {
    Element content;
    Handler<void(bool)> changed;
};

class HoverNode final : public NodeWith<HoverNode, WrapperNode, HoverValues> {
public:
    bool takesPointer() const override { return true; }
    void pointerOver(bool isOver) override { Handler<void(bool)>(values().changed)(isOver); }

protected:
    void update(const Recipe*) override { show(values().content); }
};

struct TooltipValues {
    Element content;
    std::string text;
};

class TooltipNode final : public NodeWith<TooltipNode, WrapperNode, TooltipValues> {
public:
    // An empty text leaves the pointer alone.
    bool takesPointer() const override { return !values().text.empty(); }
    std::string tooltip(Point) const override { return values().text; }

protected:
    void update(const Recipe*) override { show(values().content); }
};

struct KeyValues {
    Element content;
    Handler<bool(const KeyPress&)> handle;
};

class KeyNode final : public NodeWith<KeyNode, WrapperNode, KeyValues> {
public:
    bool keyDown(const KeyPress& press) override { return Handler<bool(const KeyPress&)>(values().handle)(press); }
    // Lets FocusNode walk through key nodes that are nested in one another.
    Node* inner() const { return child(); }

protected:
    void update(const Recipe*) override { show(values().content); }
};

struct FocusValues {
    Element content;
    bool isFocusable;
    std::optional<bool> wanted;
    Handler<void(bool)> changed;
};

class FocusNode final : public NodeWith<FocusNode, WrapperNode, FocusValues> {
public:
    bool takesFocus() const override { return values().isFocusable && environment().isEnabled; }
    void focusChanged(bool hasFocus) override { Handler<void(bool)>(values().changed)(hasFocus); }
    /// Also what was given to the element before it became focusable.
    bool keyDown(const KeyPress& press) override
    {
        // In `element | onKey(a) | onKey(b) | focusable()` the child is the node of b, and a lies
        // within it. So b is asked first, then a, until one handles the press. The walk ends at
        // the first node of another kind.
        for (auto* node = dynamic_cast<KeyNode*>(child()); node; node = dynamic_cast<KeyNode*>(node->inner()))
            if (node->keyDown(press))
                return true;
        return false;
    }

protected:
    void update(const Recipe* previous) override
    {
        show(values().content);
        // Acts when the wanted value changes, not on each update; otherwise a value that stays
        // true would pull the focus back after the user had moved on. Without a value the focus is
        // left alone.
        const auto wanted = values().wanted;
        if (!wanted || (previous && valuesOf(*previous).wanted == wanted))
            return;
        // Giving up the focus is limited to the node that holds it, so a false here cannot take it
        // from another element.
        if (*wanted)
            scene().setFocus(this);
        else if (scene().focus() == this)
            scene().setFocus(nullptr);
    }
};

// Borrows HoverValues, which has the same content and handler for a bool.
class FocusWithinNode final : public NodeWith<FocusWithinNode, WrapperNode, HoverValues> {
public:
    void descendantFocusChanged(bool hasFocus) override { Handler<void(bool)>(values().changed)(hasFocus); }

protected:
    void update(const Recipe*) override { show(values().content); }
};

/// Reads the binding where a change of it is noticed.
struct BoundFocus {
    Element content;
    Binding<bool> isFocused;

    Element body() const
    {
        // The value read becomes the wanted focus, and a change made by the user is written back
        // to the same binding.
        return makeElement<FocusNode>(
            {content, true, isFocused.get(), [binding = isFocused](bool hasFocus) { binding.set(hasFocus); }});
    }
};

} // namespace

Modifier onTap(Handler<> action)
{
    return [=](Element element) { return makeElement<TapNode>({std::move(element), action, 1}); };
}

Modifier onDoubleTap(Handler<> action)
{
    return [=](Element element) { return makeElement<TapNode>({std::move(element), action, 2}); };
}

Modifier onHover(Handler<void(bool isOver)> changed)
{
    return [=](Element element) { return makeElement<HoverNode>({std::move(element), changed}); };
}

Modifier tooltip(std::string text)
{
    return [=](Element element) { return makeElement<TooltipNode>({std::move(element), text}); };
}

Modifier focusable(bool isFocusable)
{
    // Leaves out the wanted value, so update() does not move the focus.
    return [=](Element element) { return makeElement<FocusNode>({std::move(element), isFocusable}); };
}

Modifier focused(Binding<bool> isFocused)
{
    return [=](Element element) { return Element(BoundFocus{std::move(element), isFocused}); };
}

Modifier onFocusWithin(Handler<void(bool hasFocus)> changed)
{
    return [=](Element element) { return makeElement<FocusWithinNode>({std::move(element), changed}); };
}

Modifier onKey(Handler<bool(const KeyPress&)> handle)
{
    return [=](Element element) { return makeElement<KeyNode>({std::move(element), handle}); };
}

Modifier onKey(Key key, Handler<bool()> handle)
{
    // Compares the whole press, so whatever else it carries must have its default value. The
    // handler runs on a match, and its result tells whether the key was used.
    return onKey([=](const KeyPress& press) { return press == KeyPress{key} && handle(); });
}

Modifier disabled(bool isDisabled)
{
    // Can switch off but not on: disabled(false) within a disabled element leaves it disabled.
    return changeEnvironment([=](Environment& environment) { environment.isEnabled &= !isDisabled; });
}

} // namespace platform::ui
