/*
 * Checks what a journal store does when the FSEvents store behind its event IDs is replaced by
 * another. The tests mostly record under store A first, then call switchStore with a store's name
 * and the live head, and compare the returned switch, the metadata and the list of retired stores.
 * Each test has its own store in memory, and the calls within a test build on each other.
 */
#include "Sources/Journal/Store/JournalStore.h"
#include "Tests/Sources/Journal/TestEvents.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace corvane;
using testing::ElementsAre;

namespace {

using Retired = JournalStore::RetiredStore;
using Switch = JournalStore::StoreSwitch;

struct EventStoreSwitchTest : testing::Test {
    const std::unique_ptr<JournalStore> store = JournalStore::openInMemory({{}, {"/own"}});

    /// As event store A left it.
    void recordWithA()
    {
        EXPECT_EQ(store->switchStore("A", 10), Switch());
        // Against a later head of 1000, the ID 900 lies below and 1200 and 5000 above, hence the
        // span 1000-5000 that is expected for A.
        store->append({testEvent(900, "/a"), testEvent(1200, "/a"), testEvent(5000, "/a")});
        store->extendCoverage({"/", 0, 5000, "A"});
    }
    std::optional<std::string> meta(const char* key) { return store->metaValue(key); }
};

TEST_F(EventStoreSwitchTest, TheFirstEventStoreIsOnlyNoted)
{
    EXPECT_EQ(store->switchStore("A", 1000), Switch());
    EXPECT_EQ(meta("fsevents_store_uuid"), "A");
    EXPECT_EQ(meta("retired_fsevents_stores"), std::nullopt);
    EXPECT_THAT(store->retiredStores(), ElementsAre());
}

TEST_F(EventStoreSwitchTest, AnEarlierEventStoreIsRetiredAndComesBack)
{
    recordWithA();
    EXPECT_EQ(store->switchStore("B", 1000), (Switch{{{"A", EventRange{1000, 5000}}}, std::nullopt}));
    EXPECT_EQ(meta("fsevents_store_uuid"), "B");
    EXPECT_EQ(meta("retired_fsevents_stores"), "A");
    EXPECT_EQ(meta("retired_store_spans"), "A:1000-5000");
    // The resume point was one of A's IDs and means nothing among B's, so it goes with A.
    EXPECT_EQ(meta("last_event_id"), std::nullopt);
    EXPECT_THAT(store->retiredStores(), ElementsAre(Retired{"A", EventRange{1000, 5000}}));
    EXPECT_EQ(store->switchStore("B", 1001), Switch()); // retired once

    // B recorded nothing and is retired without a span, while A is current again and leaves the
    // list.
    EXPECT_EQ(store->switchStore("A", 6000), (Switch{{{"B", std::nullopt}}, std::nullopt}));
    EXPECT_THAT(store->retiredStores(), ElementsAre(Retired{"B", std::nullopt}));
    EXPECT_EQ(meta("retired_store_spans"), "");
}

TEST_F(EventStoreSwitchTest, AHeadThatCannotBeTrueRetiresNothing)
{
    recordWithA();
    // A head of 0 yields a message and no retirement: B is noted as the current store, but the
    // resume point 5000 stays.
    EXPECT_EQ(store->switchStore("B", 0), (Switch{{}, "the live FSEvents head is 0 (fseventsd not reachable?)"}));
    EXPECT_EQ(meta("fsevents_store_uuid"), "B");
    EXPECT_EQ(meta("last_event_id"), "5000");

    store->setMetaValue("recorder_open_segment", "B|950");
    store->setMetaValue("recorder_gaps", "B|10-20,30-940");
    EXPECT_EQ(store->switchStore("B", 900),
        (Switch{{}, "the live FSEvents head 900 is below the current store's own claims (950)"}));
    // The open segment is now A's and no longer counts against B, whose highest claim is the end
    // of its last gap, 940. A head of 939 is just one too low.
    store->setMetaValue("recorder_open_segment", "A|950");
    EXPECT_EQ(store->switchStore("B", 939),
        (Switch{{}, "the live FSEvents head 939 is below the current store's own claims (940)"}));

    // Once the head is known the stores found in the coverage are retired; A was the volume's, C another volume's.
    store->recordHole(1, 2, "C");
    store->extendCoverage({"/", 0, 900, "B"});
    EXPECT_EQ(store->switchStore("B", 1000), (Switch{{{"A", EventRange{1000, 5000}}}, std::nullopt}));
}

TEST_F(EventStoreSwitchTest, WhatTheRunningRecordingStoredIsItsOwn)
{
    recordWithA();
    store->switchStore("B", 1000);
    store->setMetaValue("retired_fsevents_stores", "");
    store->setMetaValue("retired_store_spans", "D:3000-4000");
    store->setMetaValue("recorder_open_segment", "B|1000");
    store->extendCoverage({"/", 0, 900, "B"});
    // B's recording is open since 1000 and has stored 2500, so A's span begins there and no longer
    // at 1000. D's claim starts above that, at 3000.
    store->append({testEvent(2500, "/b"), testEvent(2400, "/own/b")});
    // Up to the first ID that another event store claims.
    EXPECT_EQ(store->switchStore("B", 1000), (Switch{{{"A", EventRange{2500, 5000}}}, std::nullopt}));
}

TEST_F(EventStoreSwitchTest, APendingResumePointOfTheOldStoreIsDropped)
{
    recordWithA();
    // If 6000, from the excluded folder, outlived the switch as a resume point, the last ID would
    // be 6000 and not 5000.
    store->append({testEvent(6000, "/own/a")});
    store->switchStore("B", 5500);
    EXPECT_EQ(store->lastEventID(), 5000u);
}

} // namespace
