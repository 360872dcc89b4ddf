/*
 * Works through small examples of the arithmetic behind pending changes: sets of event ranges,
 * their split into chunks, the plan of what to read, the boundary a backup leaves, the times of
 * events, summaries by path and visibility by name. Each test builds its input in memory and
 * shares nothing with the others but `store` and `samples`, so their order doesn't matter. The
 * pairs in `Ranges` include their first event and stop before their second number.
 */
#include "Sources/Base/EventRangeSets.h"
#include "Sources/Browse/Visibility/NameVisibility.h"
#include "Sources/Pending/EventChunks.h"
#include "Sources/Pending/EventSummaries.h"
#include "Sources/Pending/EventTimeMap.h"
#include "Sources/Pending/PendingBoundary.h"
#include "Sources/Pending/ReadingPlan.h"

#include <gmock/gmock.h>

using namespace corvane;
using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;
using Ranges = std::vector<EventRange>;
using Kind = ChangeEvent::Kind;

namespace {

const std::string store = "store";

// Tags every sample with `store`, so a test that asks for another store, or for none, must find no
// usable sample.
std::vector<BoundarySample> samples(std::initializer_list<std::tuple<double, std::uint64_t, bool>> list)
{
    std::vector<BoundarySample> samples;
    for (const auto& [at, id, isRunning] : list)
        samples.push_back({{at}, id, store, isRunning});
    return samples;
}

} // namespace

TEST(EventRangeSets, AreSetsOfEvents)
{
    // The empty {5, 5} vanishes, and {1, 3}, {3, 6} and {6, 9} become one range because they
    // touch; input needs no order.
    EXPECT_EQ(normalizeRanges({{6, 9}, {5, 5}, {1, 3}, {3, 6}, {20, 21}}), (Ranges{{1, 9}, {20, 21}}));
    // The second list is unsorted and overlaps itself: together it covers 4 to 20, of which 0 to
    // 10 leaves 4 to 10.
    EXPECT_EQ(intersectRanges({{0, 10}, {30, 31}}, {{5, 20}, {4, 6}}), (Ranges{{4, 10}}));
    EXPECT_THAT(intersectRanges({{0, 5}}, {{5, 9}}), IsEmpty());
    EXPECT_EQ(subtractRanges({{0, 10}}, {{3, 5}, {10, 12}}), (Ranges{{0, 3}, {5, 10}}));
    EXPECT_THAT(subtractRanges({{0, 10}}, {{0, 4}, {4, 10}}), IsEmpty());
}

TEST(EventChunks, BeginWithTheNewestEvents)
{
    const auto all = [](Ranges ranges, std::uint64_t width) {
        Ranges chunks;
        // `next` returns an empty optional once nothing is left, which ends the loop.
        for (EventChunks rest(std::move(ranges), width); const auto chunk = rest.next();)
            chunks.push_back(*chunk);
        return chunks;
    };
    // Chunks are cut from the upper end, so the short remainder {0, 2} comes last.
    EXPECT_EQ(all({{0, 10}}, 4), (Ranges{{6, 10}, {2, 6}, {0, 2}}));
    // A chunk doesn't reach across a hole: {10, 12} stays two events wide although four are
    // allowed.
    EXPECT_EQ(all({{0, 5}, {10, 12}}, 4), (Ranges{{10, 12}, {1, 5}, {0, 1}}));
}

TEST(ReadingPlan, TellsSettledFromRunningAndMissing)
{
    RecordingState state;
    state.storeUUID = store;
    // Only the first two entries count for "/Users/a": "/Users/al" merely begins with the same
    // letters, and the last entry belongs to another store. If either counted, 100 to 150 would
    // still be covered once the open segment is gone, and the plan from 80 below would be
    // complete.
    state.coverage = {
        {"/", 0, 50, store}, {"/Users/a", 50, 100, store}, {"/Users/al", 100, 200, store}, {"/", 100, 200, "another"}};
    state.lastEventID = 150;
    state.openSegment = 100;
    const ReadingPlan whole = planReads(state, 20, "/Users/a");
    EXPECT_EQ(whole, (ReadingPlan{{{20, 100}}, {{100, 150}}, {{20, 150}}, true}));

    state.holes = {{60, 70}};
    state.gaps = {{110, 120}};
    const ReadingPlan torn = planReads(state, 20, "/Users/a");
    // Holes and gaps are both cut out. The third list joins the first two, so {70, 100} and {100,
    // 110} become {70, 110}.
    EXPECT_EQ(torn, (ReadingPlan{{{20, 60}, {70, 100}}, {{100, 110}, {120, 150}}, {{20, 60}, {70, 110}, {120, 150}}}));

    // Starting at the last event leaves nothing to read, yet the plan is complete only while a
    // segment is open.
    EXPECT_EQ(planReads(state, 150, "/Users/a"), (ReadingPlan{{}, {}, {}, true}));
    state.openSegment.reset();
    EXPECT_FALSE(planReads(state, 150, "/Users/a").isComplete);
    EXPECT_FALSE(planReads(state, 80, "/Users/a").isComplete);
}

TEST(PendingBoundary, IsWhatTheBackupRecords)
{
    BackupPoint point;
    point.date = Time{1000.9};
    point.lastEventID = 50;
    // The fraction of the date is dropped, and without an estimate the last event is both ends of
    // the boundary.
    EXPECT_EQ(PendingBoundary::forBackupPoint(point, store), PendingBoundary(1000, 50, 50));
    EXPECT_FALSE(PendingBoundary::forBackupPoint(point, std::nullopt));
    point.fsEventStoreUUID = "another";
    EXPECT_FALSE(PendingBoundary::forBackupPoint(point, store));
    point.fsEventStoreUUID = store;
    point.boundaryEstimate = ClosedEventRange{40, 50};
    EXPECT_EQ(PendingBoundary::forBackupPoint(point, store), PendingBoundary(1000, 40, 50));
    // This estimate starts after the last event, 50; its start, 60, then serves as both ends.
    point.boundaryEstimate = ClosedEventRange{60, 70};
    EXPECT_EQ(PendingBoundary::forBackupPoint(point, store), PendingBoundary(1000, 60, 60));
}

TEST(PendingBoundary, IsEstimatedFromSamplesOfTheRunningBackup)
{
    // The lower event is from the last idle sample before the run, the upper one from the last
    // running sample within the backup's second: 1000.5 still belongs to 1000, while 1001 is too
    // late. In "a pause" the running samples are 121 seconds apart, which breaks the run. Without
    // an idle sample before the run there is no lower end.
    const struct {
        const char* name;
        std::vector<BoundarySample> samples;
        std::optional<PendingBoundary> boundary;
    } cases[] = {
        {"a run", samples({{900, 10, false}, {950, 20, true}, {1000.5, 30, true}, {1050, 40, false}}),
            PendingBoundary(1000, 10, 30)},
        {"nothing after it", samples({{900, 10, false}, {950, 20, true}}), PendingBoundary(1000, 10, 20)},
        {"a second late", samples({{900, 10, false}, {1001, 30, true}}), std::nullopt},
        {"a pause", samples({{800, 10, false}, {860, 20, true}, {981, 30, true}}), std::nullopt},
        {"no start", samples({{950, 20, true}, {1000, 30, true}}), std::nullopt},
        {"not running", samples({{900, 10, true}, {950, 20, false}}), std::nullopt},
        {"none", {}, std::nullopt},
    };
    for (const auto& [name, taken, boundary] : cases)
        EXPECT_EQ(PendingBoundary::boundaryRange(taken, store, 1000), boundary) << name;
    EXPECT_FALSE(PendingBoundary::boundaryRange(cases[0].samples, "another", 1000));
}

TEST(EventTimeMap, PlacesEventsBetweenSamples)
{
    // The samples are out of order on purpose. Event 150 lies halfway between 100 and 200, so it
    // gets 1000 + 600 / 2 = 1300. Event 225 gets no time, as its neighbours are 1000 seconds
    // apart, and neither does 100, which has no earlier sample.
    const EventTimeMap map(
        samples({{2600.5, 300, false}, {1000, 100, false}, {1600, 200, false}, {2600, 250, false}}), store);
    const std::pair<std::uint64_t, std::optional<double>> cases[] = {
        {100, std::nullopt}, {150, 1300}, {200, 1600}, {225, std::nullopt}, {300, 2600.5}, {301, std::nullopt}};
    for (const auto& [id, seconds] : cases) {
        const auto expected = seconds ? std::optional(ChangeTime{{*seconds}, true}) : std::nullopt;
        EXPECT_EQ(map.time(id), expected) << id;
    }
    // Event 999 is beyond the samples: a live event falls back on the time passed in, marked as
    // not estimated, but one from history stays without a time.
    EXPECT_EQ(map.changeTime(999, {5}, ChangeEvent::Source::live), (ChangeTime{{5}, false}));
    EXPECT_FALSE(map.changeTime(999, {5}, ChangeEvent::Source::history));
    EXPECT_FALSE(EventTimeMap(samples({{1000, 100, false}, {1600, 200, false}}), std::nullopt).time(150));
}

TEST(EventSummaries, DoNotDependOnTheOrder)
{
    std::vector<ChangeEvent> events(4);
    for (std::size_t index = 0; index < events.size(); ++index) {
        events[index].eventID = 10 + index;
        events[index].path = "/a";
        events[index].fileID = 7 - index;
        events[index].kind = index == 0 ? Kind::created : Kind::renamed;
    }
    // The events 10 to 13 start with the file IDs 7, 6, 5 and 4. Event 12 loses its ID here, and
    // event 13 is left out for its flags, so the last event is 12 and the lowest file ID is 6, not
    // 4.
    events[2].fileID.reset();
    events[3].rawFlags = 0x2; // tells of the stream alone
    const auto summaries = summarizeEvents(events);
    std::swap(events[0], events[2]);
    EXPECT_EQ(summaries, summarizeEvents(events));
    ASSERT_EQ(summaries.size(), 1u);
    const PathSummary& summary = summaries.at("/a");
    EXPECT_EQ(summary.lastID, 12u);
    EXPECT_EQ(summary.firstRenameID, 11u);
    EXPECT_EQ(summary.fileID, std::nullopt);
    EXPECT_EQ(summary.minFileID, 6u);
    EXPECT_EQ(summary.maxFileID, 7u);
}

TEST(NameVisibility, GuessesWhatWillBeShown)
{
    // An override for a file beats the leading dot, and one for a folder also hides what is
    // inside. Folders are compared by whole names, so "/h/Librarybooks" isn't in the Library and
    // "/hat" isn't in "/h".
    FolderOverrides overrides;
    overrides.files["/h/.profile"] = ChangeVisibility::shown;
    overrides.folders["/h/Music"] = ChangeVisibility::hidden;
    const std::pair<const char*, bool> cases[] = {
        {"/h", true},
        {"/h/a.txt", true},
        {"/h/.a/b.txt", false},
        {"/h/.profile", true},
        {"/h/Music/song", false},
        {"/h/Library", false},
        {"/h/Library/Caches/a", false},
        {"/h/Librarybooks/a", true},
        {"/h/Library/Mobile Documents/a", true},
        {"/h/Library/CloudStorage/.a", false},
        {"/other/.a", false},
        {"/hat/a", true},
    };
    for (const auto& [path, isShown] : cases)
        EXPECT_EQ(isShownByName(path, "/h", overrides), isShown) << path;
}
