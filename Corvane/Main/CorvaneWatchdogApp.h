#pragma once

#include "Corvane/Shell/AppDelegate.h"
#include "Platform/Interface/Desktop/StatusItem.h"
#include "Platform/Interface/Menus.h"
#include "Platform/Interface/Observed.h"

namespace corvane {

/// What there is of the application while no window is open: its delegate, the menu-bar icon with the status popover,
/// and the main menu's commands. It lives until the process ends. Main thread only.
class CorvaneWatchdogApp {
public:
    explicit CorvaneWatchdogApp(platform::ui::Application& application);

private:
    platform::ui::StatusItem::Icon icon();
    platform::ui::Element popover();
    platform::ui::MenuItems commands();

    AppDelegate delegate_;
    platform::Observer statusObserver_; // of what the icon shows
    platform::ui::StatusItem statusItem_;
};

} // namespace corvane
