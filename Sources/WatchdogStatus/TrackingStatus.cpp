#include "Sources/WatchdogStatus/TrackingStatus.h"

#include "Platform/Language/Wording.h"
#include "Sources/WatchdogStatus/StatusTexts.h"
#include "Sources/WatchdogStatus/TrackingBuilder.h"

#include <algorithm>

namespace corvane {

using platform::Time;

TrackingStatus::Phrases TrackingStatus::Phrases::standard(
    Time now, const platform::Calendar& calendar, const platform::Locale& locale)
{
    return {now, calendar,
        {[=](Time date) { return WatchdogStatus::dayAndTimePhrase(date, now, calendar, locale); },
            [=](Time date) { return WatchdogStatus::dayAndTimePhraseAtDate(date, calendar, locale); },
            WatchdogStatus::progressText, locale}};
}

TrackingStatus TrackingStatus::make(const Facts& facts, const Phrases& phrases, const Thresholds& thresholds)
{
    return TrackingBuilder(facts, phrases, thresholds).build();
}

std::optional<TrackingStatus::PopoverLine> TrackingStatus::popoverLine(const std::optional<PipelineStatus>& status,
    const std::optional<StoreProblem>& problem, const Phrases& phrases, const Thresholds& thresholds)
{
    const std::optional<SidebarLine> sidebar = make({status, problem}, phrases, thresholds).sidebar;
    if (sidebar && sidebar->tone != Tone::normal)
        return PopoverLine{sidebar->headline, sidebar->subtitle, sidebar->tone};
    if (!status)
        return std::nullopt;
    const BuildProgress progress = BuildProgress::describe(status, phrases.now, phrases.texts);
    const bool isFirstRun = progress.phase == BuildProgress::Phase::indexing && !status->index.lastRun;
    const bool isLaunchCatchUp = progress.phase == BuildProgress::Phase::catchingUp && status->recorder.launchGap;
    if (!isFirstRun && !isLaunchCatchUp)
        return std::nullopt;
    return PopoverLine{progress.text, std::nullopt, Tone::note};
}

// MARK: The section as a whole

TrackingStatus TrackingBuilder::build()
{
    const std::optional<PipelineStatus>& status = facts_.status;
    addRecording();
    if (status) {
        addIndexing(status->index);
        addWaiting(*status);
        addCatchingUp(status->recorder);
    }
    if (facts_.store)
        addCoverage(*facts_.store);
    if (status && status->backupScan) {
        if (std::optional<Row> row = TrackingStatus::olderBackupsRow(
                *status->backupScan, facts_.olderScanStarted, phrases_.texts.dayAndTime, phrases_.texts.locale))
            rows_.push_back(*std::move(row));
    }
    if (status && status->backupScanProblem)
        rows_.push_back(TrackingStatus::olderBackupsProblem(*status->backupScanProblem));
    if (status)
        addHeldDisks(status->index);

    const Tone tone = worstTone();
    addLastError(tone);
    for (std::size_t i = 0; i < rows_.size(); ++i)
        rows_[i].id = static_cast<std::int64_t>(i);
    return {headline(tone), tone, std::move(rows_), sidebar()};
}

TrackingStatus::Tone TrackingBuilder::worstTone() const
{
    Tone worst = Tone::normal;
    for (const Problem& problem : problems_)
        worst = std::max(worst, problem.tone);
    return worst;
}

std::string TrackingBuilder::headline(Tone tone) const
{
    if (tone != Tone::normal)
        return std::ranges::find(problems_, tone, &Problem::tone)->headline;
    if (facts_.status)
        // tr: Backup Health: Change Tracking headline when all is well.
        return engineString("Change tracking is on");
    // tr: Backup Health: Change Tracking headline before the pipeline runs.
    return engineString("Change tracking is starting");
}

std::optional<TrackingStatus::SidebarLine> TrackingBuilder::sidebar() const
{
    const auto hasTone = [](Tone least) {
        return [least](const Problem& problem) { return problem.sidebar && problem.sidebar->tone >= least; };
    };
    auto found = std::ranges::find_if(problems_, hasTone(Tone::attention));
    if (found == problems_.end())
        found = std::ranges::find_if(problems_, hasTone(Tone::normal));
    return found == problems_.end() ? std::nullopt : found->sidebar;
}

void TrackingBuilder::addLastError(Tone tone)
{
    if (tone == Tone::normal || !facts_.status || !facts_.status->lastError || !facts_.status->lastErrorAt)
        return;
    const std::string& error = *facts_.status->lastError;
    const Time at = *facts_.status->lastErrorAt;
    const bool isShown =
        std::ranges::any_of(shownErrors_, [&](const std::string& shown) { return error.find(shown) != error.npos; });
    if (isShown || now_ - at > thresholds_.errorAge)
        return;
    // tr: Row label in Backup Health's Change Tracking section: the pipeline's last error (the text is the day and
    // time, then a technical error message in English).
    rows_.push_back({engineString("Last error"),
        platform::concat(platform::capitalized(dayAndTime(at), phrases_.texts.locale), ": ", error), Tone::note});
}

// MARK: Recording

namespace {

std::string recordingLabel()
{
    // tr: Row label in Backup Health's Change Tracking section: whether Quillmere records file changes.
    return engineString("Recording");
}

std::string stoppedHeadline()
{
    // tr: Backup Health: Change Tracking headline (and the sidebar's orange line) when Quillmere stopped recording file
    // changes.
    return engineString("Change tracking stopped");
}

} // namespace

void TrackingBuilder::addRecording()
{
    const std::optional<PipelineStatus>& status = facts_.status;
    if (facts_.problem)
        return addStoreProblem(*facts_.problem);
    if (status && !status->recorderLockHeld && status->recorderLockTried) {
        // tr: Backup Health, Recording row. “corvane-spike record” is a command name: keep it.
        rows_.push_back({recordingLabel(),
            engineString("Another process records into Quillmere’s file (such as "
                         "corvane-spike record). Quillmere tries again every 5 minutes."),
            Tone::note});
        // tr: Backup Health: Change Tracking headline when another process holds Quillmere's recording.
        problems_.push_back({engineString("Another process is recording"), Tone::note, std::nullopt});
        return;
    }
    if (status && status->recorderLockHeld && !status->recorder.recording && status->recorder.notRecordingSince)
        return addStopped(status->recorder);
    // tr: Backup Health, Recording row while recording starts.
    const std::string starting = engineString("Starting…");
    const bool isRecording = status && status->recorderLockHeld && status->recorder.recording;
    rows_.push_back({recordingLabel(), isRecording ? recordingText(*status) : starting});
}

std::string TrackingBuilder::recordingText(const PipelineStatus& status) const
{
    const std::optional<Time> since = status.startedAt ? status.startedAt : status.recorder.segmentStartedAt;
    if (since)
        // tr: Backup Health, Recording row: recording since then. %@ is a day and time inside a sentence, such as
        // “today, 14:10”.
        return engineString({"Since %@", dayAndTime(*since)});
    // tr: Backup Health, Recording row: recording is on (start time unknown).
    return engineString("On");
}

void TrackingBuilder::addStoreProblem(const TrackingStatus::StoreProblem& problem)
{
    const std::string since = dayAndTime(problem.since);
    const std::string text =
        problem.isFinal
            // tr: Backup Health, Recording row. %1$@ is a day and time inside a sentence, such as “today, 14:10”; %2$@
            // is a technical error message (English).
            ? engineString({"Stopped since %@: Quillmere can’t open its file (%@).", since, problem.message})
            // tr: Backup Health, Recording row. %1$@ is a day and time inside a sentence, such as “today, 14:10”; %2$@
            // is a technical error message (English).
            : engineString({"Stopped since %@: Quillmere can’t open its file (%@). It tries again every 5 minutes.",
                  since, problem.message});
    const bool warns = problem.isFinal || now_ - problem.since >= thresholds_.stoppedGrace;
    const Tone tone = warns ? Tone::attention : Tone::note;
    rows_.push_back({recordingLabel(), text, tone});
    shownErrors_.push_back(problem.message);
    problems_.push_back({stoppedHeadline(), tone, std::nullopt});
    if (warns)
        problems_.back().sidebar = {stoppedHeadline(),
            // tr: Sidebar health line, under “Change tracking stopped”: Quillmere can't open its database file.
            engineString("Quillmere can’t open its file"), Tone::attention};
}

void TrackingBuilder::addStopped(const RecorderState& recorder)
{
    const std::string since = dayAndTime(*recorder.notRecordingSince);
    const std::string text =
        recorder.streamError
            // tr: Backup Health, Recording row. %1$@ is a day and time inside a sentence, such as “today, 14:10”; %2$@
            // is a technical error message (English).
            ? engineString({"Stopped since %@: the file system’s event stream didn’t start (%@). Quillmere tries again "
                            "every 5 minutes; changes made meanwhile are caught up from history.",
                  since, *recorder.streamError})
            // tr: Backup Health, Recording row. %@ is a day and time inside a sentence, such as “today, 14:10”.
            : engineString(
                  {"Stopped since %@: the file system’s event stream didn’t start. Quillmere tries again every 5 "
                   "minutes; changes made meanwhile are caught up from history.",
                      since});
    if (recorder.streamError)
        shownErrors_.push_back(*recorder.streamError);
    const bool warns = now_ - *recorder.notRecordingSince >= thresholds_.stoppedGrace;
    const Tone tone = warns ? Tone::attention : Tone::note;
    rows_.push_back({recordingLabel(), text, tone});
    problems_.push_back({stoppedHeadline(), tone, std::nullopt});
    if (warns)
        problems_.back().sidebar = {stoppedHeadline(),
            // tr: Sidebar health line, under “Change tracking stopped”. %@ is a day and time inside a sentence, such as
            // “today, 14:10”.
            engineString({"Since %@ · not recording", since}), Tone::attention};
}

} // namespace corvane
