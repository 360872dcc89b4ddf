#pragma once

namespace platform::ui {

class SceneWidget;

/// Gives screen readers the scenes' elements through the toolkit; called once.
void installAccessibility();

/// The scene has been refreshed, or its focus has moved: tells screen readers what has changed.
void accessibilityChanged(SceneWidget& widget);

} // namespace platform::ui
