/*
 * Tests a tracker that keeps up with a journal and tells what changed since the last backup.
 * Recording joins an in-memory journal to a map that plays the file system: record() updates both,
 * settle() moves the start of the open segment, and snapshot() hands the current state to a
 * tracker. As the tracker keeps what it learned between snapshots, many tests take several in a
 * row and check that only news is worked on. The last test is about how changes are grouped for
 * display.
 */
#include "Sources/Pending/PendingTracker.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Pending/PendingChanges.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>

using namespace corvane;
using platform::concat;
using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using Kind = ChangeEvent::Kind;

namespace {

const std::string home = "/h";

/// A journal that records, and a tracker of what changed since event 10.
class Recording {
public:
    explicit Recording(std::size_t maxPaths = 100) : tracker(maxPaths)
    {
        // Event 10 lies exactly on the boundary, so the backup has it and it isn't pending.
        journal->append({event(10, "/h/before.txt")});
        journal->switchStore("store", 10);
    }

    ChangeEvent event(std::uint64_t id, std::string path, Kind kind = Kind::modified) const
    {
        ChangeEvent event;
        event.eventID = id;
        event.path = std::move(path);
        event.kind = kind;
        // Time and file ID follow from the event's ID: later events have later times, and each new
        // ID belongs to a different file.
        event.observedAt = {1000 + static_cast<double>(id)};
        event.rawFlags = 0x11000;
        event.fileID = id;
        return event;
    }
    void record(std::uint64_t id, const std::string& path, Kind kind = Kind::modified)
    {
        journal->append({event(id, path, kind)});
        // The inode equals the event's file ID, so what is found at the path fits its latest
        // event. Events appended straight to the journal leave no file here, and their paths count
        // as missing.
        files.insert_or_assign(
            path, containsAny(kind, Kind::removed) ? FileLookup::missing() : FileLookup::found({.inode = id}));
    }
    /// What was recorded up to here is settled.
    void settle(std::uint64_t from, std::uint64_t to)
    {
        journal->extendCoverage({"/", from, to, "store"});
        openSegment = to;
    }

    PendingTracker::SharedSnapshot snapshot(bool lists = true) { return snapshot(tracker, lists); }
    // Takes the tracker as a parameter so that a fresh one can be asked about exactly the same
    // state.
    PendingTracker::SharedSnapshot snapshot(PendingTracker& by, bool lists)
    {
        RecordingState state = journal->recordingState();
        // The fixture, not the journal, says where the open segment begins.
        state.openSegment = openSegment;
        // Reset each time, so the count tells of the latest snapshot alone.
        lookups = 0;
        return by.snapshot({.state = state,
            .boundary = boundary,
            .newest = BrowseBackup::forKey(boundary.backup),
            .clock = clock,
            .journal = *journal,
            .lookup =
                [this](const std::string& path) {
                    ++lookups;
                    const auto found = files.find(path);
                    return found == files.end() ? FileLookup::missing() : found->second;
                },
            .home = home,
            .lists = lists,
            .overrides = overrides});
    }
    /// "/h/a.txt modified"
    std::vector<std::string> changes() { return changes(tracker); }
    std::vector<std::string> changes(PendingTracker& by)
    {
        std::vector<std::string> changes;
        for (const BrowseChange& change : snapshot(by, true)->changes)
            changes.push_back(concat(change.path, " ", caseName(change.kind)));
        // Sorted because the tracker lists the latest change first, while most tests only ask what
        // is listed.
        std::sort(changes.begin(), changes.end());
        return changes;
    }

    std::unique_ptr<JournalStore> journal = JournalStore::openInMemory();
    PendingTracker tracker;
    PendingBoundary boundary{1000, 10, 10};
    EventTimeMap clock;
    // Without a value, no recording is running and only what is settled counts.
    std::optional<std::uint64_t> openSegment = 10;
    std::map<std::string, FileLookup> files;
    FolderOverrides overrides;
    int lookups = 0;
};

} // namespace

TEST(PendingTracker, FollowsWhatIsRecorded)
{
    Recording recording;
    recording.record(11, "/h/a.txt");
    recording.record(12, "/h/b.txt", Kind::created);
    recording.record(13, "/elsewhere.txt");
    EXPECT_THAT(recording.changes(), ElementsAre("/h/a.txt modified", "/h/b.txt added"));
    const auto first = recording.snapshot();
    EXPECT_TRUE(first->isComplete);
    // Compares pointers: the very same snapshot is returned, not an equal one.
    EXPECT_EQ(recording.snapshot(), first) << "nothing happened";

    // Only what is new is looked at, also when the segment was settled meanwhile.
    recording.settle(10, 13);
    recording.record(14, "/h/a.txt", Kind::removed);
    EXPECT_THAT(recording.changes(), ElementsAre("/h/a.txt deleted", "/h/b.txt added"));
    recording.record(15, "/h/c.txt", Kind::created);
    EXPECT_THAT(recording.changes(), ElementsAre("/h/a.txt deleted", "/h/b.txt added", "/h/c.txt added"));
    // The last snapshot looked up /h/c.txt only; what it knew of the other two was kept.
    EXPECT_EQ(recording.lookups, 1);

    // Without an open segment, events after 13 no longer count, so c.txt drops out. a.txt stays
    // because of event 11, and is deleted because the lookup finds nothing there.
    recording.openSegment.reset();
    EXPECT_FALSE(recording.snapshot()->isComplete);
    EXPECT_THAT(recording.changes(), ElementsAre("/h/a.txt deleted", "/h/b.txt added")) << "settled ones alone";

    recording.openSegment = 13;
    // A newer backup at 14 leaves only event 15 pending.
    recording.boundary = PendingBoundary(2000, 14, 14);
    EXPECT_THAT(recording.changes(), ElementsAre("/h/c.txt added"));
}

TEST(PendingTracker, AsksTheBackupForWhatEventsDoNotTell)
{
    Recording recording;
    recording.record(11, "/h/moved.txt", Kind::renamed);
    recording.record(12, "/h/sure.txt");
    // A rename doesn't tell whether the backup had the path, so "modified" is a guess that the
    // tracker wants checked. The plain modification needs no question.
    EXPECT_THAT(recording.changes(), ElementsAre("/h/moved.txt modified", "/h/sure.txt modified"));
    const auto request = recording.tracker.nextFactRequest({5000});
    ASSERT_TRUE(request);
    EXPECT_THAT(request->paths, ElementsAre("/h/moved.txt"));
    EXPECT_FALSE(recording.tracker.nextFactRequest({9000})) << "one at a time";

    PendingTracker::FactRequest old = *request;
    // An answer for another boundary tells nothing about this one: it is discarded, yet it ends
    // the request, so the next can come 300 after the last, at 5300.
    old.boundary.high = 99;
    const BackupStates nothingThere{{"/h/moved.txt", std::nullopt}};
    EXPECT_EQ(recording.tracker.recordFacts(nothingThere, old), 0);
    EXPECT_FALSE(recording.tracker.nextFactRequest({5299}));
    ASSERT_TRUE(recording.tracker.nextFactRequest({5300}));
    // No answer at all records nothing either and leads to the same wait, from 5300 to 5600.
    EXPECT_EQ(recording.tracker.recordFacts(std::nullopt, *request), 0);
    ASSERT_TRUE(recording.tracker.nextFactRequest({5600}));
    // The empty value says that the backup lacks the path, which turns the guess into "added" and
    // leaves nothing to ask.
    EXPECT_EQ(recording.tracker.recordFacts(nothingThere, *request), 1);
    EXPECT_THAT(recording.changes(), ElementsAre("/h/moved.txt added", "/h/sure.txt modified"));
    EXPECT_FALSE(recording.tracker.nextFactRequest({9000}));
}

TEST(PendingTracker, AsksForOthersWhenTheFirstAreNotAnswered)
{
    // The limit lies well above the 6000 paths, so that only the size of a request restricts what
    // is asked.
    Recording recording(20'000);
    std::vector<ChangeEvent> events;
    for (std::uint64_t id = 11; id < 6011; ++id)
        events.push_back(recording.event(id, concat("/h/", 10'000 + id), Kind::renamed));
    recording.journal->append(events);
    recording.snapshot();
    const auto first = recording.tracker.nextFactRequest({0});
    ASSERT_TRUE(first);
    EXPECT_EQ(first->paths.size(), 5000u);
    // An empty answer settles none of the paths. If the next request began with the same ones, the
    // 1000 that didn't fit would have to wait for good.
    recording.tracker.recordFacts(BackupStates(), *first);
    const auto second = recording.tracker.nextFactRequest({300});
    ASSERT_TRUE(second);
    EXPECT_EQ(second->paths.size(), 5000u);
    // The path with the highest number is among them now. With 5000 of 6000 paths, the request
    // also repeats at least 4000 from the first one.
    EXPECT_EQ(second->paths.back(), "/h/16010");
    EXPECT_TRUE(std::is_sorted(second->paths.begin(), second->paths.end()));
}

TEST(PendingTracker, KeepsTheLatestOfTooManyChanges)
{
    Recording recording(2);
    recording.record(11, "/h/old.txt");
    recording.record(12, "/h/.hidden");
    recording.record(13, "/h/a.txt");
    recording.record(14, "/h/b.txt");
    // The second round checks that counting without a list gives the same result when nothing has
    // changed.
    for (int time = 0; time < 2; ++time) {
        const auto counted = recording.snapshot(false);
        // Counts all paths that changed, hidden ones included, and not just those beyond the limit
        // of two.
        EXPECT_EQ(counted->overflow, 4);
        EXPECT_FALSE(counted->isCapped);
        EXPECT_THAT(counted->changes, IsEmpty());
    }
    EXPECT_THAT(recording.changes(), ElementsAre("/h/a.txt modified", "/h/b.txt modified"));
    const auto listed = recording.snapshot();
    EXPECT_EQ(listed->overflow, 4);
    EXPECT_TRUE(listed->isCapped);
    // A snapshot with a list also serves who only wants the count, so no new one is made.
    EXPECT_EQ(recording.snapshot(false), listed);

    // A path that comes in late brings its older events along, whether these are settled or not.
    recording.settle(10, 14);
    recording.snapshot();
    // old.txt had been pushed out of the list. As the latest change it returns and takes the place
    // of a.txt, now the oldest of the three.
    recording.record(15, "/h/old.txt", Kind::removed);
    EXPECT_THAT(recording.changes(), ElementsAre("/h/b.txt modified", "/h/old.txt deleted"));

    // Once b.txt is hidden, it no longer takes one of the two places and a.txt moves up. .hidden
    // may be listed now, but event 12 is older than a.txt's 13.
    recording.overrides.folders["/h/b.txt"] = ChangeVisibility::hidden;
    recording.overrides.files["/h/.hidden"] = ChangeVisibility::shown;
    EXPECT_THAT(recording.changes(), ElementsAre("/h/a.txt modified", "/h/old.txt deleted"));
    EXPECT_EQ(recording.snapshot()->overflow, 4);
}

TEST(PendingTracker, ListsAtOnceWhenTheLimitIsPassed)
{
    Recording recording(2);
    recording.record(11, "/h/a.txt");
    recording.record(12, "/h/b.txt");
    // Two paths just fill the limit. There is no overflow until a third comes, and then it is the
    // full count of three.
    EXPECT_FALSE(recording.snapshot()->overflow);
    recording.settle(10, 12);
    recording.record(13, "/h/c.txt");
    EXPECT_THAT(recording.changes(), ElementsAre("/h/b.txt modified", "/h/c.txt modified"));
    EXPECT_EQ(recording.snapshot()->overflow, 3);
}

// Compares a tracker that followed each step with one that reads the same journal from scratch.
// What the first keeps between snapshots must not show in the result.
TEST(PendingTracker, KnowsTheSameAsOneThatStartsAnew)
{
    // The names below allow six folders with eight files each, 54 paths at most: far too many for
    // 3 and 12, while 100 is never reached.
    for (const std::size_t maxPaths : {3, 12, 100}) {
        Recording recording(maxPaths);
        // A fixed seed for each limit makes a failure come back in the next run of the same build.
        std::mt19937 random(static_cast<std::uint32_t>(maxPaths));
        std::uint64_t last = 10;
        for (int step = 0; step < 1000; ++step) {
            const auto pick = random() % 100;
            const Kind kinds[] = {Kind::created, Kind::modified, Kind::removed, Kind::metadata, Kind::renamed};
            const std::string folder = concat("/h/", random() % 4 ? "" : ".", "folder", random() % 3);
            if (pick < 20 && maxPaths > 50) { // a selection remembers new folders that it dropped since
                recording.record(++last, folder, kinds[random() % 5] | Kind::directory);
            } else if (pick < 70) {
                recording.record(++last, concat(folder, "/", random() % 8), kinds[random() % 5]);
            } else if (pick < 80) {
                // Starts where the last settled part ended, so the coverage has no gaps.
                // openSegment has a value throughout this test.
                recording.settle(*recording.openSegment, last);
            } else if (pick < 82) {
                // A backup that has everything recorded so far, after which nothing is pending.
                recording.boundary = PendingBoundary(static_cast<std::int64_t>(1000 + last), last, last);
            } else if (pick < 85) {
                recording.overrides.files[concat(folder, "/", random() % 8)] = ChangeVisibility::hidden;
            } else if (pick < 90) {
                // Counting in between must not spoil what the tracker knows for the next list.
                recording.snapshot(false);
            } else {
                PendingTracker another(maxPaths);
                ASSERT_EQ(recording.changes(), recording.changes(another)) << maxPaths << " " << step;
            }
        }
    }
}

TEST(PendingTracker, IsIncompleteWhereTheJournalIs)
{
    Recording recording;
    recording.record(11, "/h/a.txt");
    EXPECT_TRUE(recording.snapshot()->isComplete);
    // Something below this folder may have changed without an event of its own, so the list can't
    // be complete.
    recording.record(12, "/h/folder", Kind::mustScan | Kind::directory);
    EXPECT_FALSE(recording.snapshot()->isComplete);
    // The backup now covers event 12 and with it the doubt.
    recording.boundary = PendingBoundary(2000, 12, 12);
    EXPECT_TRUE(recording.snapshot()->isComplete);
    recording.record(20, "/h/a.txt");
    // The hole lies between the boundary at 12 and the newest event, 20, and so within what the
    // list should tell.
    recording.journal->recordHole(14, 16, "store");
    EXPECT_FALSE(recording.snapshot()->isComplete);
}

TEST(PendingTracker, IsNotBlindedByCoverageOfTheFuture)
{
    Recording recording;
    recording.record(11, "/h/a.txt");
    // The coverage ends far beyond the newest event. A tracker that read on from its end would
    // miss event 12.
    recording.journal->extendCoverage({"/", 10, std::uint64_t(1) << 62, "store"});
    EXPECT_THAT(recording.changes(), ElementsAre("/h/a.txt modified"));
    recording.record(12, "/h/b.txt");
    EXPECT_THAT(recording.changes(), ElementsAre("/h/a.txt modified", "/h/b.txt modified"));
}

TEST(PendingTracker, ClassifiesOnlyWhatIsNew)
{
    Recording recording;
    recording.record(11, "/h/b.txt");
    recording.record(12, "/h/.hidden");
    recording.record(13, "/h/a.txt");
    const ChangeClassifier classifier(home, {});
    const auto listed = [&](std::int64_t generation, const ChangeClassifier& by) {
        std::vector<std::string> paths;
        for (const BrowseChange& change : *recording.tracker.pendingChanges(recording.snapshot(), generation, by))
            paths.push_back(change.path + (change.isHidden() ? " hidden" : ""));
        return paths;
    };
    EXPECT_THAT(listed(1, classifier), ElementsAre("/h/a.txt", "/h/.hidden hidden", "/h/b.txt"));

    FolderOverrides all;
    all.folders["/"] = ChangeVisibility::hidden;
    const ChangeClassifier hidesAll(home, all);
    recording.record(14, "/h/b.txt");
    // Under the same generation, earlier results are kept: only b.txt, with its new event, meets
    // the new classifier and moves to the front. Whoever changes the classifier therefore has to
    // pass another generation, as the next line does.
    EXPECT_THAT(listed(1, hidesAll), ElementsAre("/h/b.txt hidden", "/h/a.txt", "/h/.hidden hidden"));
    EXPECT_THAT(listed(2, hidesAll), ElementsAre("/h/b.txt hidden", "/h/a.txt hidden", "/h/.hidden hidden"));
}

TEST(PendingChanges, ListsPackagesAsOneItem)
{
    const auto change = [](std::string path, std::optional<std::string> package = {}) {
        BrowseChange made;
        made.path = std::move(path);
        made.package = std::move(package);
        return made;
    };
    // Three entries belong to the package /P.app, and one of them comes only after /c.
    std::vector<BrowseChange> changes{change("/a"), change("/P.app/1", "/P.app"), change("/P.app/2", "/P.app"),
        change("/c"), change("/P.app", "/P.app"), change("/d"), change("/.h")};
    changes.back().hidden = HiddenReason{HiddenReason::Kind::dotName, "/.h"};
    std::int64_t remaining = 3;
    const auto group = PendingChanges::group(NotBackedUpYet(), BackupTrust::exact, changes, remaining);
    ASSERT_TRUE(group);
    EXPECT_EQ(remaining, 0);
    EXPECT_TRUE(group->isCut);
    // /a, the package and /c use up the three places. The package's three changes take one place
    // together, which makes five changes; /d is cut off, and the hidden /.h is only counted.
    EXPECT_EQ(group->changes().size(), 5u);
    EXPECT_EQ(group->hidden.counts.total(), 1);

    remaining = 3;
    // Without changes there is no group if the trust is estimated, but there is one if it is
    // partial. A hidden change alone is enough for a group and uses up no place.
    EXPECT_FALSE(PendingChanges::group(NotBackedUpYet(), BackupTrust::estimated, {}, remaining));
    EXPECT_TRUE(PendingChanges::group(NotBackedUpYet(), BackupTrust::partial, {}, remaining));
    EXPECT_TRUE(PendingChanges::group(NotBackedUpYet(), BackupTrust::exact, {changes.back()}, remaining));
    EXPECT_EQ(remaining, 3);
}
