#include "Corvane/Settings/SettingsWindowController.h"

#include "Corvane/Settings/SettingsView.h"
#include "Corvane/Shell/ActivationPolicy.h"
#include "Sources/Base/UILanguage.h"

namespace corvane {

using platform::ui::Window;

SettingsWindowController& SettingsWindowController::shared()
{
    static auto& controller = *new SettingsWindowController;
    return controller;
}

void SettingsWindowController::show(const std::shared_ptr<WatchdogModel>& model)
{
    if (!window_) {
        // tr: Title of the Settings window: its only pane, General settings (Open at Login, automatic update checks),
        // as in macOS's Settings windows.
        const Window::Options options{.title = UILanguage::localized("General")};
        window_ = std::make_unique<Window>(SettingsRoot{model}, options);
        window_->setEvents({.closed = [this] { windowClosed(); }});
    }
    useRegularPolicy(*window_);
    window_->show();
}

void SettingsWindowController::windowClosed()
{
    restoreAccessoryPolicy(*window_);
    window_.reset();
}

} // namespace corvane
