#pragma once

class QWidget;

/// Requests that Qt has no API for, sent to X11 and its window manager directly (EWMH). On other window systems the
/// requests do nothing.
namespace platform::ui::windowSystem {

/// Whether translucent windows are blended with what lies behind them. Otherwise their clear parts are black.
bool hasCompositor();

/// Whether the session runs on Wayland, natively or through Xwayland. The pointer's position over other programs is
/// unknown there, and the compositor may decide where windows go.
bool isWayland();

/// Whether the user's desktop calls itself `name`: "GNOME", "KDE", … (the names of XDG_CURRENT_DESKTOP).
bool isDesktop(const char* name);

/// Keeps a window out of task bars and pagers and puts it on all workspaces. Call it each time before the window is
/// shown: the window manager forgets it when the window is hidden.
void makePartOfDesktop(QWidget& window);

/// The same for a window that never takes the keyboard focus and stays on Show Desktop, like a panel.
void makeDock(QWidget& window);

/// Gives a shown window the keyboard focus because the user asked for it elsewhere, in the tray or on a widget. Focus
/// stealing prevention would refuse Qt's own request, as the program has seen no recent input.
void activateForUser(QWidget& window);

} // namespace platform::ui::windowSystem
