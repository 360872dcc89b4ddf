/*
 * Collects the files and folders that the application writes itself and tests whether a path is
 * one of them. `forStore` gathers exact file paths and folder prefixes once, and `covers` then
 * compares strings without touching the disk. Both sides must therefore have the same resolved and
 * normalised form. The folder functions supply the defaults of `forStore` and go through
 * `canonical` for that reason.
 */
#include "Sources/Journal/SelfExclusion.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Language/Settings.h"
#include "Sources/Base/ExistingAncestor.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Base/StoreLocation.h"

#include <algorithm>

namespace corvane {

namespace {

/// As recorded events name the folder, even before it exists.
std::string canonical(const std::string& folder) { return JournalPath::normalize(resolvingExistingAncestor(folder)); }

} // namespace

SelfExclusion SelfExclusion::forStore(const std::string& storePath, const std::optional<std::string>& productFolder,
    const std::optional<std::string>& projectFolder, const std::optional<std::string>& groupFolder)
{
    SelfExclusion exclusion;
    const std::string store = StoreLocation::canonicalPath(storePath);
    // The first suffix is empty and stands for the store itself: /a/j.db adds /a/j.db, /a/j.db-wal
    // and so on.
    for (const char* suffix : storeFileSuffixes)
        exclusion.files.insert(store + suffix);
    exclusion.files.insert(platform::paths::append(platform::paths::parent(store), "backup-log.json"));
    // A folder without a value is left out. Links are not resolved here, so a caller that passes
    // its own folder must have resolved them.
    for (const auto& folder : {productFolder, projectFolder, groupFolder}) {
        if (folder)
            exclusion.directories.push_back(JournalPath::normalize(*folder));
    }
    return exclusion;
}

bool SelfExclusion::covers(std::string_view path) const
{
    // Files match exactly, folders by descent. A folder of "/" would otherwise exclude the whole
    // disk.
    return files.contains(path) || std::ranges::any_of(directories, [path](const std::string& directory) {
        return directory != "/" && JournalPath::isDescendant(path, directory);
    });
}

std::string SelfExclusion::supportFolder(const std::string& name)
{
    return canonical(StoreLocation::applicationSupportFolder(name));
}

std::string SelfExclusion::productSupportFolder() { return supportFolder(StoreLocation::productFolderName); }
std::string SelfExclusion::projectSupportFolder() { return supportFolder("Corvane"); }

std::string SelfExclusion::groupContainerFolder()
{
    return canonical(platform::folders::groupContainer(platform::Settings::shared().applicationGroup));
}

} // namespace corvane
