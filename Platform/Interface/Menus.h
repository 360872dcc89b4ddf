#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Keys.h"
#include "Platform/Interface/State.h"

#include <optional>
#include <string>
#include <vector>

namespace platform::ui {

struct MenuItem;
using MenuItems = std::vector<MenuItem>;

/// A line of a menu: something to choose, a switch, a plain line of text, a heading, a separator or a menu of its own.
/// Menus are made when they open, so they show the current state.
struct MenuItem {
    enum class Kind { action, text, heading, separator, menu };

    std::string title;
    Handler<> action;
    std::string symbol;
    std::optional<KeyPress> shortcut;
    std::string tooltip;
    bool isEnabled = true;
    std::optional<bool> isOn; // a tick before the title
    Kind kind = Kind::action;
    MenuItems items = {};
};

inline MenuItem separator() { return {.kind = MenuItem::Kind::separator}; }
inline MenuItem heading(std::string title)
{
    return {.title = std::move(title), .isEnabled = false, .kind = MenuItem::Kind::heading};
}
/// A line of plain text that can't be chosen.
inline MenuItem menuText(std::string title)
{
    return {.title = std::move(title), .isEnabled = false, .kind = MenuItem::Kind::text};
}
inline MenuItem menuSwitch(std::string title, const Binding<bool>& isOn)
{
    return {.title = std::move(title), .action = [isOn] { isOn.set(!isOn.get()); }, .isOn = isOn.get()};
}
/// `items` after the others; none where it is empty.
void append(MenuItems& items, const MenuItems& more);

/// A button that opens a menu below itself. It looks like a button without an arrow, as the environment's button style
/// has it. The items' shortcuts work while the element is on screen.
class Menu : public Element {
public:
    Menu(Element label, Handler<MenuItems()> items);
};

/// The menu of a right click, or of the menu key while the focus is in the element. Without items there is none.
Modifier contextMenu(Handler<MenuItems()> items);

} // namespace platform::ui
