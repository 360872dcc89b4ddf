/*
 * Counts the failures of a backup pair in the scan store and turns the count into a wait or an
 * end. A new failure enters through record(): count() writes it down, and the number it returns
 * leads either to giveUp(), which saves failed sets into the change index, or to another try
 * later. remainingWait() works that delay out from the stored row alone. What has been logged
 * already is kept in the object's memory, apart from the counts.
 */
#include "Sources/Scanner/Pairs/PairFailures.h"

#include "Sources/Base/LogDate.h"

#include <algorithm>
#include <cmath>

namespace corvane {

using PairScan = BackupScanStore::PairScan;

std::optional<double> PairFailures::remainingWait(const PairScan& pair, platform::Time now) const
{
    // Passing and permanent failures add up to one count here, though record() holds them to
    // different limits.
    const std::int64_t failures = pair.openFailures + pair.permanentFailures;
    if (failures <= 0 || !pair.failedAt)
        return std::nullopt;
    const BackupScannerConfiguration& configuration = context_.configuration;
    // The wait doubles with each failure after the first: with a retry delay of 60 seconds, four
    // failures give 3 doublings and so 480 seconds, unless the cap is lower. The exponent stops at
    // 30, so that a huge count still fits an int.
    const int doublings = static_cast<int>(std::min<std::int64_t>(failures - 1, 30));
    const double wait = std::min(std::ldexp(configuration.retryDelay, doublings), configuration.passingBackoffCap);
    const double remaining = *pair.failedAt + wait - now;
    return remaining > 0 ? std::optional(remaining) : std::nullopt;
}

void PairFailures::noteStuck(const PairScan& pair)
{
    if (!pair.failingSince || context_.now() - *pair.failingSince < context_.configuration.stuckAfter)
        return;
    const auto since = static_cast<std::int64_t>(pair.failingSince->seconds);
    // The start of the failing is part of the key, in whole seconds. The same spell is reported
    // once, but a pair that recovers and starts to fail again is reported anew.
    if (!reported_.emplace(pair.olderKey, pair.newerKey, since).second)
        return;
    const std::string label = pair.olderName + " → " + pair.newerName;
    context_.log(PipelineLogLevel::error,
        {"backfill: stuck since ", logDate(*pair.failingSince), " on ", label, ", whose backups keep failing to open (",
            pair.openFailures, " passing failures; last: ", platform::Private{pair.lastError.value_or("?")}, ")"});
    context_.recordError("the backfill is stuck on " + label + ", which keeps failing to open");
}

ScannerOutcome PairFailures::record(
    const ScanPair& pair, const std::vector<std::string>& scopes, const LogText& message, bool isPermanent)
{
    const BackupScannerConfiguration& configuration = context_.configuration;
    const std::optional<std::int64_t> failures = count(pair, message, isPermanent);
    if (!failures)
        return ScannerOutcome::wait(configuration.retryDelay);
    // Without the test for more than 0, a limit set to 0 would give up a pair with no counted
    // failure.
    if (*failures > 0 && *failures >= (isPermanent ? configuration.maxAttempts : configuration.maxPassingFailures))
        return giveUp(pair, scopes, message, *failures);

    std::optional<PairScan> stored;
    try {
        stored = context_.services.store->pair(pair.keys());
    } catch (const BackupScanStore::StoreError&) {
        // Other pairs may do better.
    }
    if (stored) {
        noteStuck(*stored);
        const double wait = remainingWait(*stored, context_.now()).value_or(configuration.retryDelay);
        // The minutes are cut off, not rounded: 119 seconds are logged as 1 minute.
        context_.log(PipelineLogLevel::notice,
            {"backfill: can't ", isPermanent ? "use" : "open", " ", pair.label(), " (", message, "); tried again in ",
                static_cast<std::int64_t>(std::lround(wait) / 60), " minutes"});
    }
    return ScannerOutcome::again();
}

std::optional<std::int64_t> PairFailures::count(const ScanPair& pair, const LogText& message, bool isPermanent)
{
    const platform::Time now = context_.now();
    BackupScanStore& store = *context_.services.store;
    try {
        // `held` lives until the function returns, so that inserting the pair and counting its
        // failure fall under one hold.
        const auto held = store.hold();
        store.insertPending(pair.keys(), pair.older.name, pair.newer.name, now);
        const std::int64_t failures = store.recordFailure(pair.keys(), message.text(), isPermanent, now);
        loggedStoreError_.reset();
        return failures;
    } catch (const BackupScanStore::StoreError& error) {
        // The same error text is logged once in a row. A success resets it, and then the same
        // error would be logged again.
        if (loggedStoreError_ != error.what())
            context_.log(PipelineLogLevel::error,
                {"backfill: the failure of ", pair.label(), " couldn't be recorded in the scan file (",
                    errorText(error), "); tried again in ",
                    static_cast<std::int64_t>(context_.configuration.retryDelay / 60), " minutes"});
        loggedStoreError_ = error.what();
        return std::nullopt;
    }
}

ScannerOutcome PairFailures::giveUp(
    const ScanPair& pair, const std::vector<std::string>& scopes, const LogText& message, std::int64_t failures)
{
    context_.log(PipelineLogLevel::error, {"backfill: giving up on ", pair.label(), " after ", failures,
                                              " attempts: ", message, "; tried again in a day"});
    const platform::Time now = context_.now();
    std::vector<ScanSetSave> sets;
    for (const std::string& scope : scopes) {
        ChangeSetRecord record = scannedSet(pair, scope, now);
        record.status = ChangeSetRecord::Status::failed;
        record.note = "backup scan failed: " + message.text();
        // A failed set carries its reason in the note and hands over no entries.
        sets.push_back({std::move(record), [](const ScanSetSave::Consumer&) {}});
    }
    try {
        // The pair is deleted only once the index has taken the sets. If the index is busy or
        // throws, the stored row stays, and with it the count that led here.
        if (!context_.services.sink->save(sets))
            return ScannerOutcome::wait(context_.configuration.saveRetry);
    } catch (const std::exception& error) {
        context_.log(
            PipelineLogLevel::error, {"backfill: saving the failed scan of ", pair.label(), ": ", errorText(error)});
        return ScannerOutcome::wait(context_.configuration.retryDelay);
    }
    try {
        context_.services.store->deletePair(pair.keys());
    } catch (const BackupScanStore::StoreError&) {
        // It isn't planned any more, and so dropped later.
    }
    context_.state.update([&](ScannerState::Fields& fields) { fields.status.lastSavedAt = now; });
    return ScannerOutcome::again();
}

} // namespace corvane
