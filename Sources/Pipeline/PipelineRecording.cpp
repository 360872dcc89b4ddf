/*
 * Runs the control steps: it takes the recorder lock or keeps trying for it, and once it has the
 * lock, prepares the store and starts the recorder. Preparation writes the index horizon and
 * converts the storage; the recorder then gets a callback that finds the event to catch up from. A
 * stop can come between any two steps, so the flag is read again along the way. The file lock goes
 * only when both the start and the stop have ended.
 */
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Base/LogDate.h"
#include "Sources/Base/LogSeconds.h"
#include "Sources/Base/StoreLocation.h"
#include "Sources/Pipeline/Pipeline.h"

#include <exception>
#include <utility>
#include <variant>

namespace corvane {

using platform::concat;
using Level = PipelineLogLevel;

void Pipeline::controlStep()
{
    // Includes the preparation of the store if the lock is free, so in that case a conversion has
    // ended before the first index step is queued.
    takeRecorderLock();
    // Indexing goes on while another process records.
    schedule(*services_.work, 0, [](Pipeline& pipeline) { pipeline.indexStep(true); });
    schedule(*services_.work, configuration_.retentionFirstCheck, &Pipeline::retentionStep);
}

void Pipeline::takeRecorderLock()
{
    {
        const std::lock_guard guard(lock_);
        if (isStopped_)
            return;
        // Set under the same guard as the test above, so that `stop` either prevents this start or
        // sees it under way and leaves the file lock to it.
        isStartingToRecord_ = true;
    }
    bool isTaken = false;
    bool hasFailed = false;
    try {
        isTaken = recorderLock_->lock();
    } catch (const std::exception& error) {
        hasFailed = true;
        log_(Level::error, {"recorder lock: ", error.what()});
    }
    // What `record` throws is logged and goes no further, so the flag below is reset in any case.
    if (isTaken)
        attempt("recorder", [this] { record(); });
    else
        retryRecorderLock(hasFailed);
    {
        const std::lock_guard guard(lock_);
        isStartingToRecord_ = false;
    }
    // Has an effect only if the recorder was stopped in the meantime.
    releaseRecorderLock();
}

void Pipeline::retryRecorderLock(bool hasFailed)
{
    std::int64_t earlierRetries = 0;
    {
        const std::lock_guard guard(lock_);
        lockTried_ = true;
        // Counts failed attempts as well as busy ones. With the lock busy from the beginning, the
        // first attempt finds 0 and logs an error; the next finds 1 and logs at debug level, so
        // the log is not filled every 300 s.
        earlierRetries = lockRetries_++;
    }
    // It must not take the place of the real reason.
    const Level level = earlierRetries == 0 && !hasFailed ? Level::error : Level::debug;
    log_(level, {"another process records into ", platform::paths::lastComponent(configuration_.storeURL),
                    " (Quillmere, `corvane-spike record`, or `prune --vacuum` for a moment); trying again every ",
                    static_cast<std::int64_t>(configuration_.lockRetryInterval), " s"});
    // After a stop this queues nothing, which ends the retries.
    schedule(*services_.control, configuration_.lockRetryInterval, &Pipeline::takeRecorderLock);
}

void Pipeline::record()
{
    bool wasRetried = false;
    {
        const std::lock_guard guard(lock_);
        lockTried_ = true;
        wasRetried = lockRetries_ > 0;
    }
    if (wasRetried)
        log_(Level::notice, {"recorder lock taken: recording"});
    recordIndexHorizon();
    // A VACUUM rewrites the whole database and can take long, so the stop is checked before it and
    // again after it.
    if (!isStopped())
        convertStorage();
    {
        const std::lock_guard guard(lock_);
        if (isStopped_)
            return;
        // Stays unset while another process holds the lock, so a status without a start time means
        // that recording has not begun here.
        startedAt_ = services_.now();
    }
    // Called without the mutex, because `launchStartPoint` takes it itself.
    recorder_->start([this] { return launchStartPoint(); });
}

/// Once stopped. Whoever ends last, the start or the stop of the recorder, lets the lock go.
void Pipeline::releaseRecorderLock()
{
    {
        // The flags are read under the mutex, but the file is unlocked after it is released.
        // Before a stop the first flag is false, so the lock stays held while recording.
        const std::lock_guard guard(lock_);
        if (!hasRecorderEnded_ || isStartingToRecord_)
            return;
    }
    recorderLock_->unlock();
}

// MARK: Before recording

void Pipeline::recordIndexHorizon()
{
    JournalStore& journal = *services_.journal;
    // Stored as text in whole seconds; the default of three days becomes 259200.
    const std::string horizon = concat(static_cast<std::int64_t>(configuration_.backfillHorizon));
    try {
        // Writes only when the value differs, which spares the store a write at each launch.
        if (journal.metaValue(StoreLocation::horizonMetaKey) != horizon)
            journal.setMetaValue(StoreLocation::horizonMetaKey, horizon);
    } catch (const JournalStore::StoreError& error) {
        // Only logged, since recording can go on without this value.
        log_(Level::error, {"recording the index horizon in the store: ", error.what()});
    }
}

void Pipeline::convertStorage()
{
    IncrementalVacuumMigration outcome;
    try {
        outcome = services_.journal->migrateToIncrementalVacuum(
            platform::paths::parent(configuration_.storeURL), platform::Time::now());
    } catch (const JournalStore::StoreError& error) {
        // A store error takes the same path as a skipped conversion, and does not keep the
        // recorder from starting.
        outcome = vacuum::Skipped{error.what()};
    }
    if (const auto* converted = std::get_if<vacuum::Converted>(&outcome)) {
        // The sizes are in millions of bytes, rounded down: 1,999,999 bytes show as 1 MB.
        log_(Level::notice, {"store converted to incremental vacuum in ", logSeconds(converted->seconds),
                                " (one-time VACUUM: ", converted->bytesBefore / 1'000'000, " MB -> ",
                                converted->bytesAfter / 1'000'000, " MB)"});
    } else if (const auto* skipped = std::get_if<vacuum::Skipped>(&outcome)) {
        log_(Level::notice,
            {"store not converted to incremental vacuum now (", skipped->reason, "); tried again in a day"});
    } else if (const auto* notDue = std::get_if<vacuum::NotDue>(&outcome)) {
        log_(Level::debug,
            {"store not converted to incremental vacuum: the last attempt (", logDate(notDue->lastAttempt),
                ") was skipped (", notDue->reason, "); tried again a day after it"});
    }
}

/// From where on the recorder fetches what happened before the launch.
std::optional<std::uint64_t> Pipeline::launchStartPoint()
{
    // Read once, so that the catalog and the decision below use the same identifier.
    const std::optional<std::string> storeUUID = services_.source->storeUUID();
    std::vector<BackupPoint> listed;
    try {
        listed = services_.timeMachine.makeCatalog(storeUUID, services_.indexStore)->list();
    } catch (const std::exception& error) {
        log_(Level::notice, {"launch: can't read the backup list (", error.what(),
                                "); nothing is replayed now, the index replays what it needs once it can run"});
        return std::nullopt;
    }
    const std::optional<RecordingStart::Point> start = RecordingStart::decide(std::move(listed),
        services_.indexStore->readBackups(), storeUUID, services_.now(), configuration_.backfillHorizon);
    // Taken only for the assignment; the reads of backup list and index above may be slow and
    // would hold up `status` and `stop`.
    const std::lock_guard guard(lock_);
    // Kept for `status`, which shows the event and its backup. Without a start point it is
    // emptied.
    catchUpStart_ = start;
    return start ? std::optional(start->id) : std::nullopt;
}

} // namespace corvane
