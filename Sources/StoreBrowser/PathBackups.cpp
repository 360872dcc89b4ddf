/*
 * Looks up backups through views that paths share when they lie alike to all scopes, and fills
 * each view one key at a time.
 */
#include "Sources/StoreBrowser/PathBackups.h"

#include "Sources/Base/JournalPath.h"

namespace corvane {

const SharedOptional<BrowseBackup>& PathBackups::View::backup(std::int64_t key)
{
    SharedOptional<BrowseBackup>& backup = backups_[key];
    if (!backup)
        backup = coverage_.browseBackup(key, path_);
    return backup;
}

PathBackups::View& PathBackups::seenFrom(const std::string& path)
{
    std::string relations;
    for (const std::string& scope : coverage_.scopes()) {
        const bool isInside = JournalPath::isDescendant(path, scope);
        const bool isAround = JournalPath::isDescendant(scope, path);
        // For the scopes /Users/a and /Volumes/b, the path /Users/a/x gives "<-" and /Users/a
        // gives "=-".
        relations += isInside ? (isAround ? '=' : '<') : (isAround ? '>' : '-');
    }
    return views_.try_emplace(std::move(relations), coverage_, path).first->second;
}

} // namespace corvane
