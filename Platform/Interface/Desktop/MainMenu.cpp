#include "Platform/Interface/Desktop/MainMenu.h"

#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/LayerTexts.h"
#include "Platform/Interface/Views.h"
#include "Platform/Threads/MainLoop.h"

#include <QApplication>
#include <QPointer>
#include <QWidget>

namespace platform::ui {
namespace {

Handler<MenuItems()>& applicationCommands()
{
    static auto& commands = *new Handler<MenuItems()>;
    return commands;
}

// Both commands may destroy the window that is handling the key press, so they act on the next turn of the main loop.

void closeActiveWindow()
{
    MainLoop::shared().post([window = QPointer(QApplication::activeWindow())] {
        if (window)
            window->close();
    });
}

void quitApplication()
{
    MainLoop::shared().post([] {
        if (Application::exists())
            Application::shared().quit();
    });
}

} // namespace

void setMainMenu(Handler<MenuItems()> commands) { applicationCommands() = std::move(commands); }

MenuItems mainMenu()
{
    MenuItems items = applicationCommands()();
    if (!items.empty())
        items.push_back(separator());
    // tr: Main menu: closes the window in front.
    items.push_back({.title = localized("Close Window"), .action = closeActiveWindow, .shortcut = {{{"w"}, true}}});
    // tr: Main menu: quits the application.
    items.push_back({.title = localized("Quit Quillmere"), .action = quitApplication, .shortcut = {{{"q"}, true}}});
    return items;
}

Element MainMenuButton::body() const
{
    // tr: Tooltip and screen reader name of the button that opens the application's main menu.
    const std::string title = localized("Main Menu");
    return Menu(Symbol("line.3.horizontal") | font(15) | foreground(Color::secondary) | frame(28, 28), mainMenu) |
           plainButtons() | speech({.label = title}) | tooltip(title);
}

} // namespace platform::ui
