#pragma once

#include "Platform/Widgets/WidgetConfiguration.h"

#include <vector>

namespace platform::ui {

/// What a program with widgets does from its start to its end: it answers the host that has started it. Gives the
/// program's exit code.
int runWidgets(const std::vector<WidgetConfiguration>& widgets);

} // namespace platform::ui
