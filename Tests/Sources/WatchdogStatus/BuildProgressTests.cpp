/*
 * Feeds pipeline statuses to BuildProgress::describe and compares the phase, sentence, detail and
 * bar it returns. Helpers fill in the few fields a case needs and pass a fixed time and
 * predictable phrases, so whole sentences can be compared. Several tests go on changing one
 * status, so their expectations rest on what earlier lines set and the steps can't be reordered
 * freely.
 */
#include "Sources/Pipeline/PipelineStatus.h"
#include "Sources/WatchdogStatus/BuildProgress.h"

#include <gtest/gtest.h>

using namespace corvane;
using platform::Time;
using Phase = BuildProgress::Phase;

namespace {

constexpr Time now{100000};

// Both time phrases print t and whole seconds, and the backup phrase is the same whatever status
// it gets, so no expectation depends on a time zone.
BuildProgress::Phrases phrases()
{
    const auto text = [](Time time) { return "t" + std::to_string(time.floorSeconds()); };
    return {text, text, [](const TMStatus&) { return "Copying 42%"; }, platform::Locale("en_US")};
}

BuildProgress progress(const PipelineStatus& status) { return BuildProgress::describe(status, now, phrases()); }

PipelineStatus waitingFor(std::optional<IndexWait> wait, IndexDeferral deferral = {})
{
    PipelineStatus status;
    status.index.waitingFor = wait;
    status.index.deferred = deferral;
    return status;
}

// The fill has counted 5 events and is on its first attempt; highest is how far it has come, if
// that is known.
PipelineStatus filling(const EventRange& gap, std::optional<std::uint64_t> highest)
{
    PipelineStatus status;
    status.recorder.fill = FillProgress{gap, now, 5, highest, 1, 3};
    return status;
}

} // namespace

// Fields are added and not taken back, so each new one must win over those before it. From weakest
// to strongest: recording, last run, missing access, failed run, fill, running index.
TEST(BuildProgress, WhatRunsComesBeforeWhatFailed)
{
    EXPECT_EQ(BuildProgress::describe(std::nullopt, now, phrases()).phase, Phase::idle);
    PipelineStatus status;
    EXPECT_EQ(progress(status).text, "Quillmere indexes each new backup after it finishes.");
    status.recorder.recording = true;
    EXPECT_EQ(progress(status).text, "Recording changes now; each backup is indexed after it finishes.");
    status.index.lastRun = Time{7};
    EXPECT_EQ(progress(status).text, "Last checked t7.");
    status.index.fullDiskAccess = false;
    EXPECT_EQ(progress(status).phase, Phase::needsAccess);
    status.index.lastError = "x";
    EXPECT_EQ(progress(status).phase, Phase::failed);
    status.recorder.fill = FillProgress{{1, 5}, now, 0, std::nullopt, 1, 1};
    EXPECT_EQ(progress(status).phase, Phase::catchingUp);
    status.index.running = IndexRunProgress{now, 0, std::nullopt};
    EXPECT_EQ(progress(status).text, "Indexing backups…");
    EXPECT_EQ(progress(status).bar, BuildProgress::Bar{});
    // 9 done of 4 reads as 4 of 4 with a full bar, because the count is held at the total.
    status.index.running = IndexRunProgress{now, 9, 4};
    EXPECT_EQ(progress(status).text, "Indexing backups… 4 of 4");
    EXPECT_EQ(progress(status).bar, BuildProgress::Bar{1});
}

TEST(BuildProgress, TellsHowABackupIsAwaited)
{
    PipelineStatus status = waitingFor(IndexWait::backup);
    EXPECT_EQ(progress(status).text, "Waiting for the backup to finish.");
    // A deadline is told only while it lies ahead; one equal to now is left out.
    status.index.waitEndsBy = now;
    EXPECT_EQ(progress(status).text, "Waiting for the backup to finish.");
    status.index.waitEndsBy = now + 1;
    EXPECT_EQ(progress(status).text, "Waiting for the backup to finish, at most until t100001.");

    status.backup = TMStatus{};
    status.backup->running = true;
    // A backup reading counts for 150 seconds. At 151 the sentence is the same as if no backup had
    // been read.
    status.backupReadAt = now - 151;
    EXPECT_EQ(progress(status).text, "Waiting for the backup to finish, at most until t100001.");
    status.backupReadAt = now - 150;
    EXPECT_EQ(progress(status).text, "Waiting for the backup to finish (Copying 42%), at most until t100001.");
    status.index.waitEndsBy.reset();
    EXPECT_EQ(progress(status).text, "Waiting for the backup to finish (Copying 42%).");

    // The index still waits for the backup, but a reading recent enough to count says it has
    // ended, and that decides the sentence.
    status.backup->running = false;
    EXPECT_EQ(progress(status).text, "The backup finished. Indexing starts with the next check.");
    status.nextIndexCheck = now + 5;
    EXPECT_EQ(progress(status).text, "The backup finished. Indexing starts with the next check at t100005.");
    status.recorder.fillsPending = true;
    EXPECT_EQ(progress(status).text, "The backup finished. Quillmere checks again at t100005.");
}

TEST(BuildProgress, TellsWhyIndexingWasPutOff)
{
    using Kind = IndexDeferral::Kind;
    // Each case gets both the time t7 and the reason "no space". Only backingOff may tell the
    // time, and only lockFailed and indexUnreadable the reason.
    const struct {
        std::optional<IndexWait> wait;
        Kind kind;
        Phase phase;
        const char* text;
    } cases[] = {
        {IndexWait::blocker, Kind::blocked, Phase::waitingForCatchUp, "Waiting for the catch-up to finish."},
        {IndexWait::indexLock, Kind::indexLocked, Phase::waitingForLock,
            "Waiting for another process that is updating the index."},
        {IndexWait::fullDiskAccess, Kind::noFullDiskAccess, Phase::needsAccess, "Indexing needs Full Disk Access."},
        {std::nullopt, Kind::backingOff, Phase::waiting, "Waiting to index: Quillmere tries again around t7."},
        {std::nullopt, Kind::lockFailed, Phase::waiting, "Waiting to index: no space."},
        {std::nullopt, Kind::indexUnreadable, Phase::waiting, "Waiting to index: no space."},
        {std::nullopt, Kind::backupRunning, Phase::waitingForBackup, "Waiting for the backup to finish."},
    };
    for (const auto& [wait, kind, phase, text] : cases) {
        const BuildProgress told = progress(waitingFor(wait, {kind, Time{7}, "no space"}));
        EXPECT_EQ(told.phase, phase) << text;
        EXPECT_EQ(told.text, text);
        EXPECT_FALSE(told.bar);
    }
}

TEST(BuildProgress, CatchingUpCountsWhatWasMissedAtLaunchAsOne)
{
    // At 150 the bar is (150 - 100) / (200 - 100) = 0.5. At the end of the gap it stops at 0.99,
    // and an event before the gap counts as 0.
    EXPECT_EQ(progress(filling({100, 200}, 150)).bar, BuildProgress::Bar{0.5});
    EXPECT_EQ(progress(filling({100, 200}, 200)).bar, BuildProgress::Bar{0.99});
    EXPECT_EQ(progress(filling({100, 200}, 90)).bar, BuildProgress::Bar{0});
    EXPECT_EQ(progress(filling({100, 200}, std::nullopt)).bar, BuildProgress::Bar{});

    // The bar now measures against the launch gap. This fill starts at 150, so (150 - 100) / (300
    // - 100) = 0.25 is done even without a highest event.
    PipelineStatus status = filling({150, 200}, std::nullopt);
    status.recorder.launchGap = EventRange{100, 300};
    // The backup's time is told only when catchUpFrom is the very start of the launch gap; 99
    // below no longer matches.
    status.catchUpFrom = 100;
    status.catchUpFromBackup = Time{7};
    EXPECT_EQ(progress(status).bar, BuildProgress::Bar{0.25});
    EXPECT_EQ(progress(status).text, "Catching up on changes since t7…");
    EXPECT_EQ(progress(status).detail, "5 events");
    status.recorder.fill->attempt = 4;
    EXPECT_EQ(progress(status).text, "Catching up on changes since t7… (attempt 4 of 4)");
    status.catchUpFrom = 99;
    EXPECT_EQ(progress(status).text, "Catching up on changes Quillmere missed… (attempt 4 of 4)");
    status.recorder.fill->attempt = 1;
    EXPECT_EQ(progress(status).text, "Catching up on changes Quillmere missed…");
}

TEST(BuildProgress, CountsManyEventsInMillions)
{
    const platform::Locale english("en_US");
    EXPECT_EQ(BuildProgress::eventCountText(1, english), "1 event");
    EXPECT_EQ(BuildProgress::eventCountText(999999, english), "999,999 events");
    EXPECT_EQ(BuildProgress::eventCountText(1000000, english), "1.0 M events");
    // The decimal is cut off, not rounded: 2,199,999 gives 2.1. The locale changes the decimal
    // sign but not the words.
    EXPECT_EQ(BuildProgress::eventCountText(2199999, english), "2.1 M events");
    EXPECT_EQ(BuildProgress::eventCountText(2199999, platform::Locale("de_DE")), "2,1 M events");
}
