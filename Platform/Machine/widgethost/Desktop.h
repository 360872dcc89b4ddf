#pragma once

#include "Platform/Widgets/Widget.h"

namespace widgethost {

/// Shows the widgets of all installed programs on the desktop, each in all its sizes, until the user has closed them
/// all or the program is ended.
int showOnDesktop(int count, char** arguments, platform::ui::WidgetRenderingMode mode);

} // namespace widgethost
