/*
 * Runs JournalRecorder against a TestEventSource, a store in a test folder and a clock that the
 * tests advance by hand. The fixture holds what outlives a recorder, so a test can end one run,
 * properly with stop() or as in a crash by dropping the pointer, and launch the next on the same
 * journal. Outcomes are read from coverage rows, holes, entries in `meta`, log lines and the
 * status. The last test checks a static function on its own.
 */
#include "Sources/Journal/Recording/JournalRecorder.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Threads/ManualExecutor.h"
#include "Tests/Sources/Journal/Recording/TestEventSource.h"
#include "Tests/Support/LogLines.h"
#include "Tests/Support/TestFolder.h"

#include <atomic>
#include <chrono>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <mutex>
#include <thread>

namespace corvane {
namespace {

using platform::concat;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;
using Kind = FSEventRecorder::Notice::Kind;

using platform::durations::minute;

/// A journal and an event service that outlive the recorders which work on them.
class JournalRecorderTest : public testing::Test {
protected:
    // Both queues are one scheduler on the manual executor, so recording and filling go on when a
    // test calls runPending() or advance().
    std::shared_ptr<JournalRecorder> newRecorder()
    {
        const auto queue = std::make_shared<DispatchSamplingScheduler>(executor_);
        return std::make_shared<JournalRecorder>(journal_, fillJournal_, source_,
            RecorderConfiguration{.paths = {"/home"}}, queue, queue, executor_.clock(), lines_.log());
    }

    /// What is on its way to the queues runs, fills included.
    std::shared_ptr<JournalRecorder> launch(std::optional<std::uint64_t> startPoint = std::nullopt)
    {
        // An empty start point asks for no backfill; with 101, what came after 101 is fetched from
        // the history too.
        auto recorder = newRecorder();
        recorder->start([=] { return startPoint; });
        executor_.runPending();
        return recorder;
    }

    /// What the recorder said since the last call.
    std::vector<std::string> takeLines() { return lines_.takeTexts(); }

    std::vector<std::string> paths() const
    {
        std::vector<std::string> paths;
        for (const ChangeEvent& event : journal_->events("/", 0, EventRange::open))
            paths.push_back(event.path);
        return paths;
    }
    bool covers(std::uint64_t from, std::uint64_t to) const { return journal_->covers("/home", {from, to}); }

    /// Every change of a table fails from now on.
    void breakTable(const std::string& table, const std::string& condition = "true")
    {
        // Both verbs, since a row may be inserted or updated. The trigger names don't contain the
        // table, so one table can be broken at a time, and mendTable() must run before the next.
        for (const char* verb : {"INSERT", "UPDATE"})
            journal_->lock().database().execute(concat("CREATE TRIGGER broken", verb, " BEFORE ", verb, " ON ", table,
                " WHEN ", condition, " BEGIN SELECT RAISE(ABORT, 'disk full'); END"));
    }
    void mendTable() { journal_->lock().database().execute("DROP TRIGGER brokenINSERT; DROP TRIGGER brokenUPDATE"); }

    platform::ManualExecutor executor_;
    // Declared before the stores, which have their file in it, and so destroyed after them.
    TestFolder folder_;
    std::shared_ptr<JournalStore> journal_ = JournalStore::open(folder_ / "store.sqlite", {});
    std::shared_ptr<JournalStore> fillJournal_ = JournalStore::open(folder_ / "store.sqlite", {});
    // Event IDs go on from 100: the first change in a test gets 101.
    std::shared_ptr<TestEventSource> source_ = std::make_shared<TestEventSource>(100);
    LogLines lines_;
};

TEST_F(JournalRecorderTest, RecordsLiveAndClaimsAtEachCheckpoint)
{
    const auto recorder = launch();
    EXPECT_THAT(takeLines(), ElementsAre("first launch: recording from event 100; nothing to backfill (index needs "
                                         "nothing before 100)"));
    source_->change("/home/a");
    source_->changeLate("/home/b");
    // Coverage is claimed at a checkpoint, ten minutes after the launch, and not as events arrive.
    EXPECT_FALSE(covers(100, 101));
    executor_.advance(10 * minute);
    EXPECT_TRUE(covers(100, 102));
    source_->change("/home/c");
    executor_.advance(10 * minute);
    EXPECT_TRUE(covers(100, 103));
    EXPECT_THAT(paths(), ElementsAre("/home/a", "/home/b", "/home/c"));

    const RecorderState state = recorder->status();
    EXPECT_TRUE(state.recording);
    EXPECT_EQ(state.segmentStart, 103);
    EXPECT_EQ(state.coverageHead, 103);
    EXPECT_EQ(state.events, 3);
    EXPECT_EQ(state.lastCheckpoint, executor_.now());
    EXPECT_FALSE(state.fillsPending);
    recorder->stop(3);
    EXPECT_FALSE(recorder->status().recording);
    // A proper stop empties the marker; a launch that finds one left open takes what follows the
    // segment's start for a gap.
    EXPECT_EQ(journal_->metaValue("recorder_open_segment"), "");
    EXPECT_THAT(takeLines(), IsEmpty());
}

TEST_F(JournalRecorderTest, FillsWhatHappenedBeforeTheLaunch)
{
    // These two get 101 and 102. The start point 101 is exclusive, so /home/old isn't fetched.
    source_->change("/home/old");
    source_->change("/home/needed");
    const auto recorder = launch(101);
    EXPECT_THAT(takeLines(), ElementsAre("first launch: recording from event 102; filling (101, 102] from FSEvents "
                                         "history in the background (index needs nothing before 101)",
                                 StartsWith("gap (101, 102] filled from history (")));
    EXPECT_EQ(recorder->status().launchGap, (EventRange{101, 102}));
    EXPECT_THAT(paths(), ElementsAre("/home/needed"));
    EXPECT_TRUE(covers(101, 102));
    EXPECT_EQ(recorder->status().coverageHead, 102);
}

TEST_F(JournalRecorderTest, ReadsAgainWhatACrashLeftOpen)
{
    launch().reset();
    source_->change("/home/between");
    auto crashing = launch(100);
    source_->change("/home/a");
    crashing->rollOver();
    source_->change("/home/b");
    // No stop(), so the marker of the segment that began at 102 stays open. The roll-over had
    // claimed /home/a; 103 was not claimed yet, and 104 comes while no recorder runs, hence the
    // gap (102, 104].
    crashing.reset();
    source_->change("/home/c");
    takeLines();

    const auto recorder = launch(100);
    EXPECT_THAT(takeLines(), Contains("the last run didn't close its recording (crash?): (102, 104] is a gap"));
    EXPECT_THAT(paths(), ElementsAre("/home/between", "/home/a", "/home/b", "/home/c"));
    EXPECT_TRUE(covers(100, 104));
}

TEST_F(JournalRecorderTest, FillsDroppedEventsFromTheHistory)
{
    const auto recorder = launch();
    source_->change("/home/a");
    source_->changeDropped("/home/dropped");
    executor_.advance(10);
    source_->changeDropped("/home/too");
    source_->change("/home/b");
    EXPECT_THAT(paths(), ElementsAre("/home/a", "/home/b"));
    // 59 seconds after the first drop. The second one, 10 seconds after the first, must not put
    // the roll-over off.
    executor_.advance(49);
    EXPECT_EQ(recorder->status().segmentStart, 100);
    executor_.advance(1);
    EXPECT_EQ(recorder->status().segmentStart, 104);
    // The gap (101, 104] includes /home/b, which was recorded live already, yet it is listed once.
    EXPECT_THAT(paths(), ElementsAre("/home/a", "/home/dropped", "/home/too", "/home/b"));
    EXPECT_TRUE(covers(100, 104));
    EXPECT_EQ(recorder->status().drops, 2);
    EXPECT_THAT(takeLines(), ElementsAre(StartsWith("first launch"),
                                 "FSEvents dropped events at 102: live coverage ends here until the gap is filled",
                                 StartsWith("gap (101, 104] filled from history (")));
}

TEST_F(JournalRecorderTest, KeepsAHoleWhereEventsAreLostForGood)
{
    auto recorder = launch();
    source_->change("/home/a");
    // The loss takes the ID 102 itself, so /home/b gets 103.
    source_->loseForGood();
    // Written at once with an open end; the roll-over a minute later closes it at 103.
    EXPECT_THAT(journal_->holes("A"), ElementsAre(EventRange{101, EventRange::open})) << "known even after a crash";
    source_->change("/home/b");
    executor_.advance(minute);
    EXPECT_THAT(journal_->holes("A"), ElementsAre(EventRange{101, 103}));
    EXPECT_TRUE(covers(100, 101));
    EXPECT_FALSE(covers(101, 102));
    EXPECT_THAT(recorder->status().pendingGaps, IsEmpty());

    // A crash leaves it open; then nothing is known up to the next launch.
    source_->loseForGood();
    // The second loss was 104 and /home/c becomes 105, so the next launch closes the hole from 103
    // at 105, the newest event it finds.
    recorder.reset();
    source_->change("/home/c");
    takeLines();
    recorder = launch(100);
    EXPECT_THAT(takeLines(), Contains("the last run didn't close a kernel-drop hole (crash?): it now ends at 105 and "
                                      "stays uncovered"));
    EXPECT_THAT(journal_->holes("A"), ElementsAre(EventRange{101, 103}, EventRange{103, 105}));
    source_->change("/home/d");
    recorder->rollOver();
    EXPECT_TRUE(covers(105, 106));
}

TEST_F(JournalRecorderTest, NeverFillsAHoleThatItCouldNotRecord)
{
    const auto recorder = launch();
    // The hole (100, 101] can't be saved. The range must then become neither a pending gap nor
    // coverage; what remains of it is the log line.
    breakTable("holes");
    source_->loseForGood();
    executor_.advance(minute);
    EXPECT_THAT(takeLines(), Contains("recording the kernel drop's hole (100, 101]: journal store: disk full; this run "
                                      "won't fill it from history"));
    EXPECT_THAT(recorder->status().pendingGaps, IsEmpty());
    EXPECT_FALSE(covers(100, 101));
}

TEST_F(JournalRecorderTest, FillsWhatCouldNotBeWritten)
{
    const auto recorder = launch();
    source_->change("/home/a");
    // Just the write of /home/b, event 102, fails. The roll-over a minute later turns the break
    // into a gap, which the history fills.
    breakTable("events");
    source_->change("/home/b");
    mendTable();
    source_->change("/home/c");
    EXPECT_EQ(recorder->status().failedBatches, 1);
    EXPECT_EQ(recorder->status().lastError, "store: journal store: disk full (batch of 1 lost; coverage breaks here)");
    executor_.advance(minute);
    EXPECT_THAT(paths(), ElementsAre("/home/a", "/home/b", "/home/c"));
    EXPECT_TRUE(covers(100, 103));

    // Here the event can be stored and its claim is what fails, so (103, 104] becomes a gap to
    // fill.
    breakTable("coverage");
    source_->change("/home/d");
    recorder->rollOver();
    EXPECT_THAT(recorder->status().pendingGaps, ElementsAre(EventRange{103, 104}));
    mendTable();
    executor_.advance(10 * minute);
    EXPECT_TRUE(covers(100, 104));
}

/// While the list can't be saved, the marker of the open segment speaks for it.
TEST_F(JournalRecorderTest, RemembersGapsThatCouldNotBeSaved)
{
    auto recorder = launch();
    source_->replaysEnd = false;
    source_->changeDropped("/home/a");
    // Limited to one key, so the marker of the open segment, in the same table, can still be
    // written.
    breakTable("meta", "new.key = 'recorder_gaps'");
    recorder->rollOver();
    source_->change("/home/b");
    recorder->rollOver();
    EXPECT_TRUE(covers(101, 102));
    recorder.reset();
    mendTable();
    source_->replaysEnd = true;
    recorder = launch(100);
    EXPECT_TRUE(covers(100, 102));
    EXPECT_THAT(paths(), ElementsAre("/home/a", "/home/b"));
}

TEST_F(JournalRecorderTest, TriesAStreamThatDoesNotStartAgain)
{
    source_->refusesStreams = true;
    const auto recorder = launch();
    EXPECT_THAT(takeLines(), Contains("cannot start the FSEvents stream: startFailed; retrying in 300 s"));
    recorder->rollOver();
    EXPECT_THAT(takeLines(), ElementsAre("cannot start the FSEvents stream: startFailed"));
    EXPECT_FALSE(recorder->status().recording);
    EXPECT_EQ(recorder->status().notRecordingSince, executor_.now());
    EXPECT_EQ(recorder->status().streamError, "startFailed");

    // Happens while no stream runs, so the recorder must go back to 100 to claim it once it has a
    // stream.
    source_->change("/home/a");
    source_->refusesStreams = false;
    executor_.advance(5 * minute);
    EXPECT_TRUE(recorder->status().recording);
    EXPECT_EQ(recorder->status().streamError, std::nullopt);
    EXPECT_THAT(paths(), ElementsAre("/home/a"));
    EXPECT_TRUE(covers(100, 101));
}

TEST_F(JournalRecorderTest, WaitsForAnEventServiceThatCanNotBeReached)
{
    // Leaves a properly closed run behind, so event 101 falls between two runs.
    launch(100)->stop(3);
    source_->change("/home/a");
    source_->isReachable = false;
    takeLines();
    const auto recorder = launch(100);
    EXPECT_THAT(takeLines(),
        ElementsAre("cannot start the FSEvents stream: the event service can't be reached; retrying in 300 s"));
    source_->isReachable = true;
    executor_.advance(5 * minute);
    EXPECT_TRUE(recorder->status().recording);
    EXPECT_THAT(paths(), ElementsAre("/home/a"));
    EXPECT_TRUE(covers(100, 101));
}

TEST_F(JournalRecorderTest, ForgetsNoGapsThatItCouldNotRead)
{
    const auto last = launch();
    source_->change("/home/a");
    last->stop(3);
    journal_->setMetaValue("recorder_gaps", "A|10-20");
    // Makes reading the list fail. Were that taken for an empty list, (10, 20] would be forgotten;
    // instead the launch reports an error, and the retry after five minutes finds the gap.
    journal_->lock().database().execute("ALTER TABLE meta RENAME TO unreadable");
    const auto recorder = launch(0);
    EXPECT_THAT(recorder->status().streamError, testing::Optional(HasSubstr("no such table: meta")));
    journal_->lock().database().execute("ALTER TABLE unreadable RENAME TO meta");
    executor_.advance(5 * minute);
    EXPECT_TRUE(recorder->status().recording);
    EXPECT_TRUE(covers(10, 20));
}

TEST_F(JournalRecorderTest, StartsOverInANewEventStore)
{
    const auto recorder = launch();
    source_->replaysEnd = false;
    source_->changeDropped("/home/a");
    recorder->rollOver();
    EXPECT_THAT(recorder->status().pendingGaps, ElementsAre(EventRange{100, 101}));
    source_->change("/home/b");
    takeLines();
    // IDs count on in the new store: /home/b had 102 in A, and /home/c gets 103 in B. The segment
    // since 101 spans the change, so just the one after 102 can be claimed.
    source_->renewStore("B");
    recorder->rollOver();
    EXPECT_THAT(takeLines(), Contains("FSEvents store changed while recording (A -> B): the segment since 101 claims "
                                      "nothing, and the old store's gaps are dropped"));
    EXPECT_THAT(recorder->status().pendingGaps, IsEmpty());
    EXPECT_EQ(journal_->metaValue("recorder_gaps"), "B|");
    EXPECT_FALSE(covers(101, 102));
    source_->change("/home/c");
    recorder->rollOver();
    EXPECT_THAT(journal_->coverageRows(), ElementsAre(JournalCoverage{"/home", 102, 103, "B"}));
}

// MARK: Filling

TEST_F(JournalRecorderTest, TriesAGapThreeTimesAndTheOthersMeanwhile)
{
    // A finished run comes first: launch(0) then adds no gap from 0, and the two listed by hand
    // are the ones replayed.
    const auto last = launch();
    source_->change("/home/a");
    last->stop(3);
    journal_->setMetaValue("recorder_gaps", "A|10-20,30-40");
    source_->replaysEnd = false;
    const auto recorder = launch(0);
    EXPECT_THAT(source_->replays(), ElementsAre(30, 10)) << "each once, the newer first";
    EXPECT_THAT(takeLines(), AllOf(Contains(AllOf(StartsWith("gap (30, 40] not filled: replay did not reach "
                                                             "HistoryDone ("),
                                 HasSubstr("; trying again in 600 s")))));
    // A roll-over doesn't bring the next try forward; both gaps wait the full 600 seconds.
    recorder->rollOver();
    executor_.advance(9 * minute);
    EXPECT_EQ(source_->replays().size(), 2) << "nobody tries before the time that was told";
    executor_.advance(minute);
    EXPECT_EQ(source_->replays().size(), 4);
    takeLines();
    executor_.advance(10 * minute);
    EXPECT_EQ(source_->replays().size(), 6);
    EXPECT_THAT(
        takeLines(), Contains(AllOf(StartsWith("gap (10, 20] not filled"), HasSubstr("; kept for the next launch"))));
    // After three tries nothing is pending for this run, but the gaps stay in the saved list, and
    // the next launch tries them again.
    executor_.advance(60 * minute);
    EXPECT_EQ(source_->replays().size(), 6);
    EXPECT_FALSE(recorder->fillsPending());
    recorder->stop(3);

    source_->replaysEnd = true;
    launch(0);
    EXPECT_TRUE(covers(10, 20));
    EXPECT_TRUE(covers(30, 40));
}

TEST_F(JournalRecorderTest, GivesUpAGapThatBreaksAtTheSamePlaceInEveryLaunch)
{
    // Events 101 to 110. The break at 105 lets (100, 104] be claimed, so the rest is a gap from
    // 104, the key under which the launches are counted.
    for (int event = 0; event < 10; ++event)
        source_->change(concat("/home/", event));
    source_->brokenFrom = 105;
    for (int run = 1; run <= 3; ++run) {
        const auto recorder = launch(100);
        // Time enough for the three tries of one launch, ten minutes apart; together they raise
        // the count by one.
        executor_.advance(30 * minute);
        recorder->stop(3);
        EXPECT_EQ(takeLines().back().starts_with("the gap from 104 broke at the same place"), run == 3) << run;
        EXPECT_EQ(journal_->metaValue("recorder_stuck_gaps"), concat("A|104:", run));
    }
    const std::size_t replays = source_->replays().size();
    const auto recorder = launch(100);
    // The fourth launch must not replay at all, as the unchanged number shows.
    EXPECT_EQ(source_->replays().size(), replays);
    EXPECT_THAT(takeLines(), Contains("gap (104, 110] is not retried: it broke at the same place in the FSEvents "
                                      "history in 3 launches; it stays uncovered"));
    EXPECT_FALSE(recorder->fillsPending());
    EXPECT_TRUE(covers(100, 104));
    EXPECT_FALSE(covers(104, 105));
}

TEST_F(JournalRecorderTest, KeepsAHoleWhereTheHistoryHasOne)
{
    source_->change("/home/a");
    // The loss is 102, and /home/b gets 103. The claim ends before the loss, and the hole runs to
    // the end of the gap, so 103 falls into it.
    source_->loseForGood();
    source_->change("/home/b");
    const auto recorder = launch(100);
    EXPECT_THAT(takeLines(),
        ElementsAre(StartsWith("first launch"),
            "gap (100, 103]: the FSEvents history has a kernel drop at 102: (101, 103] is a hole, not filled from "
            "history, and stays uncovered",
            AllOf(StartsWith("gap (100, 103]: covered (100, 101], replay had 1 drop(s) (1 kernel), 0 failed "
                             "batch(es), 0 other break(s); the rest is a hole, nothing is left to fill ("),
                HasSubstr("; 1 drop(s) during the replay, the lowest at 102 (live head at its start: 103)"))));
    EXPECT_FALSE(recorder->fillsPending());
    EXPECT_TRUE(covers(100, 101));
    EXPECT_THAT(journal_->holes("A"), ElementsAre(EventRange{101, 103}));
}

TEST_F(JournalRecorderTest, RemovesAGapThatTheHistoryHasForgotten)
{
    // The gap (50, 100] ends before the oldest event still there, so it is dropped without a
    // replay.
    source_->oldest = 101;
    const auto recorder = launch(50);
    EXPECT_THAT(takeLines(), Contains("gap (50, 100] can't be filled: the FSEvents history starts after it"));
    EXPECT_THAT(source_->replays(), IsEmpty());
    EXPECT_EQ(journal_->metaValue("recorder_gaps"), "A|");
}

TEST_F(JournalRecorderTest, ShowsHowFarAFillIs)
{
    source_->change("/home/a");
    source_->change("/home/b");
    auto recorder = newRecorder();
    RecorderState state;
    // Runs inside the replay, while the fill can be seen; after runPending() it is over. That is
    // why launch() doesn't serve here, and why status() has to answer during a fill.
    source_->whileReplaying = [&](const MovingDeadline&) { state = recorder->status(); };
    recorder->start([] { return 100; });
    executor_.runPending();
    EXPECT_EQ(state.fill, (FillProgress{{100, 102}, executor_.now(), 2, 102, 1, 3}));
    EXPECT_EQ(state.fillingGap, (EventRange{100, 102}));
    EXPECT_TRUE(state.fillsPending);
    EXPECT_EQ(recorder->status().fill, std::nullopt);
    EXPECT_FALSE(recorder->fillsPending());
}

// MARK: Start and stop

TEST_F(JournalRecorderTest, StartsOnce)
{
    const auto recorder = launch();
    recorder->start([] { return 50; });
    source_->change("/home/a");
    executor_.advance(10 * minute);
    // One stream from the launch and one from the roll-over at the checkpoint; the second start()
    // must not add to them.
    EXPECT_EQ(source_->streams(), 2) << "one checkpoint";
    recorder->stop(3);
    // A stopped recorder can't be started again: twenty more minutes bring no new stream.
    recorder->start([] { return 50; });
    executor_.advance(20 * minute);
    EXPECT_EQ(source_->streams(), 2);
}

TEST_F(JournalRecorderTest, LeavesTheJournalAloneAfterItsStop)
{
    const auto first = launch();
    source_->change("/home/a");
    first->stop(3);
    const auto second = launch(100);
    const auto open = journal_->metaValue("recorder_open_segment");
    // Set by hand behind the second recorder's back: if one of the calls below saved its own list,
    // this value would be gone.
    journal_->setMetaValue("recorder_gaps", "A|10-20");

    first->stop(3);
    first->rollOver();
    newRecorder()->stop(3); // one that never got to record
    executor_.runPending();
    EXPECT_EQ(journal_->metaValue("recorder_open_segment"), open);
    EXPECT_EQ(journal_->metaValue("recorder_gaps"), "A|10-20");
    EXPECT_THAT(source_->replays(), IsEmpty());
}

TEST_F(JournalRecorderTest, EndsAFillWhenItStops)
{
    source_->change("/home/a");
    const auto recorder = newRecorder();
    platform::Semaphore replaying;
    source_->whileReplaying = [&](const MovingDeadline& deadline) {
        replaying.signal();
        // The deadline is asked for anew on each turn, since stop() has to bring it forward to end
        // a replay that is under way.
        while (!deadline().hasPassed())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    recorder->start([] { return 100; });
    // The replay blocks runPending(), so that call gets a thread of its own, and the semaphore
    // holds stop() back until the replay has begun.
    std::thread filler([&] { executor_.runPending(); });
    replaying.wait();
    recorder->stop(0.5);
    EXPECT_FALSE(recorder->status().fill);
    filler.join();
    // The gap that the stop cut short stays listed for the next launch, and no failed try is
    // logged.
    EXPECT_EQ(journal_->metaValue("recorder_gaps"), "A|100-101");
    EXPECT_THAT(takeLines(), ElementsAre(StartsWith("first launch")));
}

TEST_F(JournalRecorderTest, WritesNothingOfAFillThatOutlivesTheStop)
{
    source_->change("/home/a");
    const auto recorder = newRecorder();
    // The stop waits until a replay has been made, so it falls after the events came and before
    // their range is claimed.
    source_->whileLookingBack = [&] {
        if (!source_->replays().empty())
            recorder->stop(0.1);
    };
    recorder->start([] { return 100; });
    executor_.runPending();
    EXPECT_FALSE(covers(100, 101));
    EXPECT_EQ(journal_->metaValue("recorder_gaps"), "A|100-101");
}

TEST_F(JournalRecorderTest, StopsInTimeHoweverTheStreamHangs)
{
    platform::Semaphore wakes;
    platform::Semaphore hangs;
    auto recorder = launch();
    source_->change("/home/a");
    // Atomic because the hook reads it in the thread of the roll-over as well, while this thread
    // sets it.
    std::atomic<bool> isHealthy = false;
    source_->whileStopping = [&] {
        if (isHealthy)
            return;
        hangs.signal();
        wakes.wait();
    };
    // A roll-over hangs already when the stop comes.
    std::thread rollOver([&] { recorder->rollOver(); });
    hangs.wait();
    recorder->stop(0.3); // returns although the stream is woken only further down
    EXPECT_FALSE(covers(100, 101));

    // Another process goes on, and the old one wakes up too late to disturb it.
    isHealthy = true;
    // The hung roll-over claimed nothing, so this launch has (100, 101] to fill.
    const auto next = launch(100);
    const auto open = journal_->metaValue("recorder_open_segment");
    EXPECT_TRUE(covers(100, 101));
    wakes.signal();
    rollOver.join();
    recorder.reset();
    // Woken late, the old recorder must not close or replace the marker that now belongs to the
    // other.
    EXPECT_EQ(journal_->metaValue("recorder_open_segment"), open);
    EXPECT_THAT(paths(), ElementsAre("/home/a"));
}

TEST(JournalRecorder, FindsTheHeadThatAllPathsReach)
{
    // /a reaches 50 and /b 40, its highest end despite the break after 30; the lower of the two
    // counts. The row up to 99 belongs to another store, and the one without a store matches just
    // when no store is asked for.
    const std::vector<JournalCoverage> rows = {
        {"/a", 0, 50, "A"}, {"/b", 0, 30, "A"}, {"/b", 35, 40, "A"}, {"/", 0, 99, "B"}, {"/", 0, 20, {}}};
    EXPECT_EQ(JournalRecorder::coverageHead(rows, {"/a", "/b"}, "A"), 40);
    EXPECT_EQ(JournalRecorder::coverageHead(rows, {"/a/below"}, "A"), 50);
    // /ab isn't below /a, so a shared prefix must not match, and one path without coverage leaves
    // no head.
    EXPECT_EQ(JournalRecorder::coverageHead(rows, {"/a", "/ab"}, "A"), std::nullopt);
    EXPECT_EQ(JournalRecorder::coverageHead(rows, {"/a"}, std::nullopt), 20);
    EXPECT_EQ(JournalRecorder::coverageHead(rows, {}, "A"), std::nullopt);
}

} // namespace
} // namespace corvane
