#pragma once

namespace platform::ui {

class SceneWidget;

/// Gives screen readers the scenes' elements through the toolkit; called once.
void installAccessibility();

/// What the scene shows has changed.
void accessibilityChanged(SceneWidget& widget);

} // namespace platform::ui
