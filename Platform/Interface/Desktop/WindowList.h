#pragma once

#include "Platform/Interface/Environment.h"

namespace platform::ui {

class SceneWidget;

/// The scenes on screen follow the application's environment from when they join until they leave.
void joinWindows(SceneWidget& widget);
void leaveWindows(SceneWidget& widget);
void useInAllWindows(const Environment& environment);

} // namespace platform::ui
