/*
 * Ties the application's delegate and its model to the menu bar. The icon keeps itself current in
 * a circle: `icon()` reads the status through `statusObserver_`, whose callback sets the result of
 * a new `icon()` call. The popover and the main menu are built by callbacks that pass the user's
 * requests on, mostly to `delegate_`.
 */
#include "Corvane/Main/CorvaneWatchdogApp.h"

#include "Corvane/Popover/MenuBarIcon.h"
#include "Corvane/Popover/WatchdogPopover.h"
#include "Corvane/Settings/SettingsWindowController.h"
#include "Corvane/Shell/AboutPanel.h"
#include "Corvane/Shell/Updates/UpdateController.h"
#include "Platform/Interface/Desktop/MainMenu.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {

// The members' order in the class matters: `statusItem_` is initialized with `icon()`, which
// already uses `delegate_` and `statusObserver_`, so both must be declared before it.
CorvaneWatchdogApp::CorvaneWatchdogApp(Application& application)
    : delegate_(application),
      statusObserver_([this] { statusItem_.setIcon(icon()); }),
      statusItem_(icon(), [this] { return popover(); })
{
    // Dates and numbers follow the language of the texts, also where the user's own is not among the application's.
    application.changeEnvironment([locale = UILanguage::currentLocale()](Environment& environment) {
        environment.locale = locale.identifier();
        environment.isRightToLeft = locale.isRightToLeft();
    });
    // An accessory application has no icon in the Dock; the menu-bar icon is its presence on the
    // screen.
    application.setActivationPolicy(Application::ActivationPolicy::accessory);
    setMainMenu([this] { return commands(); });
}

StatusItem::Icon CorvaneWatchdogApp::icon()
{
    const WatchdogStatus& status = statusObserver_.track([this]() -> auto& { return delegate_.model->status.get(); });
    // The closure keeps a copy of the dot's state, so drawing later doesn't depend on the `status`
    // reference.
    return {
        .draw = [dot = status.showsMenuBarDot()](
                    Drawing& drawing, Size size) { MenuBarIcon::draw(drawing, size, dot); },
        .label = status.menuBarAccessibilityLabel,
    };
}

Element CorvaneWatchdogApp::popover()
{
    return WatchdogPopover{
        .model = delegate_.model,
        .openBrowser = [this](std::optional<BrowserDestination> destination) { delegate_.openBrowser(destination); },
        .sendFeedback = [this] { delegate_.sendFeedback(); },
    };
}

MenuItems CorvaneWatchdogApp::commands()
{
    MenuItems items{{.title = UILanguage::localized("About Quillmere"), .action = showAboutPanel}};
    UpdateController& updates = UpdateController::shared();
    // Where updates are off, the menu has no item for them. Otherwise its title depends on whether
    // a new version is known when the menu is built.
    if (updates.configuration.isEnabled()) {
        items.push_back({.title = UpdateController::menuTitle(updates.availableVersion->has_value()),
            .action = [&updates] { updates.checkForUpdates(); }});
    }
    items.push_back(separator());
    // tr: Menu item that opens the application's settings.
    items.push_back({.title = UILanguage::localized("Settings…"),
        .action = [this] { SettingsWindowController::shared().show(delegate_.model); },
        .shortcut = KeyPress{.key = {","}, .command = true}});
    // tr: Menu item that writes an email to support.
    items.push_back({.title = UILanguage::localized("Send Feedback…"), .action = [this] { delegate_.sendFeedback(); }});
    return items;
}

} // namespace corvane
