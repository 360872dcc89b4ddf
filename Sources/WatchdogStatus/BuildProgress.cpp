#include "Sources/WatchdogStatus/BuildProgress.h"

#include "Platform/Language/Numbers.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Pipeline/PipelineStatus.h"

#include <algorithm>

namespace corvane {

using platform::counted;
using platform::Time;
using BuildPhase = BuildProgress::Phase;

namespace {

BuildProgress indexing(const IndexRunProgress& run)
{
    const std::int64_t total = run.total.value_or(0);
    if (total <= 0)
        // tr: Window and popover: an index run is in progress, its size not known yet.
        return {BuildPhase::indexing, engineString("Indexing backups…"), {}, BuildProgress::Bar{}};
    const std::int64_t done = std::min(run.done, total);
    // tr: Window and popover: an index run's progress. The first number is the pairs of backups done, the second all of
    // them.
    return {BuildPhase::indexing, engineString({"Indexing backups… %lld of %lld", done, total}), {},
        BuildProgress::Bar{static_cast<double>(done) / static_cast<double>(total)}};
}

/// The range of events that is caught up with: what was missed at launch counts as one, however it is filled.
struct CatchUp {
    EventRange range;
    bool isLaunchGap = false;

    explicit CatchUp(const RecorderState& recorder) : range(recorder.fill->gap)
    {
        const auto& launch = recorder.launchGap;
        if (!launch || range.lowerExclusive < launch->lowerExclusive || range.lowerExclusive >= launch->upperInclusive)
            return;
        range = {launch->lowerExclusive, std::max(launch->upperInclusive, range.upperInclusive)};
        isLaunchGap = true;
    }

    std::optional<double> fraction(const FillProgress& fill) const
    {
        if (range.isEmpty())
            return std::nullopt;
        std::uint64_t position = fill.gap.lowerExclusive;
        if (fill.highestID)
            position = *fill.highestID;
        else if (!isLaunchGap || position <= range.lowerExclusive)
            return std::nullopt;
        if (position <= range.lowerExclusive)
            return 0;
        const auto done = static_cast<double>(position - range.lowerExclusive);
        return std::min(done / static_cast<double>(range.upperInclusive - range.lowerExclusive), 0.99);
    }
};

std::string catchUpText(
    const std::optional<Time>& since, const FillProgress& fill, const BuildProgress::Phrases& phrases)
{
    const std::int64_t attempts = std::max(fill.attempt, fill.maxAttempts);
    if (!since && fill.attempt < 2)
        // tr: Window and popover: Quillmere fills a gap in its recording from the file system's history.
        return engineString("Catching up on changes Quillmere missed…");
    if (!since)
        // tr: Window and popover: filling a gap, tried again. The numbers are this attempt and the most attempts.
        return engineString(
            {"Catching up on changes Quillmere missed… (attempt %lld of %lld)", fill.attempt, attempts});
    const std::string date = phrases.dayAndTime(*since);
    if (fill.attempt < 2)
        // tr: Window and popover: Quillmere replays the file system's history after launch. %@ is a day and time inside
        // a sentence, such as “today, 07:11” or “Thu 1 Oct, 17:10”.
        return engineString({"Catching up on changes since %@…", date});
    // tr: Window and popover: the catch-up, tried again. %@ is a day and time inside a sentence (“today, 07:11”); the
    // numbers are this attempt and the most attempts.
    return engineString({"Catching up on changes since %@… (attempt %lld of %lld)", date, fill.attempt, attempts});
}

BuildProgress catchingUp(const PipelineStatus& status, const BuildProgress::Phrases& phrases)
{
    const FillProgress& fill = *status.recorder.fill;
    const CatchUp catchUp(status.recorder);
    const auto start = catchUp.isLaunchGap ? std::optional(catchUp.range.lowerExclusive) : std::nullopt;
    const auto since = status.catchUpFrom == start ? status.catchUpFromBackup : std::nullopt;
    return {BuildPhase::catchingUp, catchUpText(since, fill, phrases),
        BuildProgress::eventCountText(fill.events, phrases.locale), BuildProgress::Bar{catchUp.fraction(fill)}};
}

std::string idleText(const PipelineStatus& status, const BuildProgress::Phrases& phrases)
{
    if (status.index.lastRun)
        // tr: When something was last checked: the index (the window, while it builds), the backup disk for stuck
        // leftovers (Backup Health). %@ is a day and time inside a sentence, such as “today, 14:10”.
        return engineString({"Last checked %@.", phrases.dayAndTime(*status.index.lastRun)});
    if (status.recorder.recording)
        // tr: Window, building the index: Quillmere records and waits for the next backup.
        return engineString("Recording changes now; each backup is indexed after it finishes.");
    // tr: Window, building the index: nothing to do until the next backup.
    return engineString("Quillmere indexes each new backup after it finishes.");
}

std::string runningBackupText(const std::string& progress, const std::optional<std::string>& deadline)
{
    if (deadline)
        // tr: Window, building the index: the index waits for a running backup. The first %@ is Time Machine's
        // progress, such as “Copying 42%”; the second a time of day, such as 14:10.
        return engineString({"Waiting for the backup to finish (%@), at most until %@.", progress, *deadline});
    // tr: Window, building the index: the index waits for a running backup. %@ is Time Machine's progress, such as
    // “Copying 42%”.
    return engineString({"Waiting for the backup to finish (%@).", progress});
}

std::string finishedBackupText(bool fillsPending, const std::optional<std::string>& nextCheck)
{
    if (nextCheck && fillsPending)
        // tr: Window, building the index: a backup just finished, the catch-up still runs. %@ is a time of day, such as
        // 14:10.
        return engineString({"The backup finished. Quillmere checks again at %@.", *nextCheck});
    if (nextCheck)
        // tr: Window, building the index: a backup just finished. %@ is a time of day, such as 14:10.
        return engineString({"The backup finished. Indexing starts with the next check at %@.", *nextCheck});
    if (fillsPending)
        // tr: Window, building the index: a backup just finished, the catch-up still runs.
        return engineString("The backup finished. Quillmere checks again.");
    // tr: Window, building the index: a backup just finished.
    return engineString("The backup finished. Indexing starts with the next check.");
}

std::string anyBackupText(const std::optional<std::string>& deadline)
{
    if (deadline)
        // tr: Window, building the index: the index waits for a running backup. %@ is a time of day, such as 14:10.
        return engineString({"Waiting for the backup to finish, at most until %@.", *deadline});
    // tr: Window, building the index: the index waits for a running backup.
    return engineString("Waiting for the backup to finish.");
}

std::string backupText(const PipelineStatus& status, Time now, const std::optional<std::string>& deadline,
    const BuildProgress::Phrases& phrases)
{
    const bool isFresh = status.backupReadAt && now - *status.backupReadAt <= BuildProgress::statusFreshness;
    if (!status.backup || !isFresh)
        return anyBackupText(deadline);
    if (status.backup->running)
        return runningBackupText(phrases.backupProgress(*status.backup), deadline);
    return finishedBackupText(status.recorder.fillsPending,
        status.nextIndexCheck ? std::optional(phrases.time(*status.nextIndexCheck)) : std::nullopt);
}

std::string catchUpWaitText(const std::optional<std::string>& deadline)
{
    if (deadline)
        // tr: Window, building the index: the index waits until the recording has caught up. %@ is a time of day, such
        // as 14:10.
        return engineString({"Waiting for the catch-up to finish, at most until %@.", *deadline});
    // tr: Window, building the index: the index waits until the recording has caught up.
    return engineString("Waiting for the catch-up to finish.");
}

std::string accessText()
{
    // tr: Window, building the index: Quillmere can't read Time Machine's backup list without Full Disk Access (the
    // macOS privacy setting).
    return engineString("Indexing needs Full Disk Access.");
}

std::string lockText()
{
    // tr: Window, building the index: another process (such as Quillmere's command-line tool) holds the index.
    return engineString("Waiting for another process that is updating the index.");
}

BuildProgress deferred(const IndexDeferral& deferral, const BuildProgress::Phrases& phrases)
{
    switch (deferral.kind) {
    case IndexDeferral::Kind::backingOff:
        // tr: Window, building the index: after failed runs, the index waits before it tries again. %@ is a time of
        // day, such as 14:10.
        return {BuildPhase::waiting,
            engineString({"Waiting to index: Quillmere tries again around %@.", phrases.time(deferral.until)}), {}, {}};
    case IndexDeferral::Kind::lockFailed:
    case IndexDeferral::Kind::indexUnreadable:
        // tr: Window, building the index: the index waits because its lock can't be taken. %@ is the system's error
        // text (not translated).
        return {BuildPhase::waiting, engineString({"Waiting to index: %@.", deferral.message}), {}, {}};
    case IndexDeferral::Kind::blocked: return {BuildPhase::waitingForCatchUp, catchUpWaitText({}), {}, {}};
    case IndexDeferral::Kind::noFullDiskAccess: return {BuildPhase::needsAccess, accessText(), {}, {}};
    case IndexDeferral::Kind::backupRunning: return {BuildPhase::waitingForBackup, anyBackupText({}), {}, {}};
    case IndexDeferral::Kind::indexLocked: break;
    }
    return {BuildPhase::waitingForLock, lockText(), {}, {}};
}

BuildProgress waiting(const PipelineStatus& status, Time now, const BuildProgress::Phrases& phrases)
{
    const IndexRunnerState& index = status.index;
    std::optional<std::string> deadline;
    if (index.waitEndsBy && *index.waitEndsBy > now)
        deadline = phrases.time(*index.waitEndsBy);
    if (index.waitingFor == IndexWait::backup)
        return {BuildPhase::waitingForBackup, backupText(status, now, deadline, phrases), {}, {}};
    if (index.waitingFor == IndexWait::blocker)
        return {BuildPhase::waitingForCatchUp, catchUpWaitText(deadline), {}, {}};
    if (index.waitingFor == IndexWait::indexLock)
        return {BuildPhase::waitingForLock, lockText(), {}, {}};
    return deferred(*index.deferred, phrases);
}

} // namespace

BuildProgress BuildProgress::describe(const std::optional<PipelineStatus>& status, Time now, const Phrases& phrases)
{
    if (!status)
        // tr: Window, building the index: what Quillmere does, before its pipeline runs.
        return {BuildPhase::idle, engineString("Quillmere records changes while it runs and indexes each new backup."),
            {}, {}};
    const IndexRunnerState& index = status->index;
    if (index.running)
        return indexing(*index.running);
    if (status->recorder.fill)
        return catchingUp(*status, phrases);
    if (index.lastError)
        // tr: Window, building the index: the last index run failed.
        return {BuildPhase::failed, engineString("The last index run failed."), {}, {}};
    if (!index.fullDiskAccess.value_or(true))
        return {BuildPhase::needsAccess, accessText(), {}, {}};
    if (!index.deferred)
        return {BuildPhase::idle, idleText(*status, phrases), {}, {}};
    return waiting(*status, now, phrases);
}

std::string BuildProgress::eventCountText(std::int64_t events, const platform::Locale& locale)
{
    constexpr std::int64_t million = 1'000'000;
    if (events < million)
        // tr: Window and popover: file system events replayed so far while catching up.
        return UILanguage::engineString({counted("%lld event", "%lld events"), events}, locale);
    const std::int64_t tenths = events / (million / 10);
    const std::string millions = platform::decimalText(static_cast<double>(tenths) / 10, 1, locale);
    // tr: Window and popover: millions of file system events replayed so far while catching up. %@ is a number with one
    // decimal, such as 2.1; M stands for million.
    return UILanguage::engineString({"%@ M events", millions}, locale);
}

} // namespace corvane
