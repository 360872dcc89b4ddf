/*
 * Keeps a store out of backups by setting an extended attribute on its files or on the product
 * folder around them. excludeStore runs exclude, which takes its paths from targets and gathers
 * failures as texts, so that opening a store can go on; only excludeStore logs them.
 */
#include "Sources/Journal/BackupExclusion.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Journal/SelfExclusion.h"

#include <atomic>
#include <cerrno>

namespace corvane {

namespace files = platform::files;

namespace {

/// A link that someone has put in the folder's place may lead anywhere: what it leads to is not excluded as a whole.
bool isProductFolder(const std::string& folder)
{
    const auto info = files::info(folder);
    // Both sides are resolved before they are compared, so a link above application support does
    // no harm, while a product folder that leads elsewhere doesn't match.
    const std::string support = JournalPath::realPath(platform::folders::applicationSupport());
    return info && info->kind == platform::FileInfo::Kind::folder &&
           JournalPath::realPath(folder) == platform::paths::append(support, StoreLocation::productFolderName);
}

} // namespace

void BackupExclusion::excludeStore(const std::string& store)
{
    static std::atomic_flag wasLogged;
    const std::vector<std::string> failures = exclude(store);
    // The flag is tested last, so a call without failures doesn't use up the one message.
    if (!failures.empty() && !wasLogged.test_and_set())
        platform::Log("store").error(
            "cannot exclude the store from backups: ", platform::Private{platform::join(failures, "; ")});
}

std::vector<std::string> BackupExclusion::exclude(const std::string& store, const std::string& productFolder)
{
    std::vector<std::string> failures;
    for (const std::string& target : targets(store, productFolder)) {
        try {
            // isExcluded can throw too. Inside the try, its error becomes a text for this target,
            // and the remaining targets still get their turn.
            if (!isExcluded(target))
                files::setAttribute(target, attributeName, "com.apple.backupd");
        } catch (const platform::SystemError& error) {
            failures.push_back(platform::concat(target, ": ", error.what()));
        }
    }
    return failures;
}

std::vector<std::string> BackupExclusion::targets(const std::string& store, const std::string& productFolder)
{
    const std::string path = StoreLocation::canonicalPath(store);
    const std::string folder = JournalPath::realPath(productFolder);
    if (path != folder && JournalPath::isDescendant(path, folder) && isProductFolder(productFolder))
        return {folder};
    std::vector<std::string> existing;
    for (const char* suffix : SelfExclusion::storeFileSuffixes) {
        // Files that don't exist yet are left out, so they don't turn up as failures.
        if (files::exists(path + suffix))
            existing.push_back(path + suffix);
    }
    return existing;
}

bool BackupExclusion::isExcluded(const std::string& path)
{
    int error = 0;
    if (files::attribute(path, attributeName, &error))
        return true;
    if (error == ENODATA)
        return false;
    throw platform::SystemError(error, "reading the backup exclusion of " + path);
}

} // namespace corvane
