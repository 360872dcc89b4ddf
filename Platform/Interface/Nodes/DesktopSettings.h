#pragma once

#include "Platform/Interface/Color.h"

#include <QObject>
#include <QPalette>
#include <QString>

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

/// The toolkit's own fields, menus and dialogs in the colours of the views.
QPalette paletteFor(ColorScheme scheme);
QString menuStyle(ColorScheme scheme);

} // namespace platform::ui
