#pragma once

#include "Corvane/Popover/PopoverLink.h"
#include "Platform/Interface/Element.h"
#include "Platform/Interface/State.h"
#include "Sources/WatchdogStatus/TrackingStatus.h"
#include "Sources/WatchdogStatus/WatchdogStatus.h"

#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// The texts of the popover's clickable lines.
struct PopoverLines {
    std::optional<std::string> next; // "Next backup around 15:10"
    std::optional<TrackingStatus::PopoverLine> tracking;
    std::optional<std::string> pending; // "12 documents changed since 07:11"
    std::optional<std::string> risk;    // "Last copy of 2 documents at risk"
    std::optional<std::string> update;  // the version that a check in the background has found
    bool feedback = false;              // this is a beta version

    friend bool operator==(const PopoverLines&, const PopoverLines&) = default;
};

/// What the popover can ask of the application.
struct PopoverActions {
    platform::ui::Handler<> refresh;
    platform::ui::Handler<void(const WatchdogStatus::Action&)> perform;
    platform::ui::Handler<> quit;
    platform::ui::Handler<> approveLoginItem;
    platform::ui::Handler<void(std::optional<BrowserDestination>)> openBrowser;
    platform::ui::Handler<> checkForUpdates; // empty where updates are off
    platform::ui::Handler<> openSettings;
    platform::ui::Handler<> sendFeedback;
    platform::ui::Handler<> showAbout;
};

/// The switch for automatic update checks.
struct UpdateToggle {
    platform::ui::Binding<bool> isOn;
    bool updateAvailable = false;
};

/// The window below the menu-bar icon: the verdict, the destinations, clickable lines and a footer. It keeps no state;
/// `WatchdogPopover` fills it from the application's.
struct StatusPopover {
    WatchdogStatus status;
    std::optional<platform::Time> lastChecked;
    bool isChecking = false;
    platform::ui::Binding<bool> openAtLogin = platform::ui::Binding<bool>::constant(false);
    bool loginNeedsApproval = false;
    std::optional<std::string> loginNote; // why the last change of the login item failed
    PopoverLines lines;
    PopoverActions actions;
    std::optional<UpdateToggle> updates; // absent where updates are off

    platform::ui::Element body() const;

    std::optional<std::string> footerText() const;
    std::optional<std::string> footerNote() const;
    /// The clickable lines, in their order.
    std::vector<PopoverLink::Model> links() const;
    /// Nothing needs the user, so there is room to ask for feedback.
    bool isCalm() const;
    /// Goes where a line leads.
    static void handle(const PopoverLink::Model& link, const PopoverActions& actions);

    /// Opens what a status's action names. The browser window's status actions come here, too.
    static void perform(const WatchdogStatus::Action& action);
    static void quit();
};

} // namespace corvane
