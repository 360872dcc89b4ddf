#pragma once

#include <string>

/// Programs that the desktop starts at login, kept as XDG autostart entries.
namespace platform::loginitem {

enum class Status {
    notRegistered,
    enabled,
    requiresApproval, // the entry exists, but the user has switched it off in the desktop's settings
    notFound,         // the entry exists, but the program doesn't
};

struct Item {
    std::string identifier; // "app.quillmere.Quillmere"; names the entry's file and its icon
    std::string name;       // as the desktop's settings show it
    std::string program;    // absolute path
};

/// The running application's own item.
Item mainApplication();

/// The command-line argument that marks a start by the login item.
inline constexpr const char* argument = "--opened-at-login";

Status status(const Item& item);
/// Both throw `SystemError`.
void enable(const Item& item);
void disable(const Item& item);

/// Stands in for the Login Items page of the system's settings, where the user would approve the item: writes the
/// autostart entry anew. A failure is logged.
void openSettings(const Item& item);

} // namespace platform::loginitem
