#pragma once

namespace platform::ui {
class Window;
}

// The application lives in the menu bar alone, and counts as a regular one only while one of its windows (the browser,
// Settings) is open or minimised. Main thread only.
namespace corvane {

/// Call it whenever the window is shown.
void useRegularPolicy(const platform::ui::Window& shown);
/// Call it when the window closes.
void restoreAccessoryPolicy(const platform::ui::Window& closing);

} // namespace corvane
