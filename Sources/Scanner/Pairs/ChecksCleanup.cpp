/*
 * Deletes old checks from the scan store and publishes when that was done and which backups were
 * listed. The time of the last success is a note in the store and so outlasts a restart, while the
 * time of a failure is kept in memory only. Both delay the next run.
 */
#include "Sources/Scanner/Pairs/ChecksCleanup.h"

#include "Platform/Foundation/Text.h"

namespace corvane {
namespace {

constexpr const char* cleanedAtKey = "checksCleanedAt";
constexpr double interval = 86'400; // seconds
constexpr double intervalAfterFailure = 3600;

} // namespace

bool ChecksCleanup::isDue(platform::Time now) const
{
    double cleanedAt = 0;
    const std::optional<std::string> text = context_.storedNote(cleanedAtKey);
    if (text && platform::parseNumber(*text, cleanedAt)) {
        // A note dated in the future gives a negative age and is ignored, so it can't put off the
        // cleanup indefinitely.
        const double age = now.seconds - cleanedAt;
        if (age >= 0 && age < interval)
            return false;
    }
    return !failedAt_ || *failedAt_ > now || now - *failedAt_ >= intervalAfterFailure;
}

void ChecksCleanup::run()
{
    const platform::Time now = context_.now();
    if (!isDue(now))
        return;
    // Set in advance so that each early return below leaves it in place and the next try waits an
    // hour.
    failedAt_ = now; // until it is done
    std::set<std::int64_t> listed;
    try {
        const ScanBackupList list = context_.services.backupList();
        listed = list.keys();
        // Merged keys count as listed too when the store decides which checks to delete.
        listed.insert(list.mergedKeys.begin(), list.mergedKeys.end());
    } catch (const std::exception&) {
        return;
    }
    BackupScanStore& store = *context_.services.store;
    try {
        const std::int64_t deleted = store.deleteOldChecks(
            now - BackupScanStore::checkRetention, listed, context_.configuration.pairCheckRelaxAfter);
        // Written only after the deletion has succeeded. If this write throws, the run counts as
        // failed and is repeated.
        store.setMeta(cleanedAtKey, platform::shortestDecimal(now.seconds));
        if (deleted > 0)
            context_.log(PipelineLogLevel::info, {"backfill: ", deleted, " check(s) older than 90 days deleted"});
    } catch (const BackupScanStore::StoreError& error) {
        context_.log(PipelineLogLevel::error,
            {"backfill: deleting old checks failed, tried again in an hour: ", errorText(error)});
        return;
    }
    failedAt_.reset();
    last_.setValue(BackupScanner::ChecksCleanup{now, std::move(listed)});
}

} // namespace corvane
