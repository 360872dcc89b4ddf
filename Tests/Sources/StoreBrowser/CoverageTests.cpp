/*
 * Checks how change sets and listed backups together decide which backups a location shows, how
 * far each can be trusted, and why the changes of one are unknown. The first tests build a
 * coverage from sets and keys and query it for several folders. The last one adds a scanner's plan
 * and checks that the reason given agrees with whether the gap will close by itself. Nothing is
 * read from disk; the keys are small numbers that double as times.
 */
#include "Sources/Backups/MergedBackupList.h"
#include "Sources/Index/SetNotes.h"
#include "Sources/StoreBrowser/IndexCoverage.h"
#include "Sources/StoreBrowser/UnknownBackups.h"

#include <gmock/gmock.h>

namespace corvane {
namespace {

using testing::ElementsAre;
using Status = ChangeSetRecord::Status;

ChangeSetRecord makeSet(std::string scope, std::int64_t older, std::int64_t newer, Status status = Status::complete,
    std::string_view note = "")
{
    // Complete, exact and current unless a test says otherwise, which is what makes a backup's
    // trust exact. The newer key serves as the ID, so two sets of one test must not end at the
    // same backup.
    ChangeSetRecord set;
    set.id = newer;
    set.scope = std::move(scope);
    set.olderKey = older;
    set.newerKey = newer;
    set.boundary = ChangeSetRecord::Boundary::exact;
    set.rescan = ChangeSetRecord::Rescan::current;
    set.status = status;
    set.note = std::string(note);
    return set;
}

TEST(IndexCoverage, JudgesBackupsByTheSetsThatMeetTheLocation)
{
    // Backup 200 is not listed, and its only set covers /h/Work.
    const IndexCoverage coverage({makeSet("/h", 200, 300), makeSet("/h/Work", 100, 200)}, {100, 300, 400}, {}, {});
    // The set of /h/Work lies inside /h, so the list goes down to 200. For /h/Music just the set
    // of /h counts, and the list ends at 300.
    EXPECT_THAT(coverage.shownKeys({"/h"}), ElementsAre(400, 300, 200));
    EXPECT_THAT(coverage.shownKeys({"/h/Music"}), ElementsAre(400, 300));
    // /hx begins with the same letters but is not inside /h. No set meets it, so the four keys are
    // shown.
    EXPECT_THAT(coverage.shownKeys({"/hx"}), ElementsAre(400, 300, 200, 100));
    // Known for a part of /h only, hence partial; inside /h/Work the same set covers the whole
    // location.
    EXPECT_EQ(coverage.browseBackup(200, {"/h"}), BrowseBackup::forKey(200, BackupTrust::partial, true));
    EXPECT_EQ(coverage.browseBackup(200, {"/h/Work/a"}).trust, BackupTrust::exact);
    EXPECT_EQ(coverage.browseBackup(400, {"/h"}), BrowseBackup::forKey(400));
    // The set is wider than the location, so its entries must be narrowed to /h/Work. In the next
    // check the set lies inside the location and needs no narrowing.
    EXPECT_EQ(coverage.sources(300, {"/h/Work"}).at(0).under, "/h/Work");
    EXPECT_EQ(coverage.sources(200, {"/h"}).at(0).under, std::nullopt);

    // With no listed dates there is nothing to compare with, so a backup is not called thinned.
    // The older end of a set adds no key by itself: 200 is missing.
    const IndexCoverage unlisted({makeSet("/h", 200, 300)}, {}, {100}, {});
    EXPECT_THAT(unlisted.allKeys(), ElementsAre(100, 300));
    EXPECT_FALSE(unlisted.browseBackup(300, {"/h"}).isThinned);
}

TEST(IndexCoverage, ASetSpansTheBackupsOfOtherDestinations)
{
    MergedBackupList list;
    // 200.5 falls on the key 200 too, which stays with the earlier point of b. The destination of
    // 300 is not in the list, so it gets no name.
    list.points = {{{100}, "a"}, {{200}, "b"}, {{200.5}, "a"}, {{300}, "gone"}, {{400}, "a"}};
    list.destinations.resize(2);
    list.destinations[0].id = "a";
    list.destinations[1].id = "b";
    list.destinations[1].volumeName = "Office";
    list.destinationCount = 2;
    list.isMerged = true;
    const IndexCoverage coverage(
        {makeSet("/h", 100, 400)}, {100, 200, 300, 400}, {}, BrowseDestinations::fromList(list));
    EXPECT_THAT(coverage.destinations().names(), ElementsAre(testing::Pair(200, "Office")));
    EXPECT_THAT(coverage.shownKeys({"/h"}), ElementsAre(400, 300, 200));

    // The set from 100 to 400 passes over 200 and 300. Its changes may belong to either, so both
    // point to the set.
    const SpanningSet span{{100, {100}, {}}, {400, {400}, {}}, {{200, {200}, "Office"}, {300, {300}, {}}}};
    const BrowseBackup end = coverage.browseBackup(400, {"/h"});
    EXPECT_EQ(end.span, span);
    // The set itself is exact, but the span lowers the trust. With a single destination there is
    // no span, and the trust is exact again below.
    EXPECT_EQ(end.trust, BackupTrust::estimated);
    EXPECT_EQ(coverage.browseBackup(200, {"/h"}).listedWith, span);
    EXPECT_EQ(coverage.browseBackup(200, {"/h"}).destinationID, "b");
    EXPECT_THAT(UnknownBackups(coverage, coverage.scopes(), {}, {1e9}).reasons(200, nullptr),
        ElementsAre(UnknownReason::inLongerSet));
    EXPECT_EQ(
        coverage.withSingleDestination().browseBackup(400, {"/h"}), BrowseBackup::forKey(400, BackupTrust::exact));
}

TEST(UnknownBackups, TellsWhatTheScannerWillDo)
{
    using enum UnknownReason;
    struct Case {
        const char* name;
        std::optional<ChangeSetRecord> set; // of backup 200
        std::optional<BackfillPlan::Context> scanner;
        std::int64_t destinations;
        std::vector<UnknownReason> reasons;
        bool fillsIn;
    };
    // The clock stands at 1e6, so backup 200 is 999'800 seconds old: beyond a horizon of 1'000 and
    // within one of 2e6.
    const BackfillPlan::Context local{1'000, {"/h"}, true, false};
    const BackfillPlan::Context network{1'000, {"/h"}, false, false};
    const BackfillPlan::Context farHorizon{2e6, {"/h"}, true, false};
    const auto pending = [](std::string_view note) { return makeSet("/h", 100, 200, Status::pending, note); };
    const std::vector<Case> cases = {
        {"no scanner", {}, {}, 1, {notIndexedYet}, false},
        {"old", {}, local, 1, {notScannedYet}, true},
        {"old, on a server", {}, network, 1, {notScannedYet}, false},
        {"within the horizon", {}, farHorizon, 1, {notIndexedYet}, false},
        {"another scope", {}, BackfillPlan::Context{1'000, {"/other"}, true, false}, 1, {notIndexedYet}, false},
        {"two disks", {}, local, 2, {severalDestinations}, false},
        {"two disks, no scanner", {}, {}, 2, {severalDestinations}, false},
        {"no boundary", pending(SetNotes::boundaryUnknown), local, 1, {notScannedYet, notRecorded}, true},
        {"given up", pending(SetNotes::givenUp), local, 1, {notScannedYet, givenUp}, false},
        {"dropped", pending(SetNotes::kernelDrop), local, 1, {hole}, false},
    };
    for (const Case& expected : cases) {
        // The set of 300 keeps /h among the scopes, even in the cases where 200 has no set.
        std::vector<ChangeSetRecord> sets = {makeSet("/h", 200, 300)};
        if (expected.set)
            sets.push_back(*expected.set);
        const IndexCoverage coverage(sets, {100, 200, 300}, {}, {expected.destinations > 1, expected.destinations, {}});
        const UnknownBackups unknown(coverage, coverage.scopes(), expected.scanner, {1e6});
        // The reasons and the forecast are checked together: a backup that was given up still
        // counts as not scanned, yet it will not fill in.
        EXPECT_EQ(unknown.reasons(200, nullptr), expected.reasons) << expected.name;
        EXPECT_EQ(unknown.fillsInByItself(200), expected.fillsIn) << expected.name;
        EXPECT_FALSE(unknown.fillsInByItself(100)) << expected.name; // no backup precedes it
    }
}

} // namespace
} // namespace corvane
