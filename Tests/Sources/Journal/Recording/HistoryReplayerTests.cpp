/*
 * Replays the history of a TestEventSource into an in-memory journal and checks the returned ID,
 * the coverage rows and the events kept. A doubtful replay returns no ID and claims nothing,
 * though events that came stay in the journal; a failed write surfaces as a StoreError.
 */
#include "Sources/Journal/Recording/FSEventsHistoryReplayer.h"

#include "Tests/Sources/Journal/Recording/TestEventSource.h"

#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace corvane {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(HistoryReplayer, ClaimsOnlyWhatTheHistoryVouchesFor)
{
    struct Case {
        const char* name;
        std::function<void(TestEventSource&)> happens;
        std::optional<std::uint64_t> reached;
        std::vector<JournalCoverage> claimed;
    };
    // With 102 as the oldest event the claim starts at 101, the exclusive lower end. A loss at 103
    // voids the whole claim and not just its end.
    const Case cases[] = {
        {"all is there", [](auto&) {}, 103, {{"/home", 100, 103, "A"}}},
        {"the history begins later", [](auto& source) { source.oldest = 102; }, 103, {{"/home", 101, 103, "A"}}},
        {"a loss", [](auto& source) { source.brokenFrom = 103; }, {}, {}},
        {"no end in time", [](auto& source) { source.replaysEnd = false; }, {}, {}},
        {"another event store",
            [](auto& source) { source.whileReplaying = [&](const auto&) { source.renewStore("B"); }; }, {}, {}},
    };
    for (const Case& one : cases) {
        // Counting goes on from 100, so the three changes get 101, 102 and 103.
        const auto source = std::make_shared<TestEventSource>(100);
        for (const char* path : {"/home/a", "/home/b", "/home/c"})
            source->change(path);
        one.happens(*source);
        const std::shared_ptr<JournalStore> journal = JournalStore::openInMemory();
        FSEventsHistoryReplayer replayer(journal, 10, platform::Quality::utility, source);
        EXPECT_EQ(replayer.replay("/home", 100), one.reached) << one.name;
        EXPECT_EQ(journal->coverageRows(), one.claimed) << one.name;
        EXPECT_FALSE(journal->events("/", 0, 200).empty()) << one.name << ": what came is kept";
        EXPECT_EQ(replayer.oldestAvailableEventID(), source->oldest);
    }
}

TEST(HistoryReplayer, ReportsWhatItCouldNotWrite)
{
    const auto source = std::make_shared<TestEventSource>(100);
    source->change("/home/a");
    source->change("/home/b");
    const std::shared_ptr<JournalStore> journal = JournalStore::openInMemory();
    // Refuses event 101 alone, so that 102 can still be stored.
    journal->lock().database().execute("CREATE TRIGGER broken BEFORE INSERT ON events WHEN new.event_id = 101 "
                                       "BEGIN SELECT RAISE(ABORT, 'disk full'); END");
    FSEventsHistoryReplayer replayer(journal, 10, platform::Quality::utility, source);
    EXPECT_THROW(replayer.replay("/home", 100), JournalStore::StoreError);
    // This is 102: the failed write doesn't keep the later event out, but it does prevent a claim.
    EXPECT_EQ(journal->events("/", 0, 200).size(), 1);
    EXPECT_THAT(journal->coverageRows(), IsEmpty());
}

} // namespace
} // namespace corvane
