#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Keys.h"
#include "Platform/Interface/State.h"

#include <string>

namespace platform::ui {

// Events reach the frontmost element under the pointer first. The whole rectangle of an element takes part, its padding
// included, also where nothing is drawn.

/// A click. It doesn't take the keyboard's focus.
Modifier onTap(Handler<> action);
Modifier onDoubleTap(Handler<> action);
/// Whether the pointer is over the element.
Modifier onHover(Handler<void(bool isOver)> changed);
/// An explanation that appears when the pointer rests here, also over disabled controls; none where it is empty.
Modifier tooltip(std::string text);

/// Lets the element have the keyboard's focus, by Tab or through the binding.
Modifier focusable(bool isFocusable = true);
Modifier focused(Binding<bool> isFocused);
/// Whether a control inside the element has the keyboard's focus.
Modifier onFocusWithin(Handler<void(bool hasFocus)> changed);
/// Key presses while the focus is in the element. Returning false lets the key bubble up to the ancestors; a focused
/// list moves its selection only for keys that no enclosing handler took.
Modifier onKey(Handler<bool(const KeyPress&)> handle);
Modifier onKey(Key key, Handler<bool()> handle);

/// Disables input; controls are drawn as disabled.
Modifier disabled(bool isDisabled = true);

} // namespace platform::ui
