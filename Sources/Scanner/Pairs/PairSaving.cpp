/*
 * Hands a finished scan over to the change index and then removes it from the scan store. The
 * public save() first makes sure that the two backups still follow each other in the list, then
 * the private one reads the stored scan, builds a set for each scope and gives them to the sink
 * together. The entries aren't loaded up front: each set brings a function that reads them from
 * the store, which is why the scan must stay there until the sink is done.
 */
#include "Sources/Scanner/Pairs/PairSaving.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Base/LogSeconds.h"
#include "Sources/Scan/ScanSetBuilder.h"

#include <iterator>

namespace corvane {

using platform::concat;
using Phase = BackupScannerStatus::Phase;

namespace {

constexpr std::int64_t pageSize = 10'000; // rows of the scan in memory
constexpr std::int64_t namedFolders = 5;  // in a note

// The set is sorted by key, so the neighbour is the next element. With 3, 5 and 9 listed, 3 and 5
// are neighbours but 3 and 9 are not. An older key of 9 has no successor, and the test for the end
// keeps it from being dereferenced.
bool areNeighbours(const ScanPair& pair, const std::set<std::int64_t>& listed)
{
    const auto older = listed.find(pair.older.key);
    return older != listed.end() && std::next(older) != listed.end() && *std::next(older) == pair.newer.key;
}

/// How many entries went into which scopes.
LogText summary(const std::map<std::string, std::int64_t>& saved, double seconds)
{
    std::vector<std::string> scopes;
    std::int64_t entries = 0;
    for (const auto& [scope, count] : saved) {
        scopes.push_back(scope);
        entries += count;
    }
    const LogText counts{", ", entries, " entries, ", logSeconds(seconds)};
    if (saved.empty())
        return {"nothing: complete sets there already", counts};
    return {platform::Private{platform::join(scopes, ", ")}, counts};
}

} // namespace

ScannerOutcome PairSaving::save(
    const ScanPair& pair, const std::vector<std::string>& scopes, const std::set<std::int64_t>& listed)
{
    if (!areNeighbours(pair, listed)) {
        drop(pair.keys());
        context_.log(PipelineLogLevel::notice,
            {"backfill: ", pair.label(), " are no longer neighbours in Time Machine's list; dropped, planned again"});
        return ScannerOutcome::again();
    }
    context_.state.update([&](ScannerState::Fields& fields) { fields.status.setScanning(pair.newer.key); });
    try {
        // Whatever the inner save throws ends up below as a wait. The deletion comes last there,
        // so an error while saving leaves the scan in the store for another try.
        return save(pair, scopes);
    } catch (const std::exception& error) {
        context_.log(PipelineLogLevel::error, {"backfill: saving ", pair.label(), ": ", errorText(error)});
        context_.recordError(error.what());
        return ScannerOutcome::wait(context_.configuration.retryDelay);
    }
}

ScannerOutcome PairSaving::save(const ScanPair& pair, const std::vector<std::string>& scopes)
{
    BackupScanStore& store = *context_.services.store;
    const std::optional<BackupScanStore::PairScan> scan = store.pair(pair.keys());
    // A pair that has gone or isn't built has nothing to save; the scanner just moves on.
    if (!scan || scan->state != BackupScanStore::State::built)
        return ScannerOutcome::again();

    const platform::Time start = context_.now();
    // No result means that the index is busy, and the scan is kept. An empty result is a success
    // in which no scope needed saving, and then the scan is deleted like any other.
    const auto saved = context_.services.sink->save(sets(pair, scopes, *scan));
    if (!saved) {
        context_.state.setPhase(Phase::waitingToSave);
        context_.log(PipelineLogLevel::info,
            {"backfill: ", pair.label(), " diffed; the index is busy, its sets are saved later"});
        return ScannerOutcome::wait(context_.configuration.saveRetry);
    }
    store.deletePair(pair.keys());
    store.vacuum();
    context_.state.update([&](ScannerState::Fields& fields) {
        fields.status.lastSavedAt = start;
        fields.status.clearCurrent();
    });
    // `scan` was read before the deletion, so its seconds are still at hand. The time logged next
    // runs from `start` and so covers the save, the deletion and the vacuum.
    userScans_.notePairSaved({pair.older.key, pair.newer.key}, scan->activeSeconds);
    context_.log(PipelineLogLevel::notice,
        {"backfill: ", pair.label(), " saved into the index (", summary(*saved, context_.now() - start), ")"});
    return ScannerOutcome::again();
}

std::vector<ScanSetSave> PairSaving::sets(
    const ScanPair& pair, const std::vector<std::string>& scopes, const BackupScanStore::PairScan& scan) const
{
    const std::string text = note(scan);
    const platform::Time now = context_.now();
    std::vector<ScanSetSave> sets;
    for (const std::string& scope : scopes) {
        ChangeSetRecord record = scannedSet(pair, scope, now);
        record.status = ChangeSetRecord::Status::complete;
        // Unreadable folders don't make the set a failed one. It counts as complete, but is marked
        // as truncated.
        record.rescan = scan.errors > 0 ? ChangeSetRecord::Rescan::truncated : ChangeSetRecord::Rescan::none;
        record.note = text;
        sets.push_back({std::move(record),
            [store = context_.services.store, keys = pair.keys(), scope](const ScanSetSave::Consumer& consumer) {
                ScanSetBuilder::loadEntries(*store, keys, scope, pageSize, consumer);
            }});
    }
    return sets;
}

std::string PairSaving::note(const BackupScanStore::PairScan& scan) const
{
    std::string text = concat("backup scan: ", scan.visited, " items compared, ", scan.skipped, " folders skipped");
    if (scan.errors == 0)
        return text;
    std::vector<std::string> folders;
    for (const BackupTreeError& error : context_.services.store->scanErrors(scan.keys(), namedFolders))
        folders.push_back(error.path());
    // With 7 errors, 5 folders are fetched and the note ends in an ellipsis; with 3, all are named
    // and it doesn't.
    const bool isAll = static_cast<std::int64_t>(folders.size()) >= scan.errors;
    return concat(text, "; ", scan.errors, " unreadable folders: ", platform::join(folders, ", "), isAll ? "" : ", …");
}

void PairSaving::drop(BackupScanStore::PairKeys keys) const
{
    BackupScanStore& store = *context_.services.store;
    try {
        store.deletePair(keys);
    } catch (const BackupScanStore::StoreError&) {
        // It isn't planned, and so dropped by a later step.
    }
    store.vacuum();
}

} // namespace corvane
