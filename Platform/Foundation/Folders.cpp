/*
 * Finds the user's base folders from the environment, with fixed places below the home folder
 * where a variable is unset or not absolute. The functions build on each other: the desktop is
 * looked up in a file below the preferences folder, and most defaults start from `home`. Nothing
 * is cached, so a changed environment shows at the next call.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <cstdlib>
#include <pwd.h>
#include <unistd.h>

namespace platform::folders {
namespace {

/// The folder that `variable` names, which counts only where it is absolute.
std::string named(const char* variable)
{
    const char* value = std::getenv(variable);
    return value && value[0] == '/' ? value : "";
}

std::string namedOr(const char* variable, const char* belowHome)
{
    std::string folder = named(variable);
    return folder.empty() ? paths::append(home(), belowHome) : folder;
}

/// The value of a line such as XDG_DESKTOP_DIR="$HOME/Desktop"; empty where there is none.
std::string userDirectory(std::string_view variable)
{
    std::string lines;
    try {
        lines = files::read(paths::append(preferences(), "user-dirs.dirs"), 1 << 20);
    } catch (const SystemError&) {
        return "";
    }
    constexpr std::string_view homeVariable = "$HOME";
    const std::string start = concat(variable, "=\"");
    std::string folder;
    for (const std::string& untrimmed : split(lines, '\n')) {
        const std::string line = trimmed(untrimmed);
        if (!line.starts_with(start))
            continue;
        const bool isInHome = line.substr(start.size()).starts_with(homeVariable);
        // Each matching line starts afresh, so the last one in the file wins.
        folder = isInHome ? home() : "";
        // Copies up to the closing quote and takes the character after a backslash as it is. With
        // the home folder "/home/a", the value "$HOME/My\$Desk" becomes "/home/a/My$Desk".
        for (std::size_t at = start.size() + (isInHome ? homeVariable.size() : 0); at < line.size() && line[at] != '"';
             ++at) {
            if (line[at] == '\\' && at + 1 < line.size())
                ++at;
            folder += line[at];
        }
    }
    // A relative value counts as none, so the caller falls back to its default.
    return folder.starts_with('/') ? paths::standardized(folder) : "";
}

} // namespace

std::string home()
{
    std::string folder = named("HOME");
    if (!folder.empty())
        return folder;
    char buffer[16384];
    passwd entry{};
    passwd* found = nullptr;
    // The call can return 0 without finding an entry, hence the second check. `pw_dir` points into
    // `buffer`, and the returned string copies it in time.
    if (getpwuid_r(getuid(), &entry, buffer, sizeof buffer, &found) == 0 && found)
        return found->pw_dir;
    return "/";
}

std::string applicationSupport() { return namedOr("XDG_DATA_HOME", ".local/share"); }
std::string caches() { return namedOr("XDG_CACHE_HOME", ".cache"); }
std::string preferences() { return namedOr("XDG_CONFIG_HOME", ".config"); }

std::string runtime()
{
    std::string folder = named("XDG_RUNTIME_DIR");
    if (folder.empty())
        folder = paths::append(caches(), "Quillmere/Runtime");
    // The mode applies to folders that are created here, those above included; an existing one
    // keeps its own.
    files::createFolders(folder, 0700);
    return folder;
}

std::string temporary()
{
    std::string folder = named("TMPDIR");
    return folder.empty() ? "/var/tmp" : folder;
}

std::string desktop()
{
    std::string folder = userDirectory("XDG_DESKTOP_DIR");
    if (folder.empty())
        folder = paths::append(home(), "Desktop");
    return files::isFolder(folder) ? folder : home();
}

std::string groupContainer(const std::string& group)
{
    return paths::append(paths::append(applicationSupport(), "Group Containers"), group);
}

} // namespace platform::folders
