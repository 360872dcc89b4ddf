#pragma once

namespace platform::ui {

/// Fonts and pictures need the toolkit's application. Programs without windows get one without a display.
void needToolkit();

} // namespace platform::ui
