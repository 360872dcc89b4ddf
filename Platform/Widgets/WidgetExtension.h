#pragma once

#include "Platform/Widgets/WidgetConfiguration.h"

#include <vector>

namespace platform::ui {

/// The main loop of a widget program: it serves the requests of the host that started it. Returns the exit code.
int runWidgets(const std::vector<WidgetConfiguration>& widgets);

} // namespace platform::ui
