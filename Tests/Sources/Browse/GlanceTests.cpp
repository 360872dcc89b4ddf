/*
 * Checks the parts from which a glance is built: the time window and the backups taken into it,
 * the grouping of documents by folder, the sorted sections, and the bars of the tallies. Dates are
 * days of March 2026 in the Berlin time zone, so that windows and bars are counted in calendar
 * days across a clock change. The helpers shorten backups, windows and folder groups to values
 * that can be compared directly. The tally fixture needs its backups added from the oldest to the
 * newest, and keeps them in containers whose elements do not move, because the inputs point to
 * them.
 */
#include "Sources/Browse/Glance/GlanceFolders.h"
#include "Sources/Browse/Glance/GlanceSections.h"
#include "Sources/Browse/Glance/GlanceTallies.h"
#include "Tests/Sources/Browse/Samples.h"

#include <gmock/gmock.h>

#include <deque>

using namespace corvane;
using platform::Calendar;
using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;
using Kind = BrowseChange::Kind;

namespace {

const std::string home = "/Users/a";
const Calendar berlin("Europe/Berlin");

Time at(int day, int hour, int minute = 0)
{
    return berlin.date({2026, 3, day, hour, minute, 0}).value(); // the clocks go forward on the 29th
}

// The key is the date in whole seconds, so two backups within the same second would be the same
// one.
BrowseBackup backup(Time date, bool isThinned = false, BackupTrust trust = BackupTrust::exact)
{
    return BrowseBackup::forKey(date.floorSeconds(), trust, isThinned);
}

GlanceQuery query(Time now)
{
    GlanceQuery query;
    query.now = now;
    query.calendar = berlin;
    return query;
}

// Makes one backup at 9:00 on each given day and asks for the window on the 31st at 12:00. The
// days are given newest first.
GlanceWindow window(const std::vector<int>& days, std::int64_t minimum = 5, std::int64_t maximum = 30)
{
    std::vector<BrowseBackup> backups;
    for (const int day : days)
        backups.push_back(backup(at(day, 9)));
    GlanceQuery query = ::query(at(31, 12));
    query.minimumBackupDays = minimum;
    query.maximumDays = maximum;
    return GlanceBuilder::window(backups, query);
}

const GlanceBuilder::FolderTest noProjects = [](const std::string&) { return false; };

// Gives the folder that stands for each path, in the order of the paths, or an empty text where
// none does. The results are copied into strings, because the views refer to the caller's paths,
// which may end with the calling expression.
std::vector<std::string> group(
    const std::vector<std::string>& paths, std::size_t minimum, const GlanceBuilder::FolderTest& projects = noProjects)
{
    const std::vector<std::string_view> views(paths.begin(), paths.end());
    std::vector<std::string> folders;
    for (const std::string_view folder : GlanceFolders(home, projects).group(views, minimum))
        folders.emplace_back(folder);
    return folders;
}

} // namespace

TEST(GlanceWindow, ReachesBackToOlderBackupsWhereTheWeekHoldsFew)
{
    // Seven calendar days before the 31st at noon is the 24th at noon, although the clock change
    // makes that an hour less than 7 times 24.
    const GlanceWindow usual{at(24, 12), 7};
    EXPECT_EQ(window({}), usual);
    EXPECT_EQ(window({31, 30}), usual);                 // nothing older
    EXPECT_EQ(window({31, 30, 29, 28, 27, 10}), usual); // enough
    EXPECT_EQ(window({31, 30, 20, 10}, 0), usual);
    EXPECT_EQ(window({31, 30, 20, 10}, 5, 0), usual);
    EXPECT_EQ(window({31, 30, 20, 10}, 5, 3), usual); // a cap within the week
    // Three days of the week have a backup and five are wanted, so the window goes on to the 12th
    // and the 11th. It then starts at midnight, and the 11th to the 31st are 21 days, both ends
    // included.
    EXPECT_EQ(window({31, 30, 29, 12, 11, 10}), (GlanceWindow{at(11, 0), 21, true, false}));
    // With too few backups overall, the window ends at the oldest one instead of growing to the
    // maximum.
    EXPECT_EQ(window({31, 30, 10}), (GlanceWindow{at(10, 0), 22, true, false}));
    // The maximum of 15 days cuts the window off at the 17th before the backup of the 10th is
    // reached; the last flag tells that.
    EXPECT_EQ(window({31, 30, 10}, 5, 15), (GlanceWindow{at(17, 0), 15, true, true}));

    // A negative number of days starts the window now instead of in the future.
    GlanceQuery backwards = query(at(31, 12));
    backwards.days = -3;
    EXPECT_EQ(backwards.defaultWindow(), (GlanceWindow{at(31, 12), -3}));
}

TEST(GlanceWindow, TakesRemovedBackupsRightBeforeIt)
{
    const Time since = at(20, 12);
    // Writes each input as its distance from the start of the window in hours, negative before it,
    // followed by the flags that are set.
    const auto told = [&](const std::vector<BrowseBackup>& backups) {
        std::vector<std::string> texts;
        for (const GlanceBackupInput& input : GlanceBuilder::windowBackups(backups, since)) {
            std::string text = std::to_string(static_cast<int>((input.backup.date - since) / 3600));
            text += input.beforeWindow ? " before" : "";
            text += input.incomplete ? " incomplete" : "";
            text += input.previousKept ? " kept" : "";
            texts.push_back(text);
        }
        return texts;
    };
    const BrowseBackup a = backup(since + 7200);
    const BrowseBackup b = backup(since + 3600);
    const auto removed = [&](double hours) { return backup(since - hours * 3600, true); };
    const auto kept = [&](double hours) { return backup(since - hours * 3600); };

    // Without a backup inside the window, there is no bar that the removed ones could complete.
    EXPECT_THAT(told({removed(1), kept(2)}), IsEmpty());
    // Removed backups are taken up to the first kept one. That one is not taken itself, but its
    // date becomes previousKept, even though it lies 30 hours back.
    EXPECT_THAT(
        told({a, b, removed(12), removed(20), kept(30)}), ElementsAre("2", "1", "-12 before", "-20 before kept"));
    // The reach is 24 hours with the limit included: 24 is taken, 25 is not. As the chain stops
    // before a kept backup, the last one taken is incomplete.
    EXPECT_THAT(told({a, b, removed(12), removed(24), removed(25)}),
        ElementsAre("2", "1", "-12 before", "-24 before incomplete"));
    EXPECT_THAT(told({a, b, removed(12)}), ElementsAre("2", "1", "-12 before incomplete"));
    // A kept backup right before the window closes it, so the removed one behind it is of no
    // concern.
    EXPECT_THAT(told({a, b, kept(1), removed(2)}), ElementsAre("2", "1"));
    // The nearest removed backup is too far away to be taken, which leaves the oldest one inside
    // the window incomplete.
    EXPECT_THAT(told({a, b, removed(30), kept(31)}), ElementsAre("2", "1 incomplete"));
    EXPECT_THAT(told({a, b}), ElementsAre("2", "1"));

    std::vector<BrowseBackup> many = {a};
    // All 60 lie within 15 hours, so here it is the number that limits: 48 are taken beside the
    // one in the window.
    for (int index = 1; index <= 60; ++index)
        many.push_back(removed(index * 0.25));
    const auto inputs = GlanceBuilder::windowBackups(many, since);
    EXPECT_EQ(inputs.size(), 49u);
    EXPECT_TRUE(inputs.back().incomplete);
}

TEST(GlanceFolders, EndAtTheHomeFolderAndAtCloudFolders)
{
    const std::string cloud = home + "/Library/CloudStorage";
    const std::string drive = home + "/Library/Mobile Documents/com~apple~CloudDocs";
    GlanceFolders folders(home, noProjects);
    // Each path with the folder at which its grouping ends. /Users/ab shows that names are
    // compared as a whole and not by prefix, and the CloudStorage folder itself still belongs to
    // the home folder, as only the folders in it are roots.
    const std::pair<std::string, std::string> roots[] = {
        {home + "/Documents/a.txt", home},
        {home, "/"},
        {"/Users/ab/x", "/"},
        {cloud + "/Box/a/b.txt", cloud + "/Box"},
        {cloud, home},
        {drive + "/a.txt", drive},
        {drive, drive},
        {home + "/Library/Mobile Documents/other/a.txt", home + "/Library/Mobile Documents/other"},
    };
    for (const auto& [path, root] : roots)
        EXPECT_EQ(folders.root(path), root) << path;

    const std::string source = home + "/Projects/app/src/a.c";
    // The chain runs from the outermost folder to the one that holds the document and leaves out
    // the root, so a document directly in a root has none.
    EXPECT_THAT(
        folders.chain(source), ElementsAre(home + "/Projects", home + "/Projects/app", home + "/Projects/app/src"));
    EXPECT_THAT(folders.chain(home + "/a.txt"), IsEmpty());
    EXPECT_THAT(folders.chain(drive + "/a.txt"), IsEmpty());
    EXPECT_THAT(folders.chain("/opt/x/a.txt"), ElementsAre("/opt", "/opt/x"));
}

TEST(GlanceFolders, TheDeepestFolderWithEnoughDocumentsStandsForThem)
{
    const std::string trip = home + "/Photos/Trip";
    const std::string first = trip + "/Day1";
    // Day1 has four documents and suffices for a minimum of three. That leaves one for Trip, which
    // is too few, so it stays on its own.
    EXPECT_THAT(group({first + "/1", first + "/2", first + "/3", first + "/4", trip + "/5"}, 3),
        ElementsAre(first, first, first, first, ""));
    // Day1 has only two, so its documents pass on to Trip, which reaches three with its own.
    EXPECT_THAT(group({first + "/1", first + "/2", trip + "/5"}, 3), ElementsAre(trip, trip, trip));
    EXPECT_THAT(group({first + "/1", trip + "/Day2/2", trip + "/5"}, 3), ElementsAre(trip, trip, trip));

    // The outermost folder stands for what lies directly in it, the home folder for nothing.
    const std::string desktop = home + "/Desktop";
    EXPECT_THAT(group({desktop + "/1", desktop + "/2", desktop + "/3", desktop + "/x/4"}, 3),
        ElementsAre(desktop, desktop, desktop, ""));
    EXPECT_THAT(group({home + "/1", home + "/2", home + "/3"}, 3), ElementsAre("", "", ""));
}

TEST(GlanceFolders, AProjectStandsForItsDocumentsAndIsAskedForOnce)
{
    const std::string app = home + "/Projects/app";
    std::vector<std::string> asked;
    // Claims that Projects is a project too, to show that the outermost folder is not even asked
    // for.
    const auto projects = [&](const std::string& folder) {
        asked.push_back(folder);
        return folder == app || folder == home + "/Projects";
    };
    // Three documents are below the minimum of 8, but a project stands for them all the same.
    // 4.txt's place in Projects would not help it, since that folder is the outermost; its path is
    // the one left without a folder.
    EXPECT_THAT(group({app + "/a/1", app + "/b/2", app + "/3", home + "/Projects/4"}, 8, projects),
        ElementsAre(app, app, app, ""));
    EXPECT_THAT(asked, ElementsAre(app));
    asked.clear();
    // Two documents are too few for a project, so the test, which may have to read the disk, is
    // not run at all.
    EXPECT_THAT(group({app + "/1", app + "/2"}, 8, projects), ElementsAre("", ""));
    EXPECT_THAT(asked, IsEmpty());
}

TEST(GlanceSection, ListsTheNewestBackupFirstAndThenByName)
{
    const BrowseBackup old = backup(at(1, 9));
    const BrowseBackup newer = backup(at(2, 9));
    // The documents point to these changes. A deque keeps its elements in place when it grows at
    // the end, where a vector could move them.
    std::deque<BrowseChange> changes;
    std::vector<GlanceDocument> documents;
    const auto add = [&](const std::string& path, const BrowseBackup& in, std::int64_t count,
                         std::optional<bool> exists = false) {
        changes.push_back(change(home + path, Kind::deleted));
        documents.push_back({&changes.back(), &in, count, 2, exists, std::nullopt});
    };
    add("/Desktop/file10.txt", newer, 1);
    add("/Desktop/file2.txt", newer, 1);
    add("/P/Trip/b", old, 1);
    add("/P/Trip/a", old, 3);
    add("/P/Trip/c", newer, 2, std::nullopt);
    add("/Alone.txt", old, 1);

    GlanceFolders folders(home, noProjects);
    // Six documents make four rows: two files on the desktop, the folder Trip and Alone.txt. The
    // limit of 3 cuts off Alone.txt, which is in the older backup and therefore last.
    const GlanceSection section = glanceSection(documents, GlanceGrouping::deleted(), 3, folders);
    EXPECT_EQ(section.total, 4);
    EXPECT_TRUE(section.hasMore());
    ASSERT_EQ(section.items.size(), 3u);
    // Numbers in names are compared by value, so file2 comes before file10.
    EXPECT_EQ(section.items[0].id, "deleted|/Users/a/Desktop/file2.txt");
    EXPECT_EQ(section.items[1].id, "deleted|/Users/a/Desktop/file10.txt");
    const GlanceItem& trip = section.items[2];
    EXPECT_EQ(trip.id, "deleted|folder:/Users/a/P/Trip");
    EXPECT_EQ(trip.name(), "Trip");
    // The folder row takes its backup and its change from the newest member, c.
    EXPECT_EQ(trip.backup, newer);
    EXPECT_EQ(trip.change.path, home + "/P/Trip/c");
    // The greatest backup count of the members (1, 3 and 2) is taken, while their change counts of
    // 2 each are added up.
    EXPECT_EQ(trip.backupCount, 3);
    EXPECT_EQ(trip.changeCount, 6);
    // One member whose presence is unknown makes that of the whole row unknown, although the
    // others are known to be gone.
    EXPECT_EQ(trip.existsOnMac, std::nullopt);
    ASSERT_EQ(trip.members.size(), 3u);
    EXPECT_EQ(trip.members[1].change.path, home + "/P/Trip/a");

    Glance glance;
    glance.setSections(section, {});
    // Members are found by their id like rows are. They are sorted as the rows, newest backup
    // first and then by name: c, a, b.
    EXPECT_EQ(glance.item(trip.members[2].id)->change.path, home + "/P/Trip/b");
    EXPECT_EQ(glance.containingItem(trip.members[2].id)->id, trip.id);
    EXPECT_EQ(glance.containingItem(trip.id), nullptr);
    EXPECT_EQ(glance.containingItem(section.items[0].id), nullptr);
    // The three rows and the three members of Trip.
    EXPECT_EQ(glance.allItems().size(), 6u);
    glance.setSections({}, {});
    EXPECT_EQ(glance.item(trip.id), nullptr);
    // A negative limit must not disturb the count of all rows.
    EXPECT_EQ(glanceSection(documents, GlanceGrouping::deleted(), -1, folders).total, 4);
}

TEST(GlanceItem, TellsBetweenWhichBackupsAScannedChangeHappened)
{
    GlanceItem item;
    item.backup = backup({20000});
    item.change.foundByScan = true;
    // A gap of exactly two hours is not worth telling; one second more gives the interval from
    // 12799 to 20000. A folder row has none, whatever its change says.
    item.change.olderBackup = backup({20000 - 7200});
    EXPECT_FALSE(item.interval());
    item.change.olderBackup = backup({20000 - 7201});
    EXPECT_EQ(item.interval(), (GlanceItem::Interval{{12799}, {20000}}));
    item.folder = "/a";
    EXPECT_FALSE(item.interval());
}

namespace {

// Builds the bars from hand-made changes. The tests may alter backups_.front() after add(), since
// the input points to that same backup.
class Tallies : public testing::Test {
protected:
    /// Oldest first. "a" was added, "m" modified, "d" deleted: {"d /x"}; "m*12 /x" are twelve documents in /x.
    void add(const BrowseBackup& backup, const std::vector<std::pair<std::string, Kind>>& changes)
    {
        // Both lists are kept newest first, hence the insertion at the front. A deque leaves its
        // other elements in place then, so the pointers of earlier inputs stay valid.
        backups_.emplace_front().backup = backup;
        GlanceTallyInput input{&backups_.front(), {}};
        // The path is stored in paths_ first, so that it outlives the list of changes given by the
        // caller.
        for (const auto& [path, kind] : changes)
            input.changes.note(paths_.emplace_back(home + path), kind);
        inputs_.insert(inputs_.begin(), std::move(input));
    }

    /// "changed-deleted" of each bar, with what else it tells.
    std::vector<std::string> bars(std::optional<Time> startDay = std::nullopt)
    {
        std::vector<std::string> texts;
        for (const GlanceBackupTally& tally : tallies(startDay)) {
            std::string text = std::to_string(tally.changed) + "-" + std::to_string(tally.deleted);
            text += tally.folded > 0 ? " folded " + std::to_string(tally.folded) : "";
            text += tally.backups > 1 ? " backups " + std::to_string(tally.backups) : "";
            text += !tally.isKnown ? " unknown" : tally.isPartial ? " partial" : "";
            texts.push_back(text);
        }
        return texts;
    }
    // Computes the bars afresh on each call, so changes made to the backups or the moves in
    // between take effect.
    std::vector<GlanceBackupTally> tallies(std::optional<Time> startDay = std::nullopt)
    {
        GlanceFolders folders(home, noProjects);
        return glanceTallies(inputs_, moved_, folders, startDay, berlin);
    }

    std::deque<std::string> paths_;
    std::deque<GlanceBackupInput> backups_;
    std::vector<GlanceTallyInput> inputs_;
    MovedDocuments moved_;
};

} // namespace

TEST_F(Tallies, WhatCameAndWentCountsNowhere)
{
    // gone.txt's counterpart here, /gone, was added and deleted within one bar and cancels out. /x
    // ends as deleted and /y as added, which gives "1-1".
    add(backup(at(1, 9)), {{"/gone", Kind::added}, {"/gone", Kind::deleted}, {"/x", Kind::modified},
                              {"/x", Kind::deleted}, {"/y", Kind::added}, {"/moved", Kind::deleted}});
    // The move has the date of this backup and so explains the deletion of /moved. One from an
    // hour earlier no longer does, and the deletion counts.
    moved_[paths_.emplace_back(home + "/moved")] = at(1, 9);
    EXPECT_THAT(bars(), ElementsAre("1-1"));
    moved_.begin()->second = at(1, 8);
    EXPECT_THAT(bars(), ElementsAre("1-2"));
}

TEST_F(Tallies, RemovedBackupsCountWithTheNextOneThatIsKept)
{
    add(backup(at(1, 7), true), {{"/x", Kind::deleted}, {"/n", Kind::added}});
    backups_.front().previousKept = at(1, 6);
    add(backup(at(1, 8), true), {{"/y", Kind::modified}});
    add(backup(at(1, 9)), {{"/x", Kind::added}, {"/n", Kind::deleted}});
    add(backup(at(1, 10), true), {{"/y", Kind::modified}});
    add(backup(at(1, 11), true), {});
    // The first bar joins 7:00 and 8:00 with 9:00: /x was deleted and came back, so it is changed,
    // /y is changed, and /n cancels out. No kept backup follows 10:00 and 11:00, so each of these
    // keeps a bar of its own.
    EXPECT_THAT(bars(), ElementsAre("2-0 folded 2", "1-0", "0-0"));
    // The bar has the date of its kept backup, but begins at the kept one before the removed ones.
    EXPECT_EQ(tallies().front().since, at(1, 6));
    EXPECT_EQ(tallies().front().date(), at(1, 9));
    EXPECT_FALSE(tallies()[1].since);
}

TEST_F(Tallies, EarlierDaysMakeOneBarEach)
{
    for (const int hour : {1, 9, 23})
        add(backup(at(28, hour)), {{"/" + std::to_string(hour), Kind::modified}});
    add(backup(at(29, 4)), {});
    add(backup(at(30, 1)), {});
    add(backup(at(30, 2)), {});
    // Days before the start day are joined: the 28th has three backups in one bar, the 29th a
    // single one. From the 30th on, each backup has its own bar, and without a start day all six
    // do.
    EXPECT_THAT(bars(at(30, 0)), ElementsAre("3-0 backups 3", "0-0", "0-0", "0-0"));
    EXPECT_EQ(bars().size(), 6u);
}

TEST_F(Tallies, ABarIsAsKnownAsItsBackups)
{
    add(backup(at(1, 8), true, BackupTrust::unknown), {});
    add(backup(at(1, 9), false, BackupTrust::unknown), {});
    add(backup(at(1, 10), true, BackupTrust::unknown), {});
    add(backup(at(1, 11)), {});
    add(backup(at(1, 12)), {});
    backups_.front().incomplete = true;
    add(backup(at(1, 13)), {});
    // If all backups of a bar are unknown, so is the bar. The exact backup of 11:00 together with
    // the unknown one of 10:00 is partly known, as is the one of 12:00, which is marked
    // incomplete.
    EXPECT_THAT(bars(), ElementsAre("0-0 folded 1 unknown", "0-0 folded 1 partial", "0-0 partial", "0-0"));
}

TEST_F(Tallies, CountRowsAsTheListsShowThem)
{
    std::vector<std::pair<std::string, Kind>> changes;
    for (int index = 0; index < 12; ++index)
        changes.push_back({"/Documents/Reports/" + std::to_string(index), Kind::modified});
    for (int index = 0; index < 7; ++index)
        changes.push_back({"/Documents/Letters/" + std::to_string(index), Kind::added});
    for (int index = 0; index < 3; ++index)
        changes.push_back({"/Documents/Old/" + std::to_string(index), Kind::deleted});
    add(backup(at(1, 9)), changes);
    const GlanceBackupTally tally = tallies().front();
    // The 12 reports fold into one row, the 7 letters are too few and count singly: 1 + 7 = 8.
    // Deletions fold sooner, as three in Old already make one row.
    EXPECT_EQ(tally.changed, 8);
    EXPECT_EQ(tally.deleted, 1);
    // Rows that are not among the named folders: 8 - 1 = 7 changed and 1 - 1 = 0 deleted.
    EXPECT_EQ(tally.unlistedCount(), 7);
    EXPECT_EQ(tally.unlistedDeletedCount(), 0);
    EXPECT_THAT(tally.folders, ElementsAre(GlanceFolderTally{home + "/Documents/Reports", 12, false},
                                   GlanceFolderTally{home + "/Documents/Old", 3, true}));
}
