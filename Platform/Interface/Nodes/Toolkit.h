#pragma once

namespace platform::ui {

/// Creates the Qt application object that fonts and pictures need, if there is none. It needs no display.
void needToolkit();

} // namespace platform::ui
