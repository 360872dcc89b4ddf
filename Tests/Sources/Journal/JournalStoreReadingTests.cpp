/*
 * Fills an in-memory journal store through append, extendCoverage, recordHole and setMetaValue,
 * then checks its read side against values worked out by hand or by a plain loop. The fixture is
 * built anew for each test, so the store starts empty and tests can use the same event IDs.
 * Windows are EventRange values that leave out their lower bound and include the upper one, which
 * decides many of the edge cases. Static reads are handed the guard from lock(), while member
 * reads are called without one.
 */
#include "Sources/Journal/Store/JournalStore.h"
#include "Tests/Sources/Journal/TestEvents.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

using namespace corvane;
using Kind = ChangeEvent::Kind;
using testing::ElementsAre;
using testing::Pair;
using testing::UnorderedElementsAre;

namespace {

struct JournalStoreReadingTest : testing::Test {
    const std::unique_ptr<JournalStore> store = JournalStore::openInMemory();

    // Forces one query plan, which the member events() has no parameter for. The guard has to live
    // until the static call has returned its result.
    std::vector<ChangeEvent> eventsUnder(const std::string& folder, const EventRange& window, JournalStore::Plan plan)
    {
        const auto guard = store->lock();
        return JournalStore::eventsUnder(guard, folder, window, plan);
    }
};

// The expected list is filtered from the events in the order they were appended, so the comparison
// also fixes the order of the result: by ID, and within an ID by the bytes of the path, where
// "/a-b/a" comes before "/a/a" because '-' is below '/'.
TEST_F(JournalStoreReadingTest, BothPlansAnswerTheSameAsLookingAtEveryEvent)
{
    // Folders whose names begin alike, and IDs that several paths share.
    const std::vector<std::string> names{"a", "a-b", "ab", "\xFF", "b c"};
    // The fixed seed gives the same tree in each run, so a failure can be repeated.
    std::mt19937 random(7);
    const auto name = [&] { return "/" + names[random() % names.size()]; };
    std::vector<ChangeEvent> all;
    for (std::uint64_t id = 1; id <= 600; ++id) {
        // The set drops paths drawn twice, as the same ID and path must not occur twice in the
        // expected list. An ID ends up with two to four paths, the top always among them.
        std::set<std::string> paths{"/"};
        for (int path = 0; path < 3; ++path)
            paths.insert(random() % 4 ? name() + name() + name() : name());
        for (const std::string& path : paths)
            all.push_back(testEvent(id, path));
    }
    store->append(all);

    // "/missing" and "/a/" with its trailing slash match no event, so both must give an empty list
    // and not an error.
    for (const std::string folder : {"/", "/a", "/a/ab", "/a/ab/\xFF", "/missing", "/a/"}) {
        // (100, 101] holds the single ID 101. (600, 700] starts at the last ID and (9, 9] has no
        // width, so both are empty.
        for (const EventRange window : {EventRange{0, 600}, {100, 101}, {300, EventRange::open}, {600, 700}, {9, 9}}) {
            std::vector<ChangeEvent> expected;
            for (const ChangeEvent& event : all) {
                // The top folder leaves out its own events, while any other folder includes them.
                // The added slash keeps "/ab" from counting as part of "/a".
                const bool isInside =
                    folder == "/" ? event.path != "/" : event.path == folder || event.path.starts_with(folder + "/");
                if (window.contains(event.eventID) && isInside)
                    expected.push_back(event);
            }
            EXPECT_EQ(eventsUnder(folder, window, JournalStore::Plan::windowScan), expected) << folder;
            EXPECT_EQ(eventsUnder(folder, window, JournalStore::Plan::subtreeWalk), expected) << folder;
            EXPECT_EQ(store->events(folder, window.lowerExclusive, window.upperInclusive), expected) << folder;
        }
    }
}

// The deleted row belongs to the path of event 1, yet a read of "/x" over a window that holds both
// events has to fail rather than return a partial answer.
TEST_F(JournalStoreReadingTest, ADamagedRowIsAFailure)
{
    store->append({testEvent(1, "/a/b/c"), testEvent(2, "/x")});
    store->lock().database().execute("DELETE FROM nodes WHERE name = 'a'");
    try {
        store->events("/x", 0, 10);
        FAIL();
    } catch (const JournalStore::StoreError& error) {
        EXPECT_THAT(error.message, testing::MatchesRegex("nodes row [0-9]+ missing"));
    }
    store->lock().database().execute("DROP TABLE coverage");
    EXPECT_THAT(store->coverageRows(), ElementsAre()); // what is shown
    // With the table gone, the member coverageRows gives an empty list, while coveredEvents and
    // the static coverageRows let the error out. A caller that must tell "no coverage" from
    // "unreadable" needs one of the latter.
    EXPECT_THROW(store->coveredEvents("/", 0, std::nullopt), JournalStore::StoreError);
    EXPECT_THROW(JournalStore::coverageRows(store->lock()), JournalStore::StoreError);
    store->append({testEvent(3, "/x")}); // no transaction was left open
}

// Coverage of "/a" is pieced together from rows of its own and of the folders above it, as long as
// they touch and belong to the store asked for.
TEST_F(JournalStoreReadingTest, EventsAreReadAsFarAsTheirStoreCoversThem)
{
    store->append({testEvent(5, "/a/b"), testEvent(15, "/a/b"), testEvent(25, "/a/b"), testEvent(16, "/c")});
    store->extendCoverage({"/", 0, 10, "A"});
    store->extendCoverage({"/a", 10, 20, "A"});
    store->extendCoverage({"/a", 20, 30, "B"});
    using Covered = JournalSource::CoveredEvents;
    // From 3 the row of "/" reaches to 10 and that of "/a" on to 20. The row up to 30 is of store
    // B, so the head stays at 20 and event 25 is held back.
    EXPECT_EQ(store->coveredEvents("/a", 3, "A"), (Covered{{testEvent(5, "/a/b"), testEvent(15, "/a/b")}, 20}));
    // A start right at the head is still covered and gives an empty list; one ID further there is
    // no answer at all.
    EXPECT_EQ(store->coveredEvents("/a", 20, "A"), (Covered{{}, 20}));
    EXPECT_EQ(store->coveredEvents("/a", 21, "A"), std::nullopt);
    // No store is not a wildcard here: the rows all name one, so none of them counts.
    EXPECT_EQ(store->coveredEvents("/a", 3, std::nullopt), std::nullopt);
    // covers takes no store, so the rows of A and B join up to 30. For "/c" the row of "/" alone
    // counts, and it ends at 10.
    EXPECT_TRUE(store->covers("/a/b", {3, 30}));
    EXPECT_FALSE(store->covers("/c", {3, 11}));
    EXPECT_EQ(store->coveredHead("/c", 3), 10u);
}

TEST_F(JournalStoreReadingTest, CountsAndTheNewestEvent)
{
    EXPECT_EQ(store->newestEventID(), std::nullopt);
    for (std::uint64_t id = 1; id <= 10; ++id)
        store->append({testEvent(id, "/a")});
    EXPECT_EQ(store->newestEventID(), 10u);
    // (2, 5] holds 3, 4 and 5.
    EXPECT_EQ(store->eventCount({2, 5}), 3);
    EXPECT_EQ(store->eventCount({5, 5}), 0);
    // Counting stops at the limit, and the flag tells that it did: 5 of the 10 events with a limit
    // of 5, the full 10 without the flag when the limit is 20.
    EXPECT_EQ(store->countEvents({0, 100}, 5), (JournalStore::Count{5, true}));
    EXPECT_EQ(store->countEvents({0, 100}, 20), (JournalStore::Count{10, false}));
}

TEST_F(JournalStoreReadingTest, TheEventsOfOnePath)
{
    store->append({testEvent(1, "/a"), testEvent(2, "/a/b"), testEvent(3, "/a"), testEvent(4, "/a")});
    EXPECT_THAT(store->eventsOfPath("/a", {0, 3}), ElementsAre(testEvent(1, "/a"), testEvent(3, "/a")));
    EXPECT_THAT(store->eventsOfPath("/", {0, 9}), ElementsAre());
    // Two windows of one path are separate keys: up to 3 the last event is 3, up to 4 it is 4. The
    // window of "/a/b" starts at its one event 2 and so misses it. Lookups without an event are
    // left out of the result, and a repeated one is answered once.
    const JournalStore::EventLookup found{"/a", {0, 3}}, same{"/a", {1, 4}}, empty{"/a", {3, 3}}, none{"/a/b", {2, 9}},
        unknown{"/b", {0, 9}};
    EXPECT_THAT(store->lastEvents({found, same, empty, none, unknown, found}),
        UnorderedElementsAre(Pair(found, testEvent(3, "/a")), Pair(same, testEvent(4, "/a"))));
}

// The partner must have the same file ID and the renamed bit, whatever other bits are set, and
// must not be the event asked about.
TEST_F(JournalStoreReadingTest, TheNearestRenameOfTheSameFile)
{
    const auto event = [](std::uint64_t id, const char* path, Kind kind, std::uint64_t fileID) {
        ChangeEvent made = testEvent(id, path, kind);
        made.fileID = fileID;
        return made;
    };
    const std::uint64_t file = UINT64_MAX - 5;
    store->append({event(97, "/old", Kind::renamed, file), event(99, "/touched", Kind::modified, file),
        event(100, "/new", Kind::renamed, file), event(101, "/other", Kind::renamed, 6),
        event(102, "/newer/x", Kind::renamed | Kind::directory, file)});
    // From 100, event 99 is nearer but no rename and 101 is another file. That leaves 102 at
    // distance 2 and 97 at distance 3.
    EXPECT_EQ(store->renamePartner(100, file, 1000), (JournalStore::RenamePartner{102, "/newer/x"}));
    // The distance is inclusive: 100 is exactly 3 away from 97, so 3 finds it and 2 doesn't.
    EXPECT_EQ(store->renamePartner(97, file, 3), (JournalStore::RenamePartner{100, "/new"}));
    EXPECT_EQ(store->renamePartner(97, file, 2), std::nullopt);
    // Adding the distance to this ID would wrap around, so the bounds of the search have to stop
    // at the ends of the range.
    EXPECT_EQ(store->renamePartner(UINT64_MAX, file, UINT64_MAX), (JournalStore::RenamePartner{102, "/newer/x"}));
}

struct PathSummaryTest : JournalStoreReadingTest {
    std::vector<ChangeEvent> events;
    PathSummaryTest()
    {
        add(10, Kind::created, UINT64_MAX);
        add(12, Kind::renamed, 3, ChangeEvent::Source::history);
        add(25, Kind::renamed | Kind::metadata, std::nullopt);
        add(27, Kind::mustScan, 1);
        events.back().rawFlags = 0x1; // counts
        add(30, Kind::mustScan, 9);
        events.back().rawFlags = 0x2; // a drop doesn't
        store->append(events);
        // Neighbours that must not mix in: "/b" shares ID 12 with "/a/f", and "/ab/c" begins like
        // "/a" without lying in it.
        store->append({testEvent(11, "/a"), testEvent(12, "/b"), testEvent(13, "/"), testEvent(14, "/ab/c")});
    }
    void add(std::uint64_t id, Kind kind, std::optional<std::uint64_t> fileID,
        ChangeEvent::Source source = ChangeEvent::Source::live)
    {
        ChangeEvent event = testEvent(id, "/a/f", kind);
        event.fileID = fileID;
        event.source = source;
        // The time equals the ID, so the 27 in the expected summary shows which event it was taken
        // from.
        event.observedAt = {static_cast<double>(id)};
        events.push_back(event);
    }

    // Ends at 27, since the event at 30 doesn't count. 12 and 3 are the ID and file ID of the
    // first rename; the later one at 25 has no file ID. UINT64_MAX is the file ID of the first
    // event.
    const PathSummary whole{"/a/f", 10, Kind::created, 27, Kind::mustScan, {27}, ChangeEvent::Source::live,
        Kind::created | Kind::renamed | Kind::metadata | Kind::mustScan, 1, 12, 3, 1, UINT64_MAX};
};

TEST_F(PathSummaryTest, AddsUpHoweverTheWindowIsCut)
{
    // The third list is out of order, and the fourth has an empty window and two that overlap:
    // events 12 and 25 lie in both and must be added once.
    for (const std::vector<EventRange>& windows : std::vector<std::vector<EventRange>>{{{0, 100}}, {{0, 11}, {11, 100}},
             {{24, 30}, {0, 12}, {12, 24}}, {{0, 26}, {5, 5}, {11, EventRange::open}}}) {
        EXPECT_THAT(store->summariesForPaths({"/a/f", "/missing"}, windows), ElementsAre(Pair("/a/f", whole)));
    }
    // A chunk of 0 must still get to the end, and the size of the chunks must not show in the
    // sums.
    for (const std::uint64_t chunk : {0, 1, 3, 100}) {
        const auto found = store->pathSummaries("/a", {0, 1000}, chunk, nullptr, nullptr);
        EXPECT_FALSE(found.isTruncated);
        EXPECT_EQ(found.paths.size(), 2u); // "/a" itself too
        EXPECT_EQ(found.paths.at("/a/f"), whole);
    }
    // (27, 100] holds just the event at 30, and a path with nothing that counts gets no entry.
    EXPECT_THAT(store->summariesForPaths({"/a/f"}, {{27, 100}}), ElementsAre());
}

TEST_F(PathSummaryTest, OfAFolderCanBeChosenAndStopped)
{
    const auto paths = [](const JournalStore::FolderSummaries& summaries) {
        std::set<std::string> names;
        for (const auto& [path, summary] : summaries.paths)
            names.insert(path);
        return names;
    };
    EXPECT_THAT(
        paths(store->pathSummaries("/", {0, 100}, 5, nullptr, nullptr)), ElementsAre("/a", "/a/f", "/ab/c", "/b"));

    std::vector<std::size_t> counts;
    const auto stopped = store->pathSummaries(
        "/", {9, 100}, 2, [](const PathSummary& summary) { return summary.path != "/a"; },
        [&](std::size_t count) {
            counts.push_back(count);
            return count >= 2;
        });
    // "/a" is turned down by the filter and isn't counted, so the callback sees 1 for "/a/f" and 2
    // for "/b". It stops there, before "/ab/c" with its later event 14.
    EXPECT_TRUE(stopped.isTruncated);
    EXPECT_THAT(paths(stopped), ElementsAre("/a/f", "/b"));
    EXPECT_THAT(counts, ElementsAre(1, 2));

    // No path is found behind 30, so a callback that would stop at once doesn't make the result
    // truncated.
    EXPECT_THAT(store->pathSummaries("/", {30, 100}, 5, nullptr, [](std::size_t) { return true; }).isTruncated, false);
    EXPECT_THAT(store->pathSummaries("/missing", {0, 100}, 5, nullptr, nullptr).paths, ElementsAre());
}

// Rows and meta values of several event stores lie side by side, and the state must pick those of
// the store named by "fsevents_store_uuid", here A.
TEST_F(JournalStoreReadingTest, TheRecordingStateIsThatOfTheCurrentEventStore)
{
    EXPECT_EQ(store->recordingState(), RecordingState());

    ChangeEvent dropped = testEvent(150, "/");
    dropped.rawFlags = 0x4;
    store->append({testEvent(100, "/a"), dropped, testEvent(200, "/a"), testEvent(900, "/a"), testEvent(950, "/a")});
    store->extendCoverage({"/", 0, 100, "A"});
    store->recordHole(300, std::nullopt, "A");
    store->recordHole(300, 400, "B");
    // Events 900 and 950 fall into the spans of B and C, which is why the last event ID expected
    // below is 200 and not 950.
    store->setMetaValue("retired_store_spans", "B:500-930,C:930-1000");
    store->setMetaValue("fsevents_store_uuid", "A");
    // Entries that aren't two numbers are skipped one by one, so 10-20 and 70-80 survive around
    // the damaged ones.
    store->setMetaValue("recorder_gaps", "A|10-20,,30-x,40-50-60,70-80");
    store->setMetaValue("recorder_open_segment", "A|149");

    RecordingState expected;
    expected.storeUUID = "A";
    expected.coverage = {{"/", 0, 100, "A"}};
    expected.holes = {{300, EventRange::open}};
    expected.gaps = {{10, 20}, {70, 80}};
    expected.openSegment = 149;
    expected.lastEventID = 200;
    expected.liveDropped = true;
    EXPECT_EQ(store->recordingState(), expected);

    // The drop at 150 counts when it lies behind the start of the open segment: with 149 it does,
    // with 150 it no longer does.
    store->setMetaValue("recorder_open_segment", "A|150");
    EXPECT_FALSE(store->recordingState().liveDropped);
    store->setMetaValue("recorder_open_segment", "A|");
    // The part before the bar names the store. Gaps noted for B are not those of A, and a segment
    // without a number is no open segment.
    store->setMetaValue("recorder_gaps", "B|10-20");
    EXPECT_EQ(store->recordingState().openSegment, std::nullopt);
    EXPECT_THAT(store->recordingState().gaps, ElementsAre());
}

} // namespace
