#pragma once

#include <string>

/// Programs that the desktop starts when the user logs in.
namespace platform::loginitem {

enum class Status {
    notRegistered,
    enabled,
    requiresApproval, // the user has switched it off in the desktop's settings
    notFound,         // what would be started is gone
};

struct Item {
    std::string identifier; // "app.quillmere.Quillmere"
    std::string name;       // as the desktop's settings show it
    std::string program;    // its whole path
};

/// The program gets this argument when it is started so.
inline constexpr const char* argument = "--opened-at-login";

Status status(const Item& item);
/// Both throw `SystemError`.
void enable(const Item& item);
void disable(const Item& item);

} // namespace platform::loginitem
