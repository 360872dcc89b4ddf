/*
 * Decides from text alone whether a path is shown. The user's choice wins; without one, dot names
 * and Library folders count as hidden, apart from the two cloud folders.
 */
#include "Sources/Browse/Visibility/NameVisibility.h"

#include "Platform/Foundation/Paths.h"

namespace corvane {

using platform::paths::isInside;

namespace {

bool isShownByDefault(std::string_view path, std::string_view home)
{
    // Cutting home off lets one test cover its Library and the one at the root, and dots in home's
    // own path don't count. A home of "/" would take away the leading slash that the tests below
    // need.
    if (home != "/" && isInside(path, home))
        path.remove_prefix(home.size());
    if (isInside(path, "/Library")) {
        constexpr std::string_view clouds[] = {"/Library/Mobile Documents", "/Library/CloudStorage"};
        std::string_view cloud;
        for (const std::string_view each : clouds) {
            if (isInside(path, each))
                cloud = each;
        }
        if (cloud.empty())
            return false;
        path.remove_prefix(cloud.size());
    }
    return !path.starts_with('.') && path.find("/.") == path.npos;
}

} // namespace

bool isShownByName(std::string_view path, std::string_view home, const FolderOverrides& overrides)
{
    if (!overrides.isEmpty()) {
        if (const auto choice = overrides.choice(path))
            return choice->second == ChangeVisibility::shown;
    }
    return isShownByDefault(path, home);
}

} // namespace corvane
