#pragma once

#include "Platform/Interface/Menus.h"

namespace platform::ui {

/// Runs the action of the first enabled item, in `items` or a submenu, whose shortcut is `press`. False if there is
/// none.
bool runShortcut(const MenuItems& items, const KeyPress& press);

} // namespace platform::ui
