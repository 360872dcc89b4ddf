#pragma once

#include "Platform/Language/Calendar.h"
#include "Sources/Backups/TMDestination.h"
#include "Sources/Backups/TimeMachine/TMSchedule.h"

#include <map>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

/// Time Machine's preferences file. It is read leniently: a value that is missing or of another kind is left empty.
namespace corvane::TMPreferences {

/// The file is a property list, but doesn't have the structure of the preferences.
struct ParseError : std::runtime_error {
    explicit ParseError(std::string reason);
    std::string reason;
};

/// Names another file for `resolvedPath`.
inline constexpr const char* environmentVariable = "CORVANE_TM_PREFERENCES";

/// The system's own file. Whether it can be read tells whether the application has Full Disk Access.
std::string filePath();
/// The file that the environment names, else the system's own.
std::string resolvedPath(const std::map<std::string, std::string>& environment);

/// The destinations in the order of the file. Dates that it holds as text are read in the calendar's time zone. Throws
/// `ParseError` and `platform::PropertyListError`.
std::vector<TMDestination> parse(
    std::string_view bytes, const platform::Calendar& calendar = platform::Calendar::current());
TMSchedule parseSchedule(std::string_view bytes);
inline TMSchedule schedule(std::string_view bytes) { return parseSchedule(bytes); }

/// Also throws `platform::SystemError`.
TMSchedule readSchedule(const std::string& path);
bool canRead(const std::string& path);

} // namespace corvane::TMPreferences
