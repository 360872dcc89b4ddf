/*
 * Tests how a journal gets rid of what a retired event store left above the live head of the
 * current one. Most tests build the same leftovers with switchToB(), then plan or run the purge
 * with scripted live heads and compare the whole result, the texts included. Ranges leave out
 * their lower end and include the upper one, so 1000 to 4990 stands for 3990 events.
 */
#include "Sources/Journal/Store/JournalStore.h"
#include "Tests/Sources/Journal/TestEvents.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace corvane;
using testing::ElementsAre;

namespace {

using Coverage = JournalStore::Coverage;
using Purge = JournalStore::RetiredStorePurge;

constexpr const char* noHead = "the live FSEvents head is 0 (fseventsd not reachable?)";

struct RetiredStorePurgeTest : testing::Test {
    const std::unique_ptr<JournalStore> store = JournalStore::openInMemory();

    // Both ends are included, unlike in the ranges that the store takes.
    void record(std::uint64_t first, std::uint64_t last)
    {
        std::vector<ChangeEvent> events;
        for (std::uint64_t id = first; id <= last; ++id)
            events.push_back(testEvent(id, "/home/a"));
        store->append(events);
    }
    /// The volume had event store A up to 5000; B is at 1000.
    void switchToB()
    {
        store->switchStore("A", 10);
        record(1001, 5000);
        store->extendCoverage({"/", 1000, 5000, "A"});
        // Removes 4991 to 5000, so 3990 of the 4000 events are left for the purge.
        store->deleteRange({4990, 5000}, {1000}); // leaves a trace in the prune log
        store->recordHole(3000, 3010, "A");
        store->switchStore("B", 1000);
        store->extendCoverage({"/", 0, 900, "B"});
    }
    Purge plan(std::uint64_t head) { return store->planRetiredStorePurge("B", head, true); }
    /// `heads` are the live head at each question; the last one stays.
    Purge purge(std::vector<std::uint64_t> heads)
    {
        std::size_t question = 0;
        // With heads {1000, 1000, 3000}, the third question and later ones get 3000. The list must
        // not be empty, or size() - 1 wraps around and the index is out of bounds.
        return store->purge("B", [&] { return heads[std::min(question++, heads.size() - 1)]; }, {1000});
    }
    // Tells an absent value ("none") from the empty one that a finished purge leaves.
    std::string spans() { return store->metaValue("retired_store_spans").value_or("none"); }
};

TEST_F(RetiredStorePurgeTest, WithoutOtherEventStoresNothingGoes)
{
    store->switchStore("B", 1000);
    record(1, 1000);
    EXPECT_EQ(plan(1000), Purge());
    record(1001, 1500);
    // Events above the head alone aren't enough: without a retired store to blame, 1001 to 1500
    // stay.
    EXPECT_EQ(plan(1000).kept,
        "500 event(s) above the live head 1000 (up to 1500), but no other FSEvents store of this "
        "volume is recorded: kept");
    EXPECT_EQ(purge({1000}).events, 0);
    EXPECT_EQ(store->totalEvents(), 1500);
}

TEST_F(RetiredStorePurgeTest, LeftoversGoInBatchesAsPlanned)
{
    switchToB();
    // These 101 events lie at or below the live head and are what totalEvents() finds after the
    // purge.
    record(900, 1000);
    Purge expected{.stores = {"A"},
        .range = EventRange{1000, 4990},
        .events = 3990,
        .coverageRows = 2,
        .holes = 1,
        .prunedLogRows = 1};
    EXPECT_EQ(plan(1000), expected);
    // At 1000 events a batch, as the tests below show, 3990 events take four batches; one more
    // transaction comes on top.
    expected.transactions = 5;
    EXPECT_EQ(purge({1000}), expected);
    EXPECT_EQ(store->totalEvents(), 101);
    EXPECT_THAT(store->coverageRows(), ElementsAre(Coverage{"/", 0, 900, "B"}));
    EXPECT_THAT(store->holes(std::nullopt), ElementsAre());
    EXPECT_THAT(store->prunedRanges({0, EventRange::open}), ElementsAre());
    EXPECT_EQ(spans(), "");
    EXPECT_EQ(store->metaValue("retired_fsevents_stores"), "A");
    EXPECT_EQ(store->lastEventID(), 1000u);
    EXPECT_TRUE(plan(1000).stores.empty());
}

TEST_F(RetiredStorePurgeTest, WhatTheLiveHeadPassesStays)
{
    switchToB();
    // The head is still 1000 when the first batch takes 1001 to 2000. Then it is 3000, so 2001 to
    // 3000 stay and 3001 to 4990, 1990 events, go.
    const Purge passed = purge({1000, 1000, 3000});
    EXPECT_EQ(passed.events, 1000 + 1990);
    EXPECT_EQ(passed.kept,
        "the current store's live head passed 1000 event(s) of the range during the purge (up to 3000): they stay");
    EXPECT_EQ(spans(), "");
}

TEST_F(RetiredStorePurgeTest, AHeadThatCannotBeTrueStopsIt)
{
    switchToB();
    EXPECT_EQ(purge({0}), (Purge{.kept = std::string(noHead) + ": nothing is purged"}));
    const Purge stopped = purge({1000, 1000, 0});
    EXPECT_EQ(stopped.events, 1000);
    EXPECT_EQ(stopped.range, (EventRange{1000, 4990}));
    EXPECT_EQ(stopped.kept, std::string(noHead) + ": the purge stopped, the rest is kept");
    // The noted span lets the next purge go on where this one stopped: 3990 - 1000 leaves 2990.
    EXPECT_EQ(spans(), "A:1000-4990");
    EXPECT_EQ(purge({1000}).events, 2990);
}

TEST_F(RetiredStorePurgeTest, AnotherVolumesEventsMayBeThere)
{
    switchToB();
    // Even coverage far below the live head, 10 to 20, blocks the whole purge once it belongs to
    // another volume's store.
    store->extendCoverage({"/Volumes/Photos", 10, 20, "C"});
    EXPECT_EQ(purge({1000}), (Purge{.kept = "coverage of FSEvents store(s) C of another volume: events above the live "
                                            "head may be theirs, so nothing is purged"}));
}

TEST_F(RetiredStorePurgeTest, WhatCannotBeToldApartStays)
{
    switchToB();
    record(1, 50);
    store->append({testEvent(2500, "/home/b")});
    // The open segment began after 900 and no event lies between there and 1001. So nothing shows
    // whether 1001 to 2000 are the current store's, and they stay, while everything above the head
    // of 2000 goes.
    store->setMetaValue("recorder_open_segment", "B|900");
    EXPECT_EQ(plan(2000).coverageRows, 2); // with the one that only loses its upper part
    // The running recording has stored nothing between its start and A's first ID.
    EXPECT_EQ(purge({2000}).kept, "what FSEvents store(s) A left at or below the live head 2000 can't be told from the "
                                  "current store's and stays");
    EXPECT_EQ(store->eventCount({1000, 2000}), 1000);
    EXPECT_EQ(store->eventCount({2000, 5000}), 0);
    EXPECT_THAT(store->coverageRows(), testing::Contains(Coverage{"/", 1000, 2000, "A"}));
}

TEST_F(RetiredStorePurgeTest, WhatTheRunningRecordingStoredIsItsOwn)
{
    switchToB();
    // Clears away A's events so that only the two appended below count.
    store->deleteRange({1000, 5000}, {10'000});
    store->setMetaValue("retired_store_spans", "A:2000-5000");
    store->setMetaValue("recorder_open_segment", "B|990");
    // 1500 lies after the segment's start at 990 and before A's span, so it is taken as B's. 2500
    // lies within the span from 2000 to 5000 and is purged, whatever its path.
    store->append({testEvent(1500, "/home/b"), testEvent(2500, "/home/a")});
    const Purge purged = purge({1000});
    EXPECT_EQ(purged.kept, "1 event(s) above the live head 1000, up to the newest the current store's open segment "
                           "stored (1500), are taken as its own and stay");
    EXPECT_EQ(purged.events, 1);
    EXPECT_EQ(store->newestEventID(), 1500u);
}

} // namespace
