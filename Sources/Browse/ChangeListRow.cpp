/*
 * Sorts changes into counters by kind, and lets a row answer for whichever alternative it holds.
 */
#include "Sources/Browse/ChangeListRow.h"

#include "Platform/Foundation/Paths.h"
#include "Sources/Browse/ChangeArrangement.h"

namespace corvane {

void ChangeCounts::count(const BrowseChange& change)
{
    switch (change.kind) {
    // An added item with `movedFrom` set counts as moved and not as added, so `total` includes it
    // once.
    case BrowseChange::Kind::added: ++(change.movedFrom ? moved : added); break;
    case BrowseChange::Kind::modified:
    case BrowseChange::Kind::metadata: ++changed; break;
    case BrowseChange::Kind::deleted: ++deleted; break;
    }
}

std::string FolderRow::name() const { return platform::paths::lastComponent(path); }

std::vector<BrowseChange> FolderRow::changes() const { return ChangeArrangement::flatten(rows); }

std::string ChangeListRow::id() const { return folder() ? folder()->id : change()->id(); }

} // namespace corvane
