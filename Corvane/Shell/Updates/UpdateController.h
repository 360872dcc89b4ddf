#pragma once

#include "Corvane/Shell/Updates/UpdateConfiguration.h"
#include "Platform/Interface/Element.h"
#include "Platform/Interface/Observed.h"
#include "Platform/Interface/State.h"
#include "Platform/Updates/Updater.h"

#include <memory>
#include <optional>
#include <string>

namespace platform::ui {
class Window;
}

namespace corvane {

/// Owns the updater and its window. An update that is found while the application is in the background opens no window:
/// `availableVersion` announces it instead. Where updates are off, nothing here does anything. Main thread only.
class UpdateController {
public:
    static UpdateController& shared();

    explicit UpdateController(UpdateConfiguration updateConfiguration);
    ~UpdateController();

    const UpdateConfiguration configuration;
    platform::Observed<bool> automaticallyChecks{false};
    platform::Observed<std::optional<std::string>> availableVersion;

    /// Starts the updater, once. Tests pass a `fetch` and preferences of their own; the rest is filled in here.
    void start(platform::updates::Updater::Options options = {});
    void setAutomaticallyChecks(bool isOn);
    /// For the switches in Settings and the popover; nothing where updates are off.
    std::optional<platform::ui::Binding<bool>> automaticChecksBinding();

    /// Opens the update window: with the update that was announced, else with a new check.
    void checkForUpdates();
    /// "Check for Updates…", or "Update Available…"
    static std::string menuTitle(bool isUpdateAvailable);

private:
    void announce(const platform::updates::Release& release);
    platform::Task<> checkNow();
    platform::ui::Element content();
    void showWindow();
    void install();

    std::unique_ptr<platform::updates::Updater> updater_;
    std::optional<platform::updates::Updater::Outcome> outcome_; // what the window shows; absent while it checks
    std::unique_ptr<platform::ui::Window> window_;
    platform::TaskHandle check_;
    platform::OwnedTasks tasks_;
};

} // namespace corvane
