#pragma once

#include "Platform/Interface/Desktop/Dialogs.h"

class QWidget;

namespace platform::ui {

/// The window behind `runAlert`: shows the alert over `owner`, which may be null, and runs a nested event loop until it
/// is answered.
int runAlertWindow(Alert alert, QWidget* owner);

} // namespace platform::ui
