/*
 * Works out how many older backups are scanned, keeps the result as a note in the store, and shows
 * that note while nothing better is known. `plan` only reads; `save` writes to the store, and
 * `showStored` goes the other way, from the note to the status. Both share `saved_`, so that an
 * unchanged progress isn't written again.
 */
#include "Sources/Scanner/ScanProgress.h"

#include "Sources/Base/EpochKey.h"

namespace corvane {
namespace {

constexpr const char* progressKey = "progress";

} // namespace

std::int64_t ScanProgress::horizonStart(platform::Time now) const
{
    return epochKey(now - context_.configuration.horizon);
}

std::optional<BackfillPlan::Progress> ScanProgress::plan(const ScanBackupList& list) const
{
    BackfillPlan::RecordsByScope records;
    try {
        // One unreadable scope voids the whole plan, since its records would be absent from the
        // counts.
        for (const std::string& scope : context_.configuration.scopes)
            records[scope] = context_.services.index->changeSets(scope);
    } catch (const std::exception&) {
        return std::nullopt;
    }
    const std::set<std::int64_t> listed = list.keys();
    const std::vector<std::int64_t> keys(listed.begin(), listed.end());
    const platform::Time now = context_.now();
    return BackfillPlan::progress(BackfillPlan::pairs(keys, records, horizonStart(now), now), keys, records);
}

void ScanProgress::save(const BackfillPlan::Progress& progress)
{
    if (saved_ == progress)
        return;
    try {
        context_.services.store->setMeta(progressKey, progress.text());
        // Set only after the write has succeeded, so a failed write is tried again even if the
        // progress stays the same.
        saved_ = progress;
    } catch (const BackupScanStore::StoreError&) {
        // The next step saves it.
    }
}

void ScanProgress::showStored(Destination destination, Store store)
{
    if (destination == Destination::check) {
        const DestinationCheck::Result checked = destination_.run(store == Store::writable);
        // A missing list doesn't contradict the stored numbers. After any other block they may
        // belong to another destination, so they aren't shown.
        if (!checked.list && checked.blocked != ScannerContext::Phase::noBackupList) {
            context_.state.update([](ScannerState::Fields& fields) { fields.status.progress.reset(); });
            return;
        }
    }
    if (context_.state.status().progress)
        return;
    const std::optional<std::string> text = context_.storedNote(progressKey);
    const std::optional<BackfillPlan::Progress> stored = text ? BackfillPlan::Progress::parse(*text) : std::nullopt;
    if (!stored)
        return;
    context_.state.update([&](ScannerState::Fields& fields) { fields.status.progress = stored; });
    // A read-only caller may lack the file lock, and another process could still change the note,
    // so it isn't counted as saved.
    if (store == Store::writable)
        saved_ = stored;
}

} // namespace corvane
