/*
 * Maps a folder's extension to what the folder is, through a sorted table whose rows share a few
 * named kinds. An unknown extension gives no value, which differs from a kind with few flags set.
 */
#include "Platform/Types/FolderType.h"

#include <algorithm>
#include <iterator>

namespace platform {

namespace {

constexpr FolderType application{.isPackage = true, .isApplication = true, .isBundle = true};
constexpr FolderType code{.isPackage = true, .isBundle = true};
// Not marked as a package, unlike the other kinds; framework alone uses it.
constexpr FolderType openBundle{.isBundle = true};
constexpr FolderType document{.isPackage = true, .isContent = true};
constexpr FolderType package{.isPackage = true}; // libraries, disk images, installers

struct Extension {
    std::string_view name;
    FolderType type;
};

constexpr Extension extensions[] = {
    {"action", code},
    {"aplibrary", package},
    {"app", application},
    {"appex", code},
    {"backupbundle", package},
    {"band", package},
    {"bundle", code},
    {"component", code},
    {"dictionary", code},
    {"download", package},
    {"dsym", package},
    {"epub", document},
    {"fcpbundle", package},
    {"framework", openBundle},
    {"ibooks", document},
    {"imovielibrary", package},
    {"kext", code},
    {"key", document},
    {"logicx", package},
    {"mdimporter", code},
    {"migratedphotolibrary", package},
    {"mpkg", package},
    {"musiclibrary", package},
    {"numbers", document},
    {"pages", document},
    {"photolibrary", package},
    {"photoslibrary", package},
    {"pkg", package},
    {"playground", document},
    {"plugin", code},
    {"prefpane", code},
    {"qlgenerator", code},
    {"rtfd", document},
    {"saver", code},
    {"scptd", code},
    {"service", code},
    {"sparsebundle", package},
    {"theater", package},
    {"tvlibrary", package},
    {"wdgt", code},
    {"workflow", code},
    {"xcarchive", package},
    {"xcdatamodeld", document},
    {"xcodeproj", document},
    {"xcworkspace", document},
    {"xpc", code},
};
// A misplaced row fails the build here, instead of hiding from the search.
static_assert(std::ranges::is_sorted(extensions, {}, &Extension::name));

} // namespace

std::optional<FolderType> FolderType::forExtension(std::string_view extension)
{
    const Extension* found = std::ranges::lower_bound(extensions, extension, {}, &Extension::name);
    // The search gives the first name not less than the extension, so both checks are needed, the
    // end first. For example, pages finds its own row; paper lands on photolibrary and gives
    // nothing; zip sorts after xpc, the last row, so there is no row to read.
    if (found == std::end(extensions) || found->name != extension)
        return std::nullopt;
    return found->type;
}

} // namespace platform
