/*
 * Takes the coverage in one read transaction and reads entries later in others, so the indexer may
 * have replaced sets in between. Each later read therefore compares the stored sets with the
 * records held by the coverage and throws `Conflict`, which `consistently` catches to start again.
 * `changes` goes through `forEachEntry` and so repeats the check for each source.
 */
#include "Sources/StoreBrowser/IndexReader.h"

#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/JournalPath.h"

#include <algorithm>

namespace corvane {
namespace {

/// SQLite reuses the ID of a deleted row, so the ID alone does not identify a build of a set.
bool isSameBuild(const ChangeSetRecord& a, const ChangeSetRecord& b)
{
    return a.id == b.id && a.builtAt == b.builtAt && a.status == b.status && a.olderKey == b.olderKey &&
           a.entryCount == b.entryCount;
}

/// The folder below which the store has to look; nothing where that is the whole set.
std::optional<std::string> folderToRead(const IndexCoverage::Source& source)
{
    if (!source.under)
        return std::nullopt;
    std::string folder = JournalPath::normalize(*source.under);
    // A folder at or above the scope narrows nothing: with the scope /Users/a, /Users gives
    // nothing, while /Users/a/Docs is returned.
    return JournalPath::isDescendant(source.set->scope, folder) ? std::nullopt : std::optional(std::move(folder));
}

} // namespace

IndexCoverage IndexReader::coverage(std::set<std::int64_t> listedKeys, BrowseDestinations destinations) const
{
    const auto reading = store_->read();
    // Read in the same transaction as the sets, so that the two agree. Keys that the caller lists
    // take the place of the stored ones.
    const std::vector<std::int64_t> stored = listedKeys.empty() ? store_->backupKeys() : std::vector<std::int64_t>();
    return {store_->allChangeSets(), std::move(listedKeys), stored, std::move(destinations)};
}

void IndexReader::checkUnchanged(const IndexCoverage& coverage) const
{
    // Incomplete sets are dropped on both sides, so one that comes or goes meanwhile is no
    // conflict.
    const auto completeOnes = [](std::vector<ChangeSetRecord> sets) {
        std::erase_if(sets, [](const ChangeSetRecord& set) { return !isComplete(set); });
        return sets;
    };
    if (!std::ranges::equal(completeOnes(store_->allChangeSets()), completeOnes(coverage.sets()), isSameBuild))
        throw Conflict();
}

void IndexReader::forEachEntry(
    const IndexCoverage::Source& source, const EntryKinds& kinds, const std::function<void(ChangeEntry&&)>& visit) const
{
    const ChangeSetRecord& set = *source.set;
    BlockingWork::checkCancellation();
    const auto reading = store_->read();
    // Found by scope and newer key, since the ID may belong to another set by now. Changes to
    // other sets do not matter here.
    const std::optional<ChangeSetRecord> current = store_->changeSetByNewerKey(set.scope, set.newerKey);
    if (!current || !isSameBuild(*current, set))
        throw Conflict();
    store_->forEachEntry(*set.id, {.kinds = kinds}, folderToRead(source), [&](ChangeEntry&& entry) {
        BlockingWork::checkCancellation();
        visit(std::move(entry));
    });
}

std::vector<IndexedChange> IndexReader::changes(
    const std::vector<IndexCoverage::Source>& sources, const EntryKinds& kinds) const
{
    std::vector<IndexedChange> changes;
    for (const IndexCoverage::Source& source : sources) {
        forEachEntry(source, kinds,
            [&](ChangeEntry&& entry) { changes.push_back(IndexedChange::fromEntry(std::move(entry), *source.set)); });
    }
    return changes;
}

} // namespace corvane
