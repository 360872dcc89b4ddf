#pragma once

#include "Platform/Interface/Environment.h"

/// The layer's registry of everything that is on screen.
namespace platform::ui {

class SceneWidget;

/// From `joinWindows` until `leaveWindows`, a widget's scene follows the application's environment.
void joinWindows(SceneWidget& widget);
void leaveWindows(SceneWidget& widget);
void useInAllWindows(const Environment& environment);

/// Stores the size and position of the open windows that are remembered, as closing them would.
void saveWindowFrames();

} // namespace platform::ui
