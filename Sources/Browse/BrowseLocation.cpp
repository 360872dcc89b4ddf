#include "Sources/Browse/BrowseLocation.h"

#include "Platform/Foundation/Paths.h"
#include "Sources/Base/UILanguage.h"

namespace corvane {

using platform::paths::lastComponent;
using platform::paths::parent;

BrowseLocation BrowseLocation::named(std::string path, const std::string& home)
{
    std::string name = displayName(path, home).value_or(lastComponent(path));
    return {std::move(path), std::move(name)};
}

std::optional<std::string> BrowseLocation::displayName(const std::string& path, const std::string& home)
{
    if (path == home)
        return homeName();
    return parent(path) == home ? finderName(lastComponent(path)) : std::nullopt;
}

std::string BrowseLocation::homeName()
{
    // tr: The home folder as a location in the window's sidebar and title (Finder's name for it in the language).
    return UILanguage::engineString("Home");
}

std::optional<std::string> BrowseLocation::finderName(const std::string& folder)
{
    if (folder == "Desktop")
        // tr: Finder's name for the Desktop folder in the home folder (German: Schreibtisch).
        return UILanguage::engineString("Desktop");
    if (folder == "Documents")
        // tr: Finder's name for the Documents folder in the home folder.
        return UILanguage::engineString("Documents");
    if (folder == "Downloads")
        // tr: Finder's name for the Downloads folder in the home folder.
        return UILanguage::engineString("Downloads");
    if (folder == "Movies")
        // tr: Finder's name for the Movies folder in the home folder.
        return UILanguage::engineString("Movies");
    if (folder == "Music")
        // tr: Finder's name for the Music folder in the home folder.
        return UILanguage::engineString("Music");
    if (folder == "Pictures")
        // tr: Finder's name for the Pictures folder in the home folder.
        return UILanguage::engineString("Pictures");
    if (folder == "Public")
        // tr: Finder's name for the Public folder in the home folder.
        return UILanguage::engineString("Public");
    if (folder == "Applications")
        // tr: Finder's name for the Applications folder in the home folder.
        return UILanguage::engineString("Applications");
    return std::nullopt;
}

} // namespace corvane
