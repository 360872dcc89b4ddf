/*
 * Turns file paths into breadcrumb text for display. For a full path, pathDisplay tries starting
 * points in a fixed order (list root, home, iCloud Drive, a folder in the home) and hands what
 * follows the first match to breadcrumb. packageRowTitle falls back on pathDisplay when its own
 * root doesn't help. The results depend on homeDirectory and listRoot.
 */
#include "Corvane/Browser/Text/BrowserText.h"

#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Base/FileExtension.h"
#include "Sources/Browse/BrowseLocation.h"
#include "Sources/Browse/Trash.h"

namespace corvane {

using namespace wording;

namespace {

constexpr std::string_view iCloudDriveInHome = "/Library/Mobile Documents/com~apple~CloudDocs";

std::string iCloudDriveName()
{
    // tr: The folder of iCloud Drive, as the sidebar of Finder names it.
    return localized({"iCloud Drive"});
}

/// What follows `folder` in `path`: empty for the folder itself, nothing for a path outside it.
std::optional<std::string_view> restOfPath(std::string_view path, std::string_view folder)
{
    if (!platform::paths::isInside(path, folder))
        return std::nullopt;
    path.remove_prefix(std::min(folder.size(), path.size()));
    // For “/Users/a/Docs” in “/Users/a” the remainder is “/Docs”, so its slash goes too. With “/”
    // as the folder, no slash is left to drop.
    return path.substr(path.starts_with('/') ? 1 : 0);
}

std::string crumbsAfter(const std::string& name, std::string_view rest)
{
    return joined({name, BrowserText::breadcrumb(rest)}, crumbSeparator);
}

} // namespace

std::string nameWithoutExtension(std::string_view path)
{
    const std::string name = platform::paths::lastComponent(path);
    const std::string stem = platform::paths::withoutExtension(name);
    // A name that would be empty without its extension stays whole.
    return stem.empty() ? name : stem;
}

std::string BrowserText::breadcrumb(std::string_view relativePath)
{
    std::vector<std::string> crumbs = platform::split(relativePath, '/');
    for (std::string& crumb : crumbs) {
        // Other names keep their extension.
        if (isPackageExtension(crumb))
            crumb = nameWithoutExtension(crumb);
    }
    return joined(crumbs, crumbSeparator);
}

std::string BrowserText::locationName(const std::string& path) const
{
    if (path == platform::concat(homeDirectory, iCloudDriveInHome))
        return iCloudDriveName();
    return BrowseLocation::displayName(path, homeDirectory).value_or(platform::paths::lastComponent(path));
}

std::string BrowserText::pathDisplay(const std::string& path) const
{
    if (const auto rest = listRoot ? restOfPath(path, listRoot->path) : std::nullopt)
        return crumbsAfter(listRoot->name, *rest);
    if (path == homeDirectory)
        return BrowseLocation::homeName();
    // This must come before the general home case: the folder lies inside the home and would
    // otherwise show as a path through Library.
    if (const auto rest = restOfPath(path, platform::concat(homeDirectory, iCloudDriveInHome)))
        return crumbsAfter(iCloudDriveName(), *rest);

    const auto inHome = restOfPath(path, homeDirectory);
    if (!inHome)
        return breadcrumbFromRoot(path);
    const std::string_view first = inHome->substr(0, inHome->find('/'));
    const std::optional<std::string> standardName = BrowseLocation::finderName(std::string(first));
    // For “Documents/Work”, `first` is “Documents” and “/Work” follows the standard name. Without
    // a slash, find gives npos and `first` is the whole remainder.
    return standardName ? crumbsAfter(*standardName, inHome->substr(first.size())) : breadcrumb(*inHome);
}

std::string BrowserText::packageRowTitle(const std::string& path, const std::optional<std::string>& root) const
{
    const std::string parent = platform::paths::parent(path);
    const std::string name = nameWithoutExtension(path);
    // An empty `root` never equals `parent`.
    if (parent == root || parent == homeDirectory)
        return name;
    // With the home as root, pathDisplay takes over, so that standard folders get their Finder
    // names.
    const auto belowRoot = root && *root != homeDirectory ? restOfPath(parent, *root) : std::nullopt;
    return joined({belowRoot ? breadcrumb(*belowRoot) : pathDisplay(parent), name}, crumbSeparator);
}

bool BrowserText::isInTrash(std::string_view path) const { return Trash(homeDirectory).contains(path); }

} // namespace corvane
