#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace platform::ui {

class Window;

struct Alert {
    std::string title;
    std::string text;
    std::vector<std::string> buttons = {}; // the first is the default; none: a single "OK"
    /// The index of the button that Escape presses. Without one, Escape closes only an alert with a single button.
    std::optional<int> cancelButton = {};
};
/// Shows a modal alert and returns the index of the pressed button; the main loop keeps running meanwhile. If the
/// program quits first, the answer is the cancel button, else the default one.
int runAlert(const Alert& alert, Window* window = nullptr);

/// A dialog for choosing an existing folder.
struct FolderDialog {
    std::string message;
    std::string prompt; // title of the confirming button
    std::string folder; // shown first
    bool canCreateFolders = false;
    /// Validates the chosen folder. If it returns an alert, the alert is shown and the dialog stays open.
    std::function<std::optional<Alert>(const std::string& path)> refuse;
};
/// Calls `answer` once, later, with the path, or with nothing if the user cancels. `window` may be null.
void showFolderDialog(
    const FolderDialog& dialog, Window* window, std::function<void(std::optional<std::string>)> answer);
std::optional<std::string> runFolderDialog(const FolderDialog& dialog, Window* window = nullptr);

/// A dialog for choosing a new file's folder and name. It writes nothing and doesn't ask about replacing an existing
/// file: that is the caller's job.
struct SaveDialog {
    std::string title;
    std::string message;
    std::string prompt;
    std::string nameLabel;
    std::string folder;
    std::string name;
};
void showSaveDialog(const SaveDialog& dialog, Window* window, std::function<void(std::optional<std::string>)> answer);

/// For tests: a function that is set here answers instead of the dialog of its kind.
struct DialogStandIn {
    std::function<int(const Alert&)> alert;
    std::function<std::optional<std::string>(const FolderDialog&)> folder;
    std::function<std::optional<std::string>(const SaveDialog&)> save;
};
void setDialogStandIn(DialogStandIn standIn);

/// Whether `name` is a valid file name: not empty, "." or "..", and free of "/" and NUL.
bool isFileName(const std::string& name);

} // namespace platform::ui
