#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/State.h"

#include <memory>
#include <optional>
#include <string>

namespace corvane {

class WatchdogModel;

/// The Settings window's only pane, General.
struct SettingsView {
    platform::ui::Binding<bool> openAtLogin;
    bool loginNeedsApproval = false;
    std::optional<std::string> loginNote; // why the last change of the login item failed
    platform::ui::Handler<> approveLoginItem;
    std::optional<platform::ui::Binding<bool>> automaticUpdateChecks; // absent where updates are off

    platform::ui::Element body() const;
};

/// A `SettingsView` that follows the application's state. It reads the login item's state anew whenever the user comes
/// back to the application, since the desktop's own settings can change it.
struct SettingsRoot {
    std::shared_ptr<WatchdogModel> model;

    platform::ui::Element body() const;
};

/// The switch "Open at Login", here and in the popover's menu.
platform::ui::Binding<bool> openAtLoginBinding(const std::shared_ptr<WatchdogModel>& model);

} // namespace corvane
