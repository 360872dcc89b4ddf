/*
 * Declares the node behind buttons and links. Pointer events change its pressed and hovered look,
 * which the environment's button style turns into content, while a release inside, the space key
 * or a shortcut ends in press(), which runs the action.
 */
#pragma once

#include "Platform/Interface/Buttons.h"
#include "Platform/Interface/Nodes/ViewNode.h"

namespace platform::ui {

struct ButtonValues {
    Element label;
    Handler<> action;
    // Role and value only affect speech; a link passes its own role and its URL here.
    SpeechItem::Role role = SpeechItem::Role::button;
    std::string value;
};

/// Something that is pressed; the environment's button style says how it looks.
class ButtonNode final : public NodeWith<ButtonNode, BuildingNode, ButtonValues> {
public:
    bool takesPointer() const override { return true; }
    void pointerOver(bool isOver) override;
    bool pointerDown(const PointerEvent& event) override;
    void pointerMoved(const PointerEvent& event) override;
    void pointerUp(const PointerEvent& event) override;
    void pointerCancelled() override;
    bool takesFocus() const override { return environment().isEnabled; }
    void focusChanged(bool hasFocus) override;
    bool keyDown(const KeyPress& press) override;
    SpeechItems speech() override;

    bool isEnabled() const { return environment().isEnabled; }
    void press();

protected:
    void update(const Recipe* previous) override;
    void rebuild() override;
    Rect reach() const override;
    void draw(Painting& painting, Point origin) override;

private:
    void setLook(bool isPressed, bool isHovered);

    // The first two go through setLook(), as the style must be run again; the focus only needs a
    // repaint.
    bool isPressed_ = false;
    bool isHovered_ = false;
    bool hasFocus_ = false;
};

/// Set for the button that Return presses.
extern const EnvironmentKey<bool> isDefaultButton;

ButtonStyle borderedStyle();

} // namespace platform::ui
