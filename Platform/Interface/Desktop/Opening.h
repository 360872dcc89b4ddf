#pragma once

#include <functional>
#include <string>

/// Hands URLs and files to other programs. These functions are called on the main thread and never block it; the
/// programs start outside the mount namespace.
namespace platform::ui {

/// Opens a URL with the desktop's handler for its scheme. `answer` is called later, on the main thread, with false if
/// there is no handler or it failed to start.
///
/// The layer serves these itself:
/// - "quillmere:" links go to the application of this machine root, which is started if need be;
/// - the "x-apple.systempreferences:" link to Time Machine starts the program "timemachine-settings";
/// - the one to Full Disk Access shows an alert that names the unreadable file.
void openURL(const std::string& url, std::function<void(bool isOpened)> answer = {});

/// Shows an item, selected, in the desktop's file manager. Does nothing if the item doesn't exist.
void revealFile(const std::string& path);

} // namespace platform::ui
