/*
 * Checks the lookups the change index rests on: a list of journal events over one range of IDs,
 * item states read from event kinds, and a memory of states found so far. Ranges leave out their
 * start and include their end, so adjoining ranges share no event. Where the facts don't settle an
 * answer, the cautious one is expected: "changed" for an ID outside the range, no state for kinds
 * that contradict each other. The tests share no state, so their order doesn't matter.
 */
#include "Sources/Indexer/EventTimeline.h"
#include "Sources/Indexer/KnownStates.h"
#include "Sources/Indexer/StateInference.h"
#include "Tests/Sources/Journal/TestEvents.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace corvane {
namespace {

using Kind = ChangeEvent::Kind;
using testing::ElementsAre;

std::vector<std::uint64_t> idsOf(std::span<const EventTimeline::Event> events)
{
    std::vector<std::uint64_t> ids;
    for (const EventTimeline::Event& event : events)
        ids.push_back(event.eventID);
    return ids;
}

TEST(EventTimeline, HoldsTheEventsOfItsRangeInOrder)
{
    // The range is (10, 30], so the events 10 and 31 are dropped, and 20, 20 and 30 stay.
    const EventTimeline timeline(
        {testEvent(30, "/b"), testEvent(10, "/a"), testEvent(20, "/c"), testEvent(20, "/d"), testEvent(31, "/e")}, 10,
        30);
    EXPECT_THAT(idsOf(timeline.events(0, 99)), ElementsAre(20, 20, 30));
    // Both events 20 lie in (10, 20]. `/c` was given before `/d`, so sorting by ID must not swap
    // them.
    EXPECT_EQ(timeline.path(timeline.events(10, 20)[0].path), "/c") << "equal IDs keep their order";
    EXPECT_TRUE(timeline.events(30, 20).empty());
    EXPECT_TRUE(timeline.covers(10, 30));
    EXPECT_FALSE(timeline.covers(9, 30));
    EXPECT_FALSE(timeline.covers(10, 31));
}

TEST(EventTimeline, TellsWhatMayHaveChangedAfterAnEvent)
{
    const EventTimeline timeline({testEvent(20, "/Users/a/file"), testEvent(25, "/Users/b", Kind::mustScan),
                                     testEvent(30, "/Users/c", Kind::renamed | Kind::directory),
                                     testEvent(35, "/Users/d", Kind::modified | Kind::directory)},
        10, 40);
    struct Case {
        const char* path;
        std::uint64_t after;
        bool changed;
    };
    // "After" is strict: event 20 counts after 19 but not after 20. A rescan (25) or a renamed
    // folder (30) also changes what lies below it, while a folder that was merely modified (35)
    // doesn't. 40 is the end of the range and can still be answered; 41 and 9 lie outside it, so a
    // change has to be assumed.
    for (const Case& one : {Case{"/Users/a/file", 19, true}, {"/Users/a/file", 20, false},
             {"/Users/a/other", 10, false}, {"/Users/b/x/y", 24, true}, {"/Users/b/x/y", 25, false},
             {"/Users/c/x", 29, true}, {"/Users/d/x", 10, false}, {"/Users/a/file", 40, false},
             {"/Users/a/file", 41, true}, {"/Users/a/file", 9, true}})
        EXPECT_EQ(timeline.changedAfter(one.path, one.after), one.changed) << one.path << " " << one.after;

    EXPECT_TRUE(timeline.folderAboveChanged("/Users/c/x", 29, 30));
    EXPECT_FALSE(timeline.folderAboveChanged("/Users/c/x", 30, 40));
    EXPECT_FALSE(timeline.folderAboveChanged("/Users/c/x", 10, 29));
    EXPECT_FALSE(timeline.folderAboveChanged("/Users/c", 10, 40)) << "its own move doesn't count";
    EXPECT_FALSE(timeline.folderAboveChanged("/Users/b/x", 10, 40)) << "a rescan is no move";
}

TEST(EventTimeline, GoesOnWithNewEvents)
{
    EventTimeline timeline({testEvent(20, "/a")}, 10, 30);
    // The timeline already reaches 30, so event 25 is ignored as covered; 40 and 45 are new and
    // get sorted.
    timeline.extend({testEvent(45, "/a"), testEvent(40, "/b"), testEvent(25, "/a")}, 50);
    EXPECT_THAT(idsOf(timeline.events(10, 50)), ElementsAre(20, 40, 45));
    EXPECT_EQ(timeline.firstEvent("/a", 20)->eventID, 45);
    EXPECT_EQ(timeline.firstEvent("/a", 45), nullptr);
    EXPECT_EQ(timeline.head(), 50);
}

TEST(StateInference, ReadsStatesFromKinds)
{
    constexpr std::optional<ItemState> unknown;
    struct Case {
        Kind kinds;
        std::optional<ItemState> older, newer;
    };
    // Created and removed together don't tell which came last, so neither side has a state.
    // Metadata alone implies that the item was there before and after.
    for (const Case& one : {Case{Kind::none, unknown, unknown}, {Kind::created, ItemState::absent, ItemState::file},
             {Kind::removed, ItemState::file, ItemState::absent}, {Kind::created | Kind::removed, unknown, unknown},
             {Kind::modified | Kind::renamed, unknown, unknown}, {Kind::metadata, ItemState::file, ItemState::file},
             {Kind::created | Kind::directory, ItemState::absent, ItemState::directory}}) {
        EXPECT_EQ(StateInference::olderState(one.kinds), one.older) << rawValue(one.kinds);
        EXPECT_EQ(StateInference::newerState(one.kinds), one.newer) << rawValue(one.kinds);
    }
}

TEST(KnownStates, ThePackageThatWasRecordedLastDecidesWhatLiesInIt)
{
    const auto entry = [](const char* path, ItemState state, StateBasis basis, bool isUnit = false) {
        return ChangeEntry(
            path, ChangeEntry::Change::modified, isUnit, isUnit, ItemState::file, state, StateBasis::memory, basis);
    };
    KnownStates known;
    EXPECT_EQ(known.state("/a"), std::nullopt);
    known.record({entry("/a/P/x", ItemState::file, StateBasis::live)});
    EXPECT_EQ(known.state("/a/P/x"), ItemState::file);
    // A unit speaks for its contents: its absence overrides the file recorded earlier inside it.
    known.record({entry("/a/P", ItemState::absent, StateBasis::backup, true)});
    EXPECT_EQ(known.state("/a/P/x"), ItemState::absent);
    EXPECT_EQ(known.state("/a/P"), ItemState::absent);
    // The package is back, but nothing recorded since then tells of `x`, so its older states must
    // not show through.
    known.record({entry("/a/P", ItemState::directory, StateBasis::live, true)});
    EXPECT_EQ(known.state("/a/P/x"), std::nullopt);
    known.record({entry("/a/P/x", ItemState::file, StateBasis::live)});
    EXPECT_EQ(known.state("/a/P/x"), ItemState::file);
    // A state that rests on flags isn't kept, and it also clears the live one from before.
    known.record({entry("/a/P/x", ItemState::file, StateBasis::flags)});
    EXPECT_EQ(known.state("/a/P/x"), std::nullopt) << "nobody saw it";
}

} // namespace
} // namespace corvane
