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
    std::vector<std::string> buttons = {"OK"}; // the first is the default, the last answers Escape
};
/// The index of the button that was pressed. Blocks its caller, not the main loop.
int runAlert(const Alert& alert, Window* window = nullptr);

/// A folder to choose.
struct FolderDialog {
    std::string message;
    std::string prompt; // the button that confirms
    std::string folder; // where it starts
    /// Why a folder can't be taken: shown as an alert, and the dialog stays open.
    std::function<std::optional<Alert>(const std::string& path)> refuse;
};
/// Answers once, later: the path, or nothing. On a window, or free-standing.
void showFolderDialog(
    const FolderDialog& dialog, Window* window, std::function<void(std::optional<std::string>)> answer);
std::optional<std::string> runFolderDialog(const FolderDialog& dialog, Window* window = nullptr);

/// A name and place for a new file. It neither makes nor replaces anything, and never asks whether to.
struct SaveDialog {
    std::string title;
    std::string message;
    std::string prompt;
    std::string nameLabel;
    std::string folder;
    std::string name;
};
void showSaveDialog(const SaveDialog& dialog, Window* window, std::function<void(std::optional<std::string>)> answer);

/// What answers in place of the dialogs while it is set: for tests, which have nobody to ask.
struct DialogStandIn {
    std::function<int(const Alert&)> alert;
    std::function<std::optional<std::string>(const FolderDialog&)> folder;
    std::function<std::optional<std::string>(const SaveDialog&)> save;
};
void setDialogStandIn(DialogStandIn standIn);

/// Whether this can be the name of a file: not empty, ".", "..", and without "/" and NUL.
bool isFileName(const std::string& name);

} // namespace platform::ui
