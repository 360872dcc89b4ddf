#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Menus.h"

/// The application's main menu. There is no menu bar: the commands' shortcuts work in every window, and
/// `MainMenuButton` shows the commands. Main thread only.
namespace platform::ui {

/// Sets the application's own commands. `commands` is called whenever the menu opens or a shortcut is pressed.
void setMainMenu(Handler<MenuItems()> commands);

/// The application's commands, followed by the layer's: Close Window (Ctrl+W) and Quit (Ctrl+Q).
MenuItems mainMenu();

/// A button for a window's bar that opens the main menu.
struct MainMenuButton {
    Element body() const;
};

} // namespace platform::ui
