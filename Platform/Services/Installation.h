#pragma once

#include <string>
#include <vector>

/// Where the application's files are.
namespace platform::installation {

/// The application's name: of its program, of its bundle, and for people.
inline constexpr const char* applicationName = "Quillmere";

/// The path of one of the project's programs: in the folder that "CORVANE_PROGRAMS" names, else beside the running one.
std::string program(const std::string& name);

/// The application's icon, an SVG file.
std::string iconFile();

/// The counterparts of the Applications folders: "quillmere" in each XDG data folder, the user's first. An application
/// counts as installed if its bundle lies below one of them. They need not exist.
std::vector<std::string> applicationFolders();

} // namespace platform::installation
