/*
 * Derives the application's file locations afresh at each call; no path is cached or checked for
 * existence.
 */
#include "Platform/Services/Installation.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Bundle.h"

#include <cstdlib>

namespace platform::installation {

std::string program(const std::string& name)
{
    return paths::append(paths::parent(machine::path(machine::tmutil)), name);
}

std::string iconFile() { return paths::append(resourcesFolder(), concat(applicationName, ".app/AppIcon.svg")); }

std::vector<std::string> applicationFolders()
{
    // An empty variable counts as unset, and relative entries are skipped, as the XDG standard
    // asks: "/opt/share:share" gives the user's folder and "/opt/share/quillmere".
    const char* const shared = std::getenv("XDG_DATA_DIRS");
    std::vector<std::string> found{paths::append(folders::applicationSupport(), "quillmere")};
    for (const std::string& folder : split(shared && *shared ? shared : "/usr/local/share:/usr/share", ':'))
        if (folder.starts_with('/'))
            found.push_back(paths::append(folder, "quillmere"));
    return found;
}

} // namespace platform::installation
