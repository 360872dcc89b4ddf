/*
 * Checks how the browser turns recorded change sets into groups, levels, reasons and a glance.
 * Each test fills the index through the fixture's helpers, then asks the browser and compares its
 * answer, often as short texts from describe(). Groups come newest backup first. An event's number
 * also serves as its time; numbers such as 110 or 150 belong to backup 1, while 210 or 250 come
 * after it. As the browser remembers what it read, several tests ask again after the index, the
 * clock or a folder's flags have changed.
 */
#include "Sources/Index/SetNotes.h"
#include "Tests/Sources/StoreBrowser/BrowserTest.h"

namespace corvane {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using ListingTest = BrowserTest;

TEST_F(ListingTest, ListsShownChangesInNameOrderAndFoldsPackagesAndHiddenOnes)
{
    // The move with one visible end is shown, under .store/seen.txt. The other has both ends
    // hidden and is only counted, which with .cache/x makes "hidden 2". Tool.app folds three
    // entries, its own and two inside it, whereas Lone.app has just its own and stays a plain row.
    backUp(1,
        {added("b10.txt"), added("B2.txt"), removed("a.txt"), entry("meta.txt", Change::metadata), added(".cache/x"),
            moved("seen.txt", ".store/seen.txt"), moved(".one/y", ".two/y"), added("Tool.app/a"),
            modified("Tool.app/b"), entry("Tool.app", Change::modified, true), entry("Lone.app", Change::added, true)});
    // An empty set means that nothing changed, so backup 2 gets no group and the two groups below
    // are those of 3 and 1.
    backUp(2, {});
    backUp(3, {modified(".cache/x")});

    // Names sort without regard to case and with numbers by value, so B2 precedes b10. Metadata
    // changes are left out unless asked for.
    EXPECT_THAT(describe(browser.changes({})),
        ElementsAre(Texts{"hidden 1"}, Texts{"added .store/seen.txt", "deleted a.txt", "added B2.txt", "added b10.txt",
                                           "added Lone.app", "package Tool.app 3", "hidden 2"}));
    // None of the hidden changes is a deletion, so their counts vanish, and with them the whole
    // group of backup 3.
    EXPECT_THAT(describe(browser.changes({.filter = ChangeFilter::deleted, .overrides = {}})),
        ElementsAre(Texts{"deleted a.txt"}));
    EXPECT_THAT(describe(browser.changes({.includeMetadata = true, .overrides = {}}))[1],
        testing::Contains("metadata meta.txt"));
    EXPECT_THAT(describe(browser.changes({.location = path("Tool.app"), .overrides = {}})),
        ElementsAre(Texts{"package Tool.app 3"}));
    EXPECT_TRUE(browser.changes({.filter = ChangeFilter::lastCopyAtRisk, .overrides = {}}).isEmpty());

    const BrowseChange change = browser.changes({}).groups[1].changes()[1];
    EXPECT_EQ(change.backupID, key(1));
    EXPECT_EQ(change.olderBackup->id, key(0));
    EXPECT_THAT(browser.locations(), ElementsAre(BrowseLocation{home, "Home"}));
}

TEST_F(ListingTest, KeepsToItsLimits)
{
    backUp(1, many("a", 2));
    backUp(2, many("b", 2));
    backUp(3, {added(".hidden")});
    struct Case {
        std::int64_t rows, backups;
        std::vector<Texts> groups;
        bool isTruncated;
        std::int64_t olderBackups;
    };
    const Texts second = {"added b1000.txt", "added b1001.txt"};
    // Only change rows use up the limit, not the hidden counts or the cut mark. With 3 rows,
    // backup 2 takes two and backup 1 is cut after one; with 4 everything fits. A limit of -1
    // lists no change at all. A listing that was cut reports no older backups, even where the
    // backup limit of 2 leaves one out.
    const std::vector<Case> cases = {
        {10, 0, {}, false, 3},
        {10, 2, {{"hidden 1"}, second}, false, 1},
        {-1, 2, {{"hidden 1"}, {"cut"}}, true, 0},
        {2, 3, {{"hidden 1"}, second, {"cut"}}, true, 0},
        {3, 3, {{"hidden 1"}, second, {"added a1000.txt", "cut"}}, true, 0},
        {4, 3, {{"hidden 1"}, second, {"added a1000.txt", "added a1001.txt"}}, false, 0},
    };
    for (const Case& expected : cases) {
        SCOPED_TRACE(platform::concat(expected.rows, " rows, ", expected.backups, " backups"));
        const ChangeListing listing = browser.changes(limitedTo(expected.rows, expected.backups));
        EXPECT_EQ(describe(listing), expected.groups);
        EXPECT_EQ(listing.isTruncated, expected.isTruncated);
        EXPECT_EQ(listing.olderBackups, expected.olderBackups);
    }
}

TEST_F(ListingTest, ReadsNeitherBackupsBeyondItsEndNorTheSameOnesAgain)
{
    backUp(1, many("old", 3));
    backUp(2, many("new", 3));
    Texts looked;
    files->onFlags = [&](const std::string& file) { looked.push_back(name(file)); };
    const ChangeListing first = browser.changes(limitedTo(2));
    // Each new file is asked about once, in no fixed order. Had backup 1 been read as well, the
    // old names would be here too.
    EXPECT_THAT(looked, testing::UnorderedElementsAre("new1000.txt", "new1001.txt", "new1002.txt"));

    // With the entries gone from the index, an equal second answer has to come from memory.
    damage("DELETE FROM change_entries");
    EXPECT_EQ(browser.changes(limitedTo(2)), first);
}

TEST_F(ListingTest, FollowsRebuiltSetsOverridesAndFolderFlags)
{
    write("Work/a.txt");
    backUp(1, {added("Work/a.txt")});
    EXPECT_THAT(describe(browser.changes({})), ElementsAre(Texts{"added Work/a.txt"}));
    // Replaces the set of backup 1, so what the browser remembers of the first one must not be
    // used again.
    backUp(1, {modified("Work/a.txt")});
    EXPECT_THAT(describe(browser.changes({})), ElementsAre(Texts{"modified Work/a.txt"}));

    // Overrides hold for one query only: the plain query after it shows the file again, and
    // visibilityResets() stays at 0. Changing the folder's flag on disk is what raises it.
    ChangeQuery hiding;
    hiding.overrides.setFolderSetting(path("Work"), ChangeVisibility::hidden);
    EXPECT_THAT(describe(browser.changes(hiding)), ElementsAre(Texts{"hidden 1"}));
    EXPECT_THAT(describe(browser.changes({})), ElementsAre(Texts{"modified Work/a.txt"}));

    EXPECT_EQ(browser.visibilityResets(), 0);
    platform::files::setFlags(path("Work"), platform::files::hiddenFlag);
    EXPECT_THAT(describe(browser.changes({})), ElementsAre(Texts{"hidden 1"}));
    EXPECT_EQ(browser.visibilityResets(), 1);
}

TEST_F(ListingTest, MergesTheSetsOfNestedScopes)
{
    // Both sets tell of Work/.old/a.txt. The home folder's entry is only a guess, so the certain
    // move in the set of Work replaces it, and the file is listed once. It is shown in spite of
    // .old because the move has a visible end.
    ChangeEntry guess = modified("Work/.old/a.txt");
    guess.certain = false;
    backUp(1, {guess, added("b.txt")});
    ChangeSetRecord inner = setFor(1);
    inner.scope = path("Work");
    index.replaceSet(inner, {moved("Work/a.txt", "Work/.old/a.txt")});

    EXPECT_THAT(describe(browser.changes({})), ElementsAre(Texts{"added b.txt", "added Work/.old/a.txt"}));
    EXPECT_THAT(describe(browser.changes({.location = path("Work"), .overrides = {}})),
        ElementsAre(Texts{"added Work/.old/a.txt"}));
}

TEST_F(ListingTest, LevelsListOneSideOfOneFolder)
{
    std::vector<ChangeEntry> entries = many(".cache/x", 9);
    entries.insert(entries.end(), {added(".profile"), added("Tool.app/a"), added("Tool.app/b"), added("plain.txt")});
    backUp(1, entries);
    record(150, "Tool.app/a", ChangeEvent::Kind::created);
    const ChangeGroup::Header header = browser.changes({}).groups.at(0).header;

    const ChangeLevel top = browser.hiddenLevel(header, {}, std::nullopt, 10);
    EXPECT_THAT(describe(top), ElementsAre(".cache/", ".profile"));
    EXPECT_EQ(top.rows[0].id(), "bg:" + path(".cache"));
    const ChangeLevel cut = browser.hiddenLevel(header, {}, path(".cache"), 2);
    EXPECT_THAT(describe(cut), ElementsAre(".cache/x1000.txt", ".cache/x1001.txt"));
    // Nine files less the two listed leave 7. A negative limit lists none and so leaves all 9.
    EXPECT_EQ(cut.moreChanges, 7);
    EXPECT_EQ(browser.hiddenLevel(header, {}, path(".cache"), -5).moreChanges, 9);

    // A level opens the package that the listing keeps folded. A folder elsewhere, or outside the
    // query's location, gives no rows rather than an error.
    const ChangeLevel package = browser.level(header, {}, path("Tool.app"), 10);
    EXPECT_THAT(describe(package), ElementsAre("Tool.app/a", "Tool.app/b"));
    EXPECT_EQ(package.rows[0].change()->changedAt, platform::Time{150});
    EXPECT_THAT(browser.level(header, {}, "/elsewhere", 10).rows, IsEmpty());
    EXPECT_THAT(
        browser.level(header, {.location = path("Other"), .overrides = {}}, path("Tool.app"), 10).rows, IsEmpty());
}

TEST_F(ListingTest, DatesChangesFromTheJournalAsSoonAsItCan)
{
    // The last live event up to the backup gives the time: 120, not 110 and not 250. The replayed
    // event yields no time until the samples below enclose it.
    record(110, "live.txt", ChangeEvent::Kind::modified);
    record(120, "live.txt", ChangeEvent::Kind::modified);
    record(150, "replayed.txt", ChangeEvent::Kind::modified, ChangeEvent::Source::history);
    record(250, "live.txt", ChangeEvent::Kind::metadata); // after the backup
    backUp(1, {modified("live.txt"), modified("replayed.txt")});
    index.write({{1000}, 100, eventStore});
    const auto changes = [&] { return browser.changes({}).groups.back().changes(); };
    EXPECT_EQ(changes()[0].changedAt, platform::Time{120});
    EXPECT_FALSE(changes()[0].changedAtIsApproximate);
    EXPECT_EQ(changes()[1].changedAt, std::nullopt);

    // A sample pairs a time with the event number reached by then. Between 100 at 1000 and 200 at
    // 1100, event 150 lies halfway, hence 1050, marked as approximate. The earlier answer without
    // a date must not stick.
    index.write({{1100}, 200, eventStore});
    EXPECT_EQ(changes()[1].changedAt, platform::Time{1050});
    EXPECT_TRUE(changes()[1].changedAtIsApproximate);
}

TEST_F(ListingTest, DoesNotDateChangesByTheEventsOfAnotherEventStore)
{
    record(110, "a.txt", ChangeEvent::Kind::modified);
    backUp(1, {modified("a.txt")});
    BackupPoint foreign = point(1);
    // Event numbers can be compared only within one event store, so event 110 says nothing about
    // this backup although its number would fit.
    foreign.fsEventStoreUUID = "other";
    index.saveBackup(foreign);
    EXPECT_EQ(browser.changes({}).groups.back().changes().at(0).changedAt, std::nullopt);
}

TEST_F(ListingTest, FoldsUnknownBackupsAndSaysWhy)
{
    backUp(1, {added("a.txt")});
    addBackup(2);
    addBackup(3);
    // Backup 2 has no set at all and backup 3 a pending one with a note. Both fold into a single
    // group, which keeps the reasons of both.
    ChangeSetRecord dropped = setFor(3);
    dropped.status = ChangeSetRecord::Status::pending;
    dropped.note = std::string(SetNotes::kernelDrop);
    index.replaceSet(dropped, {});
    backUp(4, {added("b.txt")});

    ChangeGroup unknown = browser.changes({}).groups.at(1);
    EXPECT_EQ(std::get<UnindexedBackups>(unknown.header).count, 2);
    EXPECT_THAT(unknown.unknownReasons, ElementsAre(UnknownReason::hole, UnknownReason::notIndexedYet));

    // The scanner's context arrives after the store was opened.
    browser.setBackfill([&] { return BackfillPlan::Context{60, {home}, true, false}; });
    clockOffset = date(5) - platform::Time::now();
    // The context alone changes the reason of backup 2 from notIndexedYet to notScannedYet, so the
    // remembered group must not be reused.
    unknown = browser.changes({}).groups.at(1);
    EXPECT_THAT(unknown.unknownReasons, ElementsAre(UnknownReason::notScannedYet, UnknownReason::hole));
    EXPECT_EQ(browser.glance({.now = date(5), .overrides = {}}).fillsInByItself, std::set{key(2)});
}

TEST_F(ListingTest, FindsTheFirstOlderBackupWithAnyChange)
{
    backUp(1, {added(".hidden")});
    backUp(2, {});
    addBackup(3);
    backUp(4, many("a", 5));
    backUp(5, many("b", 2));

    // Backup 3 is unknown and 2 unchanged, so both are passed over; backup 1 counts although its
    // one change is hidden. The totals start at the newest backup, not at the date given: 5
    // backups, and 2 + 5 = 7 shown changes before the target.
    const auto target = browser.olderChanges(date(4), {});
    ASSERT_TRUE(target);
    EXPECT_EQ(target->backup.id, key(1));
    EXPECT_EQ(target->backupsThrough, 5);
    EXPECT_EQ(target->shownBefore, 7);
    EXPECT_EQ(browser.olderChanges(date(1), {}), std::nullopt);
}

TEST_F(ListingTest, AtAGlanceHasDocumentsWithTheirTimes)
{
    record(150, "Documents/gone.txt", ChangeEvent::Kind::removed);
    backUp(1, {removed("Documents/gone.txt"), modified("Documents/kept.txt"), added(".cache/a")});
    // Created after the backup, so it counts as pending and not among the changed ones.
    write("Documents/new.txt");
    record(210, "Documents/new.txt", ChangeEvent::Kind::created);

    const Glance glance = browser.glance({.now = date(2), .overrides = {}});
    ASSERT_EQ(glance.deleted().items.size(), 1u);
    EXPECT_EQ(glance.item(glance.deleted().items[0].id)->change.changedAt, platform::Time{150});
    EXPECT_EQ(glance.changed().total, 1);
    EXPECT_EQ(glance.hidden, 1);
    EXPECT_EQ(glance.pending, GlancePending{.documents = 1});
}

} // namespace
} // namespace corvane
