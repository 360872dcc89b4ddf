/*
 * Keeps the stored results on stuck folders up to date and logs changes in their number. A check
 * takes the results from the journal, renews those of mounted disks that need it, and writes them
 * back if they differ. Scheduled work holds the object weakly and looks at isStopped_ again when
 * it runs. The flags and the counter under lock_ merge requests that arrive while checks wait, and
 * the lock is released before a service is called.
 */
#include "Sources/Pipeline/LeftoverChecks.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Language/Calendar.h"

#include <algorithm>
#include <exception>
#include <utility>

namespace corvane {

using platform::concat;
using platform::Time;
using Result = BackupLeftovers::Result;

namespace {

constexpr double delaysAfterBackup[] = {2, 30}; // the disk may be busy at first, or gone soon
constexpr double statusFreshness = 15;

} // namespace

// MARK: When

void LeftoverChecks::checkWithIndex(Destinations destinations)
{
    {
        const std::lock_guard guard(lock_);
        // A call while a check waits is dropped together with its list. The flag is cleared before
        // the check begins, so a call during the check schedules another.
        if (isStopped_ || std::exchange(isScheduledWithIndex_, true))
            return;
    }
    services_.schedule->schedule(0, [weak = weak_from_this(), destinations = std::move(destinations)] {
        const auto checks = weak.lock();
        if (!checks)
            return;
        {
            const std::lock_guard guard(checks->lock_);
            checks->isScheduledWithIndex_ = false;
        }
        checks->check(destinations, std::nullopt);
    });
}

void LeftoverChecks::backupEnded()
{
    scheduleAfterBackup([](double delay) { return concat(static_cast<int>(delay), " s after the backup ended"); });
}

/// While the checks for an earlier backup wait, this one gets its own after them.
void LeftoverChecks::scheduleAfterBackup(const std::function<std::string(double)>& reason)
{
    {
        const std::lock_guard guard(lock_);
        if (isStopped_)
            return;
        // A backup that ends while checks wait only leaves this mark; runAfterBackup() acts on it
        // after the last of them.
        backupEndedWhileWaiting_ = waitingAfterBackup_ > 0;
        if (backupEndedWhileWaiting_)
            return;
        // Set before anything is scheduled, since the runs count it down.
        waitingAfterBackup_ = std::size(delaysAfterBackup);
    }
    for (const double delay : delaysAfterBackup) {
        services_.schedule->schedule(delay, [weak = weak_from_this(), reason = reason(delay)] {
            if (const auto checks = weak.lock())
                checks->runAfterBackup(reason);
        });
    }
}

void LeftoverChecks::runAfterBackup(const std::string& reason)
{
    std::unique_lock guard(lock_);
    // Counted down before the check, so a backup that ends during the last one finds 0 and
    // schedules its own. Of two waiting runs, the first leaves 1 and owes nothing; the second
    // leaves 0 and, if the mark is set, clears it and schedules two more.
    const bool isLast = --waitingAfterBackup_ == 0;
    guard.unlock();
    check(std::nullopt, reason);
    guard.lock();
    const bool isOwed = isLast && std::exchange(backupEndedWhileWaiting_, false);
    guard.unlock();
    if (isOwed)
        scheduleAfterBackup([](double) { return "at a check after a backup ended, delayed behind earlier checks"; });
}

void LeftoverChecks::stop()
{
    const std::lock_guard guard(lock_);
    // Cancels nothing: checks already scheduled still fire but return at once, and one that is
    // under way runs to its end.
    isStopped_ = true;
}

bool LeftoverChecks::isStopped() const
{
    const std::lock_guard guard(lock_);
    return isStopped_;
}

// MARK: Checking

void LeftoverChecks::check(std::optional<Destinations> destinations, const AfterBackup& afterBackup)
{
    if (isStopped())
        return;
    std::vector<Result> stored;
    try {
        if (!destinations)
            destinations = services_.destinations();
        stored = BackupLeftovers::decodeResults(
            JournalStore::metaValue(services_.journal->lock(), BackupLeftovers::metaKey));
    } catch (const std::exception&) {
        return; // a later check has better luck
    }
    Results results;
    // Starts from what is stored, so a disk that isn't checked this time keeps its result.
    for (Result& result : BackupLeftovers::keepCurrentDestinations(stored, *destinations))
        results.emplace(result.destinationID, std::move(result));
    // With a fixed order, the same failing disks give the same last failure, which the comparison
    // with listingError_ relies on.
    std::ranges::sort(*destinations, {}, &TMDestination::id);

    const std::optional<std::string> listingError = checkDestinations(results, *destinations, afterBackup);
    const std::optional<std::string> storeError = save(stored, results);
    std::unique_lock guard(lock_);
    // A lasting failure is logged once while its text stays the same. A check without a failure
    // resets the field, so the same text is logged again if it comes back.
    const bool isNewListingError = listingError && listingError != listingError_;
    const bool isNewStoreError = storeError && storeError != storeError_;
    listingError_ = listingError;
    storeError_ = storeError;
    guard.unlock();
    if (isNewListingError)
        services_.log(PipelineLogLevel::notice,
            {"backup leftovers: ", platform::Private{*listingError}, "; the last result stays"});
    if (isNewStoreError)
        services_.log(PipelineLogLevel::error, {"backup leftovers: storing the result failed: ", *storeError});
}

/// The last failure to list a disk.
std::optional<std::string> LeftoverChecks::checkDestinations(
    Results& results, const Destinations& destinations, const AfterBackup& afterBackup) const
{
    std::optional<std::string> failure;
    std::optional<bool> backupRuns;
    for (const TMDestination& destination : destinations) {
        const auto last = results.find(destination.id);
        if (!BackupLeftovers::needsCheck(
                destination, last == results.end() ? std::nullopt : std::optional(last->second)))
            continue;
        try {
            const std::optional<MountTable::Volume> volume = services_.sources.mounted(destination.volumeUUIDs);
            if (!volume) {
                if (afterBackup)
                    services_.log(PipelineLogLevel::notice,
                        {"backup leftovers: ", destination.id, ": the backup volume isn't mounted ", *afterBackup,
                            "; not checked now (tried again at the index checks while it is mounted)"});
                continue;
            }
            // Asked only once a mounted disk needs a check, and then reused for the rest of the
            // pass.
            if (!backupRuns)
                backupRuns = isBackupRunning();
            // A running backup ends the pass for the remaining disks too; their earlier results
            // stay.
            if (*backupRuns)
                break;
            checkVolume(results, destination, *volume);
        } catch (const std::exception& error) {
            // The loop goes on to the other disks, and a later failure replaces this one.
            failure = concat(destination.id, ": listing the backup volume: ", error.what());
        }
    }
    return failure;
}

void LeftoverChecks::checkVolume(
    Results& results, const TMDestination& destination, const MountTable::Volume& volume) const
{
    std::vector<std::string> folders;
    for (const BackupLeftovers::Folder& folder : BackupLeftovers::check(
             services_.sources.list(volume.path), destination.backupDates, platform::Calendar::current()))
        folders.push_back(folder.name);
    const Result result(destination.id, volume.uuid, services_.now(), destination.latestBackupDate(), folders);
    const auto last = results.find(destination.id);
    // Has to be worked out before the old result is replaced. Only the number of folders counts: 3
    // folders followed by 3 others are stored but not logged, while a first result is logged even
    // with none.
    const bool isNews = last == results.end() || last->second.folders.size() != folders.size();
    results.insert_or_assign(destination.id, result);
    if (!isNews)
        return;
    const std::string names = folders.empty() ? "" : concat(" (", folders.front(), " to ", folders.back(), ")");
    services_.log(
        PipelineLogLevel::notice, {"backup leftovers: ", destination.id, ": ", folders.size(), " stuck", names});
}

bool LeftoverChecks::isBackupRunning() const
{
    const std::optional<BackupActivity::Reading> last = services_.activity->last();
    // A reading aged 10 is still used; at 15 the activity is asked anew.
    return last && services_.now() - last->at < statusFreshness ? last->status.running
                                                                : services_.activity->isBackupRunning();
}

/// The error, if there was one.
std::optional<std::string> LeftoverChecks::save(const std::vector<Result>& stored, const Results& results) const
{
    std::vector<Result> current;
    for (const auto& [destination, result] : results)
        current.push_back(result);
    std::vector<Result> before = stored;
    // The map yields its results by destination ID, so the stored ones are sorted alike; a
    // different order alone then causes no write.
    std::ranges::stable_sort(before, {}, &Result::destinationID);
    if (current == before)
        return std::nullopt;
    try {
        services_.journal->setMetaValue(BackupLeftovers::metaKey, BackupLeftovers::encodeResults(current));
        return std::nullopt;
    } catch (const std::exception& error) {
        return error.what();
    }
}

} // namespace corvane
