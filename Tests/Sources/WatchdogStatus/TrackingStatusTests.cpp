/*
 * Tests the change tracking section: its rows, headline, tone and sidebar warning, and the single
 * line for the popover. Statuses start from a healthy recording, and each test adds the trouble it
 * is about, often on both sides of a time limit. Rows and sidebar are flattened to strings, so one
 * comparison covers label, text and tone. A tracking store is passed in only where gaps, coverage
 * or lost times matter.
 */
#include "Sources/Pipeline/PipelineStatus.h"
#include "Sources/WatchdogStatus/TrackingStatus.h"
#include "Sources/WatchdogStatus/TrackingStore.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

using namespace corvane;
using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;
using Tone = TrackingStatus::Tone;
using HoleKind = TrackingStore::HoleKind;

namespace {

constexpr Time now{1'000'000'000};
using platform::durations::day;

/// Writes times as seconds before `now`.
TrackingStatus::Phrases phrases()
{
    // A past time prints its age in seconds, as T-60. Any time ahead prints as T--1, which is how
    // deadlines show up in the expectations below.
    const auto ago = [](Time date) {
        return "T-" + std::to_string((now - date) < 0 ? -1 : Time{now - date}.floorSeconds());
    };
    // The second time phrase adds "time ", so an expectation also shows which of the two was used.
    return {now, platform::Calendar("UTC"),
        {ago, [ago](Time date) { return "time " + ago(date); }, [](const TMStatus&) { return ""; },
            platform::Locale("en_GB")}};
}

// The healthy state: the lock was tried and is held, and the recorder has run for 5000 seconds. On
// its own it gives two rows, Recording and Indexing.
PipelineStatus recording()
{
    PipelineStatus status;
    status.recorderLockHeld = status.recorderLockTried = status.recorder.recording = true;
    status.startedAt = now - 5000;
    return status;
}

TrackingStatus section(const std::optional<PipelineStatus>& status,
    const std::optional<TrackingStatus::StoreProblem>& problem = {}, const TrackingStore* store = nullptr,
    std::vector<std::string> scopes = {})
{
    return TrackingStatus::make({status, problem, store, std::move(scopes)}, phrases());
}

/// "Label: text", with "!" for each step of its tone.
std::vector<std::string> rows(const TrackingStatus& section)
{
    std::vector<std::string> texts;
    for (const TrackingStatus::Row& row : section.rows) {
        // Checks for each section listed that row ids count up from 0 in the order shown.
        EXPECT_EQ(row.id, static_cast<std::int64_t>(texts.size()));
        // The number of marks is the enum's value, so the expectations depend on the order of the
        // tones.
        texts.push_back(std::string(static_cast<std::size_t>(row.tone), '!') + row.label + ": " + row.text);
    }
    return texts;
}

std::string sidebar(const TrackingStatus& section)
{
    if (!section.sidebar)
        return "";
    return section.sidebar->headline + "|" + section.sidebar->subtitle.value_or("");
}

} // namespace

TEST(TrackingStatus, TellsHowTheRecordingStands)
{
    EXPECT_THAT(rows(section({})), ElementsAre("Recording: Starting…"));
    EXPECT_EQ(section({}).headline, "Change tracking is starting");

    PipelineStatus status = recording();
    EXPECT_THAT(rows(section(status)),
        ElementsAre("Recording: Since T-5000", "Indexing: Each backup is indexed after it finishes."));
    EXPECT_EQ(section(status).headline, "Change tracking is on");
    EXPECT_EQ(section(status).tone, Tone::normal);

    status.recorder.recording = false;
    // Ten minutes are the limit. At 599 seconds the stop is only a note without a sidebar warning;
    // at 600 it gets two marks and the sidebar tells of it.
    status.recorder.notRecordingSince = now - 599;
    status.recorder.streamError = "no stream";
    EXPECT_EQ(section(status).tone, Tone::note);
    EXPECT_EQ(section(status).sidebar, std::nullopt);
    status.recorder.notRecordingSince = now - 600;
    EXPECT_THAT(rows(section(status))[0],
        StartsWith("!!Recording: Stopped since T-600: the file system’s event stream didn’t start (no stream)."));
    EXPECT_EQ(sidebar(section(status)), "Change tracking stopped|Since T-600 · not recording");

    // The lock was tried but isn't held, so another process has it. That replaces the warning,
    // although the recorder here has been stopped just as long.
    status.recorderLockHeld = false;
    EXPECT_EQ(section(status).headline, "Another process is recording");
    EXPECT_EQ(section(status).sidebar, std::nullopt);
}

TEST(TrackingStatus, StoreProblemWarnsOnceItLasts)
{
    using Problem = TrackingStatus::StoreProblem;
    EXPECT_EQ(section({}, Problem{"disk I/O error", now - 599, false}).tone, Tone::note);
    // A problem that may pass needs 600 seconds to become a warning, a final one none. Only the
    // first kind promises another try.
    for (const Problem& problem : {Problem{"disk I/O error", now - 600, false}, Problem{"disk I/O error", now, true}}) {
        const TrackingStatus shown = section({}, problem);
        EXPECT_EQ(shown.tone, Tone::attention);
        EXPECT_EQ(sidebar(shown), "Change tracking stopped|Quillmere can’t open its file");
        EXPECT_EQ(shown.rows[0].text.ends_with("It tries again every 5 minutes."), !problem.isFinal);
    }
}

TEST(TrackingStatus, LastErrorIsToldOnceAndOnlyBesideAProblem)
{
    // The error alone adds no row; it takes a current problem beside it. It is told up to exactly
    // a day after it happened. At the end the Indexing row already says "disk full", so "index:
    // disk full" counts as the same error and isn't repeated.
    PipelineStatus status = recording();
    status.lastError = "index: disk full";
    status.lastErrorAt = now - day;
    EXPECT_EQ(section(status).rows.size(), 2u);
    status.index.lastError = "disk is slow";
    EXPECT_EQ(rows(section(status)).back(), "!Last error: T-86400: index: disk full");
    status.lastErrorAt = now - day - 1;
    EXPECT_EQ(section(status).rows.size(), 2u);
    status.lastErrorAt = now;
    status.index.lastError = "disk full";
    EXPECT_EQ(section(status).rows.size(), 2u);
}

TEST(TrackingStatus, IndexingRowTellsTheRunsOutcome)
{
    struct Case {
        std::function<void(IndexRunnerState&)> change;
        std::string row, headline;
    };
    const std::string on = "Change tracking is on";
    // The inner function copies times and at, as it is called after these parameters are gone.
    const auto failed = [](std::int64_t times, std::optional<Time> at = now - 7) {
        return [=](IndexRunnerState& index) {
            index.lastError = "x";
            index.consecutiveFailures = times;
            index.lastFailure = at;
        };
    };
    // Each change is made to a fresh healthy status. 9 done of 7 is held at 7, and a total of 0
    // gives no count. Three failures in a row raise the tone and the headline, but a replaced
    // backup list or missing disk access takes over the headline even after five, with a single
    // mark.
    for (const Case& test : std::vector<Case>{
             {[](auto& index) {
                  index.running = IndexRunProgress{now, 9, 7};
              },
                 "Indexing: Indexing backups… 7 of 7", on},
             {[](auto& index) {
                  index.running = IndexRunProgress{now, 9, 0};
              },
                 "Indexing: Indexing backups…", on},
             {[&](auto& index) {
                  failed(2)(index), index.running = IndexRunProgress{now, 0, {}};
              },
                 "!Indexing: Indexing backups… (the last 2 runs failed)", "The last index run failed"},
             {[](auto& index) { index.lastRun = now - 9; }, "Indexing: Last run T-9 · no new backup indexed", on},
             {[](auto& index) { index.lastRun = now - 9, index.lastRunBackups = 1; },
                 "Indexing: Last run T-9 · 1 backup indexed", on},
             {failed(0), "!Indexing: Failed T-7: x", "The last index run failed"},
             {failed(1, {}), "!Indexing: Failed: x", "The last index run failed"},
             {failed(3), "!!Indexing: Failed T-7 (3 times in a row): x", "Indexing is failing"},
             {[&](auto& index) { failed(5)(index), index.listReplaced = true; },
                 "!Indexing: Failed T-7 (5 times in a row): x", "Time Machine’s backup list changed"},
             {[&](auto& index) { failed(5)(index), index.fullDiskAccess = false; },
                 "!Indexing: Needs Full Disk Access to read Time Machine’s backup list. Changes are still recorded.",
                 "Indexing needs Full Disk Access"},
         }) {
        PipelineStatus status = recording();
        test.change(status.index);
        EXPECT_EQ(rows(section(status))[1], test.row);
        EXPECT_EQ(section(status).headline, test.headline);
    }
    // With a deferral set and nothing indexed or waiting, the Indexing row is left out and only
    // Recording remains.
    PipelineStatus deferred = recording();
    deferred.index.deferred = IndexDeferral{};
    EXPECT_EQ(section(deferred).rows.size(), 1u);
}

TEST(TrackingStatus, WaitingBackupIsBehindOnceACheckFoundItSo)
{
    PipelineStatus status = recording();
    IndexRunnerState& index = status.index;
    index.lastRun = now - 9000;
    index.latestBackup = now - 7200;
    // A backup is behind once a check came two hours or more after it. This check is 7199 seconds
    // after the backup, so it merely waits; the next is 7200 after. The current time is the same
    // both times, so only the check decides.
    index.lastCheck = now - 1;
    EXPECT_THAT(rows(section(status)),
        ElementsAre("Recording: Since T-5000", "Indexing: Last run T-9000 · no new backup indexed",
            "Waiting: The backup from T-7200 is indexed at the next check."));
    index.lastCheck = now;
    EXPECT_EQ(sidebar(section(status)), "Indexing is behind|The backup from T-7200 isn’t indexed");
    EXPECT_EQ(rows(section(status))[2],
        "!!Behind: The backup from T-7200 isn’t indexed: its changes don’t appear in Quillmere until a run succeeds.");
    // Being behind since before the latest backup means more than one is missing, hence the
    // plural.
    index.behindSince = now - 8000;
    EXPECT_EQ(sidebar(section(status)), "Indexing is behind|Backups since T-8000 aren’t indexed");
    // A known wait for a backup explains the delay and silences the sidebar.
    index.waitingFor = IndexWait::backup;
    EXPECT_EQ(section(status).sidebar, std::nullopt);
    index.lastIndexedBackup = index.latestBackup;
    EXPECT_EQ(section(status).rows.size(), 2u);
}

TEST(TrackingStatus, WaitingRowSaysWhatFor)
{
    using Kind = IndexDeferral::Kind;
    struct Case {
        std::optional<IndexWait> wait;
        std::optional<IndexDeferral> deferral;
        std::string end;
    };
    for (const Case& test : std::vector<Case>{
             {IndexWait::backup, {}, " waits while a backup runs (at most until time T--1)."},
             {IndexWait::blocker, {}, " waits for the recording to catch up (at most until time T--1)."},
             {IndexWait::indexLock, {}, " waits for another process that is updating the index."},
             {{}, IndexDeferral{Kind::backingOff, now - 5, ""}, " is tried again around time T-5."},
             {{}, IndexDeferral{Kind::lockFailed, {}, "No locks"}, " waits: No locks."},
             {{}, {}, " is tried again around time T--1."},
         }) {
        // Both deadlines are set in each case, and the wait decides whether one is told: the index
        // lock tells none. A deferral's own time wins over retryAt, as T-5 shows, and retryAt is
        // used only when there is neither a wait nor a deferral.
        PipelineStatus status = recording();
        status.index.latestBackup = status.index.retryBackup = now - 60;
        status.index.retryAt = status.index.waitEndsBy = now + 1;
        status.index.waitingFor = test.wait;
        status.index.deferred = test.deferral;
        EXPECT_EQ(rows(section(status)).back(), "Waiting: The backup from T-60" + test.end);
    }
}

TEST(TrackingStatus, DiskHeldForAWeekIsMentioned)
{
    PipelineStatus status = recording();
    // The limit is a full week, which the first disk misses by one second. A disk without a name
    // is called "a backup disk".
    status.index.heldDisks = {{"NAS", now - 7 * day + 1}, {"Attic", now - 7 * day}, {std::nullopt, now - 8 * day}};
    EXPECT_THAT(rows(section(status)),
        ElementsAre(testing::_, testing::_,
            "Backup disk: Time Machine’s list for Attic changed in a way Quillmere doesn’t follow yet",
            "Backup disk: Time Machine’s list for a backup disk changed in a way Quillmere doesn’t follow yet"));
}

TEST(TrackingStatus, AScanFileThatCannotBeOpenedIsMentioned)
{
    PipelineStatus status = recording();
    status.backupScanProblem = "file is not a database";
    EXPECT_EQ(rows(section(status)).back(),
        "!!Older backups: Not scanned: Quillmere can’t open its file of unfinished scans (file is not a database).");
}

TEST(TrackingStatus, UnfilledGapsLeaveOutThoseGivenUp)
{
    PipelineStatus status = recording();
    // The store lists 5 to 9 as given up, so of two pending gaps only 12 to 20 is told. Fills that
    // are merely pending hide the row, and a running fill brings it back with its count and
    // without a mark.
    status.recorder.pendingGaps = {{5, 9}, {12, 20}};
    EXPECT_THAT(rows(section(status)).back(), StartsWith("!Catching up: 2 gaps in the recording"));
    TrackingStore store;
    store.holes = {{{5, 9}, HoleKind::givenUpGap}};
    EXPECT_THAT(rows(section(status, {}, &store))[2], StartsWith("!Catching up: A gap in the recording"));
    status.recorder.fillsPending = true;
    EXPECT_EQ(section(status).rows.size(), 2u);
    status.recorder.fill = FillProgress{{5, 9}, now, 12400, {}, 1, 3};
    EXPECT_EQ(rows(section(status)).back(),
        "Catching up: Filling a gap in the recording from the file system’s history… 12,400 events so far");
}

TEST(TrackingStatus, CoverageIsAsGoodAsTheWorstScope)
{
    using Status = ChangeSetRecord::Status;
    const auto coverage = [](const TrackingStore& store, std::vector<std::string> scopes = {}) {
        return rows(section({}, {}, &store, std::move(scopes)))[1];
    };
    TrackingStore store;
    EXPECT_EQ(coverage(store), "Coverage: No backup indexed yet");
    // A scope's coverage starts with its oldest set: T-90 for /a, T-50 for /b. The later start
    // counts for both together. Without scopes, those in the store are used; a scope with no sets
    // has no coverage.
    store.sets = {{"/a", now - 20, now - 10, Status::complete}, {"/a", now - 90, now - 80, Status::complete},
        {"/b", now - 50, now - 40, Status::complete}};
    EXPECT_EQ(coverage(store), "Coverage: Complete since T-50");
    EXPECT_EQ(coverage(store, {"/a"}), "Coverage: Complete since T-90");
    EXPECT_EQ(coverage(store, {"/c"}), "Coverage: No backup indexed yet");
    // The newest set of one scope is enough to lose the claim of completeness, though /a is still
    // complete.
    store.sets.push_back({"/b", now - 40, now - 30, Status::needsFallback});
    EXPECT_EQ(coverage(store),
        "!Coverage: Changes aren’t known for the newest backup, from T-30: the recording doesn’t cover it.");
}

TEST(TrackingStatus, LostTimesAreListedNewestFirst)
{
    TrackingStore store;
    store.fileBytes = 1'200'000'000;
    store.sets = {{"/a", now - 20 * day, now - day, ChangeSetRecord::Status::complete}};
    // Each hole has a range, a kind, and the times it began and ended, if known. One that ended
    // over 30 days ago is dropped. Three are listed by time, newest first, and the one without
    // times comes last, so it is only counted as "1 earlier time like this". An unknown start
    // reads as "before", an open end as "since".
    store.holes = {
        {{1, 2}, HoleKind::kernelDrop, {}, now - 30 * day - 1}, // too old
        {{3, 4}, HoleKind::kernelDrop, {}, {}},
        {{5, 6}, HoleKind::kernelDrop, {}, now - 25 * day},
        {{7, 8}, HoleKind::givenUpGap, now - 3 * day - 60, now - 3 * day},
        {{9, EventRange::open}, HoleKind::kernelDrop, now - 60, {}},
    };
    TrackingStatus shown = section({}, {}, &store);
    EXPECT_THAT(rows(shown),
        ElementsAre("Recording: Starting…", "Coverage: Complete since T-1728000, except the times below",
            StartsWith("!May be missing: Changes made since T-60: macOS lost them"),
            StartsWith(
                "!May be missing: Changes made between T-259260 and time T-259200: the file system’s history has"),
            StartsWith("!May be missing: Changes made before T-2160000: "),
            "!May be missing: 1 earlier time like this.", "Storage: 1.2 GB for the recording and the index"));
    EXPECT_EQ(sidebar(shown), "Some changes may be missing|");
    // Without the newest hole, the one still open, the headline stays but the sidebar warning
    // goes.
    store.holes.pop_back();
    shown = section({}, {}, &store);
    EXPECT_EQ(shown.headline, "Some changes may be missing");
    EXPECT_EQ(shown.sidebar, std::nullopt);
}

TEST(TrackingStatus, PopoverHasALineForTroubleAndForFirstSteps)
{
    const auto line = [](const std::optional<PipelineStatus>& status) {
        const auto shown = TrackingStatus::popoverLine(status, {}, phrases());
        return shown ? shown->text + "|" + shown->detail.value_or("") : "";
    };
    EXPECT_EQ(line({}), "");
    PipelineStatus status = recording();
    EXPECT_EQ(line(status), "");
    // Indexing progress is told only until a first run has finished; setting lastRun silences it.
    status.index.running = IndexRunProgress{now, 1, 7};
    EXPECT_EQ(line(status), "Indexing backups… 1 of 7|");
    status.index.lastRun = now - 9;
    EXPECT_EQ(line(status), "");
    status.index.running.reset();
    // Filling an ordinary gap isn't worth a line here; the same fill is told once it belongs to
    // the launch gap.
    status.recorder.fill = FillProgress{{5, 9}, now, 1, {}, 1, 3};
    EXPECT_EQ(line(status), "");
    status.recorder.launchGap = EventRange{5, 9};
    EXPECT_EQ(line(status), "Catching up on changes Quillmere missed…|");
    // The fill is still set, so this also shows that failing wins over catching up.
    status.index.lastError = "x";
    status.index.consecutiveFailures = 3;
    EXPECT_EQ(line(status), "Indexing is failing|New backups’ changes don’t appear");
}
