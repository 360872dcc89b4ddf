#pragma once

#include "Platform/Interface/Color.h"

#include <functional>
#include <memory>

namespace platform::ui {

/// What the user has chosen for all programs on the desktop, as its settings portal tells it.
class DesktopSettings {
public:
    struct Values {
        ColorScheme colorScheme = ColorScheme::light;
        bool reducesMotion = false;
    };
    DesktopSettings();
    ~DesktopSettings();

    /// Now, and after each change.
    void follow(std::function<void(const Values&)> changed);

private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

} // namespace platform::ui
