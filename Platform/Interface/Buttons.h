#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Environment.h"
#include "Platform/Interface/Keys.h"
#include "Platform/Interface/State.h"

#include <string>

namespace platform::ui {

/// Something to press, with the pointer, with Space while it has the focus, or by its shortcut.
class Button : public Element {
public:
    Button(std::string title, Handler<> action);
    Button(Element label, Handler<> action);
};

/// Opens a URL through the environment's `openURL`. It looks like its label.
class Link : public Element {
public:
    Link(Element label, std::string url);
};

/// A switch with its label.
class Toggle : public Element {
public:
    Toggle(std::string title, Binding<bool> isOn);
    Toggle(Element label, Binding<bool> isOn);
};

// How the buttons in an element look. Without any they have a border.
Modifier plainButtons();      // the label alone, paler while pressed
Modifier borderlessButtons(); // the label in the tint colour
Modifier linkButtons();       // the label as a link
Modifier prominentButtons();  // filled with the tint colour
Modifier buttonStyle(ButtonStyle style);
Modifier controlSize(ControlSize size);

/// Keys that press the button, or give a field the focus, wherever the focus is in its window.
Modifier shortcut(KeyPress press);
Modifier defaultAction(); // Return; the button stands out
Modifier cancelAction();  // Escape

} // namespace platform::ui
