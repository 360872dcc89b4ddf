/*
 * Runs fillGap() over the gap (10, 20] for /home and /work, with a History that supplies the
 * answers of the event service: the replay, the oldest event, the live head and the store's UUID.
 * Each case compares the report with what an in-memory journal holds afterwards: events, coverage
 * rows and holes. The second test makes inserts fail through SQLite triggers, to see that a claim
 * shrinks or is given up when something wasn't written.
 */
#include "Sources/Journal/Recording/GapFill.h"

#include "Tests/Sources/Journal/TestEvents.h"

#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <stdexcept>

namespace corvane {
namespace {

using Outcome = GapFill::Outcome;
using Kind = FSEventRecorder::Notice::Kind;
using testing::ElementsAre;
using testing::IsEmpty;

/// What a replay over the gap (10, 20] meets.
struct History {
    // Runs after the two events that fill() has sent, so a case adds just what differs; by default
    // nothing more comes.
    std::function<void(const FSEventRecorder::EventsHandler&, const FSEventRecorder::NoticeHandler&)> replay =
        [](const auto&, const auto&) {};
    // What the replay returns; empty means that it didn't reach its end.
    std::optional<std::uint64_t> done = 25;
    std::optional<std::uint64_t> oldest = 1;
    // Stands against the "A" that fill() passes as the store the gap belongs to; "B" makes it look
    // as if the store had changed during the replay.
    std::string uuidAfterwards = "A";

    GapFillReport fill(JournalStore& journal) const
    {
        return fillGap({10, 20}, journal, {"/home", "/work"}, "A",
            {.liveHead = [] { return 25; },
                .storeUUID = [this] { return uuidAfterwards; },
                .oldest =
                    [this] {
                        // 999 is no event ID here but the sign to throw, which fillGap() has to
                        // turn into a failed outcome.
                        if (oldest == 999)
                            throw std::runtime_error("no answer");
                        return oldest;
                    },
                .replay =
                    [this](std::uint64_t since, const FSEventRecorder::EventsHandler& onEvents,
                        const FSEventRecorder::NoticeHandler& onNotice) {
                        // The replay starts at the gap's lower end even in cases whose history
                        // begins later, at 15 or 21.
                        EXPECT_EQ(since, 10);
                        onEvents({testEvent(12, "/home/a"), testEvent(13, "/work/b")});
                        replay(onEvents, onNotice);
                        return done;
                    }});
    }
};

auto drop(std::uint64_t id, bool isKernelDrop = false)
{
    return [=](const auto&, const FSEventRecorder::NoticeHandler& onNotice) {
        onNotice({Kind::dropped, id, "", isKernelDrop});
    };
}

void breakStore(JournalStore& journal, const std::string& table, const std::string& when)
{
    // The trigger aborts an INSERT whose new row meets the condition, so a single event ID or a
    // whole table can be made to fail.
    journal.lock().database().execute("CREATE TRIGGER broken BEFORE INSERT ON " + table + " WHEN " + when +
                                      " BEGIN SELECT RAISE(ABORT, 'disk full'); END");
}

TEST(GapFill, ClaimsWhatTheReplayVouchesFor)
{
    const std::string clean = "replay had 0 drop(s), 0 failed batch(es), 0 other break(s)";
    const std::string oneDrop = "replay had 1 drop(s), 0 failed batch(es), 0 other break(s)";
    const std::string kernelDrop = "replay had 1 drop(s) (1 kernel), 0 failed batch(es), 0 other break(s)";
    struct Case {
        const char* name;
        History history;
        GapFill fill;
        std::optional<EventRange> covered;
        std::optional<EventRange> hole = {};
        bool brokeInHistory = false;
    };
    // Lower ends are exclusive: with 15 as the oldest event the claim starts at 14. A drop at 16
    // ends it at 15, and one at 11 would leave (10, 10], so the fill fails. Markers after the gap
    // depend on the live head, 25: at 22 a drop spoils the whole claim, at 30 it does no harm.
    const Case cases[] = {
        {"all of it", {}, {Outcome::covered, 10, 20}, EventRange{10, 20}},
        {"the history starts inside", {.oldest = 15}, {Outcome::partial, 14, 20}, EventRange{14, 20}},
        {"the history starts after it", {.oldest = 21},
            {Outcome::failed, 0, 0, "the FSEvents history starts after the gap"}, {}},
        {"a drop", {.replay = drop(16)}, {Outcome::upTo, 10, 15, oneDrop}, EventRange{10, 15}, {}, true},
        {"a drop, and the history starts after it", {.replay = drop(16), .oldest = 18},
            {Outcome::failed, 0, 0, oneDrop + "; the FSEvents history starts after the part before them"}, {}, {},
            true},
        {"a drop at the start", {.replay = drop(11)}, {Outcome::failed, 0, 0, oneDrop}, {}, {}, true},
        {"a loss for good", {.replay = drop(16, true)}, {Outcome::upTo, 10, 15, kernelDrop}, EventRange{10, 15},
            EventRange{15, 20}, true},
        {"a loss for good at the end", {.replay = drop(20, true)}, {Outcome::upTo, 10, 19, kernelDrop},
            EventRange{10, 19}, EventRange{19, 20}, true},
        {"a drop after the gap that was there before the replay", {.replay = drop(22)},
            {Outcome::failed, 0, 0,
                oneDrop + "; drop marker 22 is below the live head at the replay's start (25): it carries a history "
                          "position, so its losses can't be placed"},
            {}, {}, true},
        {"a drop that came later", {.replay = drop(30)}, {Outcome::covered, 10, 20}, EventRange{10, 20}},
        {"IDs wrapped",
            {.replay =
                    [](const auto&, const auto& onNotice) {
                        // 30 is above the live head, where a drop does no harm, yet wrapped IDs
                        // void the claim.
                        onNotice({Kind::eventIDsWrapped, 30});
                    }},
            {Outcome::failed, 0, 0, "replay had 0 drop(s), 0 failed batch(es), 1 other break(s)"}, {}},
        {"no end", {.done = {}}, {Outcome::failed, 0, 0, "replay did not reach HistoryDone"}, {}},
        {"no replay", {.replay = [](const auto&, const auto&) { throw std::runtime_error("startFailed"); }},
            {Outcome::failed, 0, 0, "replay: startFailed"}, {}},
        {"another event store", {.uuidAfterwards = "B"},
            {Outcome::failed, 0, 0, "the FSEvents store changed during the replay"}, {}},
        {"a history that can't tell its start", {.oldest = 999},
            {Outcome::failed, 0, 0, "can't tell where the FSEvents history starts"}, {}},
    };
    for (const Case& one : cases) {
        const auto journal = JournalStore::openInMemory();
        const GapFillReport report = one.history.fill(*journal);
        EXPECT_EQ(report.fill, one.fill) << one.name << ": " << report.fill.why;
        EXPECT_EQ(report.hole, one.hole) << one.name;
        EXPECT_EQ(report.brokeInHistory, one.brokeInHistory) << one.name;
        EXPECT_EQ(report.liveHead, 25);
        // The events 12 and 13 stay even where the outcome is a failure, such as a replay that
        // throws after sending them.
        EXPECT_EQ(journal->events("/", 0, 99).size(), 2) << one.name << ": what came is kept";
        EXPECT_EQ(journal->holes("A"), one.hole ? std::vector{*one.hole} : std::vector<EventRange>()) << one.name;
        std::vector<JournalCoverage> rows;
        if (one.covered) {
            for (const char* scope : {"/home", "/work"})
                rows.push_back({scope, one.covered->lowerExclusive, one.covered->upperInclusive, "A"});
        }
        EXPECT_EQ(journal->coverageRows(), rows) << one.name;
    }
}

TEST(GapFill, ClaimsNothingThatWasNotWritten)
{
    const History more{.replay = [](const FSEventRecorder::EventsHandler& onEvents, const auto&) {
        onEvents({testEvent(16, "/home/c"), testEvent(17, "/home/d")});
        onEvents({testEvent(18, "/home/e")});
    }};
    const auto journal = JournalStore::openInMemory();
    // The refused 17 takes its whole batch with it, 16 included, so the claim ends at 15. The
    // batch of 18 is still stored, which makes three events with 12 and 13.
    breakStore(*journal, "events", "new.event_id = 17");
    const GapFill batchLost{Outcome::upTo, 10, 15, "replay had 0 drop(s), 1 failed batch(es), 0 other break(s)"};
    EXPECT_EQ(more.fill(*journal).fill, batchLost);
    EXPECT_EQ(journal->events("/", 0, 99).size(), 3);

    const auto unclaimed = JournalStore::openInMemory();
    breakStore(*unclaimed, "coverage", "true");
    EXPECT_EQ(more.fill(*unclaimed).fill.why, "coverage: journal store: disk full");

    // The hole after the kernel drop can't be saved; then even (10, 15] stays unclaimed and the
    // report names no hole.
    const auto withoutHole = JournalStore::openInMemory();
    breakStore(*withoutHole, "holes", "true");
    const GapFillReport report = History{.replay = drop(16, true)}.fill(*withoutHole);
    EXPECT_EQ(report.fill.why, "replay had 1 drop(s) (1 kernel), 0 failed batch(es), 0 other break(s); recording the "
                               "kernel drop's hole (15, 20]: journal store: disk full");
    EXPECT_EQ(report.hole, std::nullopt);
    EXPECT_THAT(withoutHole->coverageRows(), IsEmpty());
}

} // namespace
} // namespace corvane
