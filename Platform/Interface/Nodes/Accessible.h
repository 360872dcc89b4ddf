#pragma once

namespace platform::ui {

class SceneWidget;

/// Gives screen readers the scenes' elements through Qt; called once.
void installAccessibility();

/// Notifies screen readers after the scene was refreshed or its focus moved.
void accessibilityChanged(SceneWidget& widget);

} // namespace platform::ui
