/*
 * Draws an on/off switch beside a label and makes the pair one button. The body of ToggleView
 * reads the binding once, for both the picture and the spoken state, and hands Switch a plain
 * value, so the switch keeps no state of its own. A press writes the opposite value back through
 * the same binding.
 */
#include "Platform/Interface/Appearance.h"
#include "Platform/Interface/Nodes/ButtonNode.h"
#include "Platform/Interface/Sizing.h"
#include "Platform/Interface/Stacks.h"
#include "Platform/Interface/Text.h"

namespace platform::ui {
namespace {

struct Switch {
    bool isOn;

    Element body() const
    {
        constexpr Color off{{0, 0, 0, 0.14}, {1, 1, 1, 0.20}};
        const Environment& around = environment();
        const double height = around.controlSize == ControlSize::small ? 16 : 20;
        const Color track = isOn ? around.tint : off;
        // The circle and its padding together fill the height exactly: at 20 the circle is 16 with
        // 2 around it, on a track 35 wide.
        const Element knob = Shape::circle().filled(Color::white) | frame(height - 4, height - 4) | padding(2);
        return knob |
               frame(height * 1.75, height, {isOn ? Horizontal::trailing : Horizontal::leading, Vertical::center}) |
               background(around.isEnabled ? track : track.opacity(0.5), Shape::capsule());
    }
};

struct ToggleView {
    Element label;
    Binding<bool> isOn;

    Element body() const
    {
        const bool on = isOn.get();
        // A press reads the binding again instead of using `on`, which may be out of date by then.
        return makeElement<ButtonNode>({HStack({.spacing = 8}, {label, Spacer(0), Switch{on}}),
                   [this] { isOn.set(!isOn.get()); }, SpeechItem::Role::toggle, on ? "on" : "off"}) |
               buttonStyle([](const ButtonLook& look) {
                   return look.isEnabled ? look.label : look.label | foreground(Color::tertiary);
               });
    }
};

} // namespace

Toggle::Toggle(std::string title, Binding<bool> isOn) : Toggle(Text(std::move(title)), std::move(isOn)) {}
Toggle::Toggle(Element label, Binding<bool> isOn) : Element(ToggleView{std::move(label), std::move(isOn)}) {}

} // namespace platform::ui
