#include "Sources/WatchdogStatus/StatusTexts.h"
#include "Sources/WatchdogStatus/TrackingBuilder.h"

#include <algorithm>

namespace corvane {

using platform::counted;
using platform::TextKey;
using platform::Time;
using statusTexts::naming;

namespace {

/// Failed runs in a row. Without access to the backup list no run counts as failed.
std::int64_t failuresOf(const IndexRunnerState& index)
{
    if (!index.lastError || index.fullDiskAccess == false)
        return 0;
    return std::max<std::int64_t>(index.consecutiveFailures, 1);
}

/// Time Machine's list has nothing to do any more with what is indexed.
bool isListReplaced(const IndexRunnerState& index) { return index.listReplaced && failuresOf(index) > 0; }

bool endsListEarly(const IndexRunnerState& index)
{
    return !index.listReplaced && index.listEndsEarly && failuresOf(index) > 0;
}

std::string runningText(const IndexRunnerState& index)
{
    const std::int64_t total = index.running->total.value_or(0);
    const std::string progress =
        total > 0
            // tr: Progress of an index run (Backup Health's Indexing row, the window's progress, the popover line).
            // %1$lld backups done of %2$lld.
            ? engineString({"Indexing backups… %lld of %lld", std::min(index.running->done, total), total})
            // tr: Progress of an index run (Backup Health's Indexing row, the window's progress, the popover line).
            : engineString("Indexing backups…");
    const std::int64_t failures = failuresOf(index);
    if (failures == 0)
        return progress;
    if (failures == 1)
        // tr: Backup Health, Indexing row while a run is in progress after a failed run. %@ is the progress, such as
        // “Indexing backups… 2 of 7”.
        return engineString({"%@ (the last run failed)", progress});
    // tr: Backup Health, Indexing row while a run is in progress after failed runs. %1$@ is the progress, such as
    // “Indexing backups… 2 of 7”; %2$lld how many runs in a row failed (2 or more).
    return engineString({"%@ (the last %lld runs failed)", progress, failures});
}

std::string failedText(std::int64_t failures, const std::optional<std::string>& when, const std::string& error)
{
    if (failures < 2 && when)
        // tr: Backup Health, Indexing row. %1$@ is a day and time inside a sentence, such as “today, 14:10”; %2$@ a
        // technical error message (English).
        return engineString({"Failed %@: %@", *when, error});
    if (failures < 2)
        // tr: Backup Health, Indexing row. %@ is a technical error message (English).
        return engineString({"Failed: %@", error});
    if (when)
        // tr: Backup Health, Indexing row. %1$@ is a day and time inside a sentence, such as “today, 14:10”; %2$lld how
        // many runs in a row failed (2 or more); %3$@ a technical error message (English).
        return engineString({"Failed %@ (%lld times in a row): %@", *when, failures, error});
    // tr: Backup Health, Indexing row. %1$lld is how many runs in a row failed (2 or more); %2$@ a technical error
    // message (English).
    return engineString({"Failed (%lld times in a row): %@", failures, error});
}

std::string lastRunText(const std::string& when, std::int64_t backups)
{
    if (backups == 0)
        // tr: Backup Health, Indexing row. %@ is a day and time inside a sentence, such as “today, 14:10”.
        return engineString({"Last run %@ · no new backup indexed", when});
    // tr: Backup Health, Indexing row. %1$@ is a day and time inside a sentence, such as “today, 14:10”; %2$lld how
    // many backups the run indexed.
    return engineString(
        {counted("Last run %@ · %lld backup indexed", "Last run %@ · %lld backups indexed"), when, backups});
}

std::string behindLabel()
{
    // tr: Row label in Backup Health's Change Tracking section: backups wait too long to be indexed.
    return engineString("Behind");
}

std::string catchUpWait(const std::string& backup)
{
    // tr: Backup Health, Waiting row. %@ is a day and time inside a sentence, such as “today, 14:10”.
    return engineString({"The backup from %@ waits for the recording to catch up.", backup});
}

std::string backupWait(const std::string& backup)
{
    // tr: Backup Health, Waiting row. %@ is a day and time inside a sentence, such as “today, 14:10”.
    return engineString({"The backup from %@ waits while a backup runs.", backup});
}

std::string lockWait(const std::string& backup)
{
    // tr: Backup Health, Waiting row. %@ is a day and time inside a sentence, such as “today, 14:10”.
    return engineString({"The backup from %@ waits for another process that is updating the index.", backup});
}

std::string retryWait(const std::string& backup, const std::string& time)
{
    // tr: Backup Health, Waiting row after failed runs. %1$@ is a day and time inside a sentence, such as “today,
    // 14:10”; %2$@ a time, such as “14:40”.
    return engineString({"The backup from %@ is tried again around %@.", backup, time});
}

} // namespace

TrackingStatus::Tone TrackingBuilder::indexTone(const IndexRunnerState& index) const
{
    const bool warns = !isListReplaced(index) && failuresOf(index) >= thresholds_.indexFailures;
    return warns ? Tone::attention : Tone::note;
}

void TrackingBuilder::addIndexing(const IndexRunnerState& index)
{
    const std::int64_t failures = failuresOf(index);
    if (isListReplaced(index)) {
        // tr: Backup Health: Change Tracking headline, and a quiet sidebar line, when the backup list has none of the
        // indexed backups (a new backup disk?).
        const std::string changed = engineString("Time Machine’s backup list changed");
        problems_.push_back({changed, Tone::note, SidebarLine{changed, std::nullopt, Tone::note}});
    } else if (failures >= thresholds_.indexFailures) {
        // tr: Backup Health: Change Tracking headline (and the sidebar's orange line) when index runs keep failing.
        const std::string failing = engineString("Indexing is failing");
        // tr: Sidebar health line, under “Indexing is failing”.
        const std::string effect = engineString("New backups’ changes don’t appear");
        problems_.push_back({failing, Tone::attention, SidebarLine{failing, effect, Tone::attention}});
    } else if (failures > 0) {
        // tr: Backup Health: Change Tracking headline after one or two failed index runs.
        problems_.push_back({engineString("The last index run failed"), Tone::note, std::nullopt});
    }
    addIndexingRow(index);
}

void TrackingBuilder::addIndexingRow(const IndexRunnerState& index)
{
    // tr: Row label in Backup Health's Change Tracking section: the index runs after each backup.
    const std::string label = engineString("Indexing");
    const std::int64_t failures = failuresOf(index);
    if (index.lastError && (index.running || failures > 0))
        shownErrors_.push_back(*index.lastError);
    if (index.running) {
        rows_.push_back({label, runningText(index), failures > 0 ? indexTone(index) : Tone::normal});
    } else if (index.fullDiskAccess == false) {
        rows_.push_back({label,
            // tr: Backup Health, Indexing row without Full Disk Access.
            engineString("Needs Full Disk Access to read Time Machine’s backup list. Changes are still recorded."),
            Tone::note});
        // tr: Backup Health: Change Tracking headline without Full Disk Access.
        problems_.push_back({engineString("Indexing needs Full Disk Access"), Tone::note, std::nullopt});
    } else if (index.lastError) {
        const std::optional<Time> at = index.lastFailure ? index.lastFailure : index.lastRun;
        const std::optional<std::string> when = at ? std::optional(dayAndTime(*at)) : std::nullopt;
        rows_.push_back({label, failedText(failures, when, *index.lastError), indexTone(index)});
    } else if (index.lastRun) {
        rows_.push_back({label, lastRunText(dayAndTime(*index.lastRun), index.lastRunBackups.value_or(0))});
    } else if (!index.deferred) {
        // tr: Backup Health, Indexing row before the first index run.
        rows_.push_back({label, engineString("Each backup is indexed after it finishes.")});
    }
}

void TrackingBuilder::addWaiting(const PipelineStatus& status)
{
    const IndexRunnerState& index = status.index;
    if (index.running)
        return;
    if (endsListEarly(index))
        rows_.push_back({behindLabel(),
            // tr: Backup Health, Behind row, when the backup list ends before the newest backup Quillmere indexed.
            engineString(
                "Time Machine’s backup list ends before the newest backup Quillmere indexed (deleted backups, or "
                "another backup disk?). Quillmere indexes again once Time Machine lists a backup after it."),
            indexTone(index)});
    if (index.fullDiskAccess == false || !index.latestBackup || index.latestBackup <= index.lastIndexedBackup)
        return;
    addBehind(index);
    // tr: Row label in Backup Health's Change Tracking section: a backup waits to be indexed.
    rows_.push_back({engineString("Waiting"), waitingText(status)});
}

void TrackingBuilder::addBehind(const IndexRunnerState& index)
{
    if (isListReplaced(index)) {
        rows_.push_back({behindLabel(),
            // tr: Backup Health, Behind row.
            engineString(
                "Time Machine’s backup list has none of the backups Quillmere indexed (a new backup disk?). To be "
                "safe, Quillmere starts over with the new list once its newest backup is a day newer than the "
                "indexed ones; until then, new backups’ changes don’t appear."),
            Tone::note});
        return;
    }
    const Time since = std::min(*index.latestBackup, index.behindSince.value_or(*index.latestBackup));
    const Time deadline = since + thresholds_.indexBehind;
    const bool isWaitingForOthers = index.waitingFor == IndexWait::backup || index.waitingFor == IndexWait::blocker;
    const bool isOverdue = now_ >= deadline && index.lastCheck && *index.lastCheck >= deadline && !isWaitingForOthers;
    if (!isOverdue || endsListEarly(index))
        return;
    const std::string when = dayAndTime(since);
    const bool areSeveral = since < *index.latestBackup;
    const std::string text =
        areSeveral
            // tr: Backup Health, Behind row. %@ is a day and time inside a sentence, such as “today, 14:10”.
            ? engineString(
                  {"Backups since %@ aren’t indexed: their changes don’t appear in Quillmere until a run succeeds.",
                      when})
            // tr: Backup Health, Behind row. %@ is a day and time inside a sentence, such as “today, 14:10”.
            : engineString(
                  {"The backup from %@ isn’t indexed: its changes don’t appear in Quillmere until a run succeeds.",
                      when});
    const std::string subtitle = areSeveral
                                     // tr: Sidebar health line, under “Indexing is behind”. %@ is a day and time inside
                                     // a sentence, such as “today, 14:10”.
                                     ? engineString({"Backups since %@ aren’t indexed", when})
                                     // tr: Sidebar health line, under “Indexing is behind”. %@ is a day and time inside
                                     // a sentence, such as “today, 14:10”.
                                     : engineString({"The backup from %@ isn’t indexed", when});
    rows_.push_back({behindLabel(), text, Tone::attention});
    // tr: Backup Health: Change Tracking headline (and the sidebar's orange line) when a backup has waited hours to be
    // indexed.
    const std::string behind = engineString("Indexing is behind");
    problems_.push_back({behind, Tone::attention, SidebarLine{behind, subtitle, Tone::attention}});
}

std::string TrackingBuilder::waitingText(const PipelineStatus& status) const
{
    const IndexRunnerState& index = status.index;
    const std::string backup = dayAndTime(*index.latestBackup);
    const bool hasLimit = index.waitEndsBy && *index.waitEndsBy > now_;
    if (index.waitingFor == IndexWait::backup)
        return hasLimit
                   // tr: Backup Health, Waiting row. %1$@ is a day and time inside a sentence, such as “today, 14:10”;
                   // %2$@ a time, such as “14:40”.
                   ? engineString({"The backup from %@ waits while a backup runs (at most until %@).", backup,
                         timeOfDay(*index.waitEndsBy)})
                   : backupWait(backup);
    if (index.waitingFor == IndexWait::blocker)
        return hasLimit
                   // tr: Backup Health, Waiting row. %1$@ is a day and time inside a sentence, such as “today, 14:10”;
                   // %2$@ a time, such as “14:40”.
                   ? engineString({"The backup from %@ waits for the recording to catch up (at most until %@).", backup,
                         timeOfDay(*index.waitEndsBy)})
                   : catchUpWait(backup);
    if (index.waitingFor == IndexWait::indexLock)
        return lockWait(backup);
    if (!index.deferred)
        return nextCheckText(status, backup);
    switch (index.deferred->kind) {
    case IndexDeferral::Kind::backingOff: return retryWait(backup, timeOfDay(index.deferred->until));
    case IndexDeferral::Kind::blocked: return catchUpWait(backup);
    case IndexDeferral::Kind::lockFailed:
    case IndexDeferral::Kind::indexUnreadable:
        // tr: Backup Health, Waiting row when the index lock can't be taken. %1$@ is a day and time inside a sentence,
        // such as “today, 14:10”; %2$@ the system's error text (not translated).
        return engineString({"The backup from %@ waits: %@.", backup, index.deferred->message});
    case IndexDeferral::Kind::noFullDiskAccess:
        // tr: Backup Health, Waiting row. %@ is a day and time inside a sentence, such as “today, 14:10”.
        return engineString({"The backup from %@ waits until Quillmere can read Time Machine’s backup list (Full Disk "
                             "Access may be missing).",
            backup});
    case IndexDeferral::Kind::backupRunning: return backupWait(backup);
    case IndexDeferral::Kind::indexLocked: break;
    }
    return lockWait(backup);
}

std::string TrackingBuilder::nextCheckText(const PipelineStatus& status, const std::string& backup) const
{
    const IndexRunnerState& index = status.index;
    if (index.retryAt && *index.retryAt > now_ && index.retryBackup == index.latestBackup)
        return retryWait(backup, timeOfDay(std::max(*index.retryAt, status.nextIndexCheck.value_or(*index.retryAt))));
    if (status.nextIndexCheck)
        // tr: Backup Health, Waiting row. %1$@ is a day and time inside a sentence, such as “today, 14:10”; %2$@ the
        // time of the next check, such as “14:40”.
        return engineString(
            {"The backup from %@ is indexed at the next check, %@.", backup, timeOfDay(*status.nextIndexCheck)});
    // tr: Backup Health, Waiting row. %@ is a day and time inside a sentence, such as “today, 14:10”.
    return engineString({"The backup from %@ is indexed at the next check.", backup});
}

void TrackingBuilder::addHeldDisks(const IndexRunnerState& index)
{
    for (const HeldDisk& disk : index.heldDisks) {
        if (now_ - disk.since < HeldDisk::longHeld)
            continue;
        const std::string text = naming(disk.name,
            // tr: Backup Health, Backup disk row (quiet), with several backup disks: that disk's list of backups
            // changed in a way the index doesn't accept (for a week now); its backups stay as they were, the others are
            // indexed as usual. %@: the disk's name.
            TextKey("Time Machine’s list for %@ changed in a way Quillmere doesn’t follow yet"),
            // tr: Backup Health, Backup disk row (quiet), with several backup disks, the disk's name not known: its
            // list of backups changed in a way the index doesn't accept (for a week now).
            TextKey("Time Machine’s list for a backup disk changed in a way Quillmere doesn’t follow yet"));
        // tr: Row label in Backup Health's Change Tracking section, with several backup disks: one disk's list.
        const std::string label = engineString("Backup disk");
        const std::string detail =
            // tr: Backup Health, under the Backup disk row (several backup disks): what holding that disk's list means.
            engineString("Its backups stay listed as they were; the other disks’ backups are indexed as usual.");
        rows_.push_back({label, text, Tone::normal, std::nullopt, detail});
    }
}

} // namespace corvane
