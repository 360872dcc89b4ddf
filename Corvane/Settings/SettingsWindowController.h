#pragma once

#include "Platform/Interface/Desktop/Window.h"

#include <memory>

namespace corvane {

class WatchdogModel;

/// Owns the Settings window from when it is shown until it is closed. Main thread only.
class SettingsWindowController {
public:
    static SettingsWindowController& shared();

    /// Opens the window, or brings the open one forward.
    void show(const std::shared_ptr<WatchdogModel>& model);

private:
    void windowClosed();

    std::unique_ptr<platform::ui::Window> window_;
};

} // namespace corvane
