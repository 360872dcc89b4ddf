/*
 * Checks how a change list becomes rows and what stays selected when the list changes. Helpers
 * build groups in memory; ChangeRows flattens a group into rows with string ids, and
 * BrowserSelection takes and returns those same ids. Packages and the Hidden section start with a
 * count but no rows and get their rows through insertLevel, so whether a level is loaded decides
 * much of what is expected. The group of backup 20 is the common sample, and several tests alter a
 * copy of it.
 */
#include "CorvaneAppModel/BrowserSelection.h"
#include "Tests/CorvaneAppModel/MadeUpChanges.h"

#include <gmock/gmock.h>

namespace corvane {
namespace {

using namespace madeUp;
using BrowserSelection::Selection;
using ChangeRows::OpenRows;
using Kind = ChangeRows::Row::Kind;
using testing::ElementsAre;

FolderRow package(const std::string& path, std::int64_t changed)
{
    return {.id = "pkg:" + path, .path = path, .counts = {.changed = changed}, .isPackage = true};
}

// The parameters run from old to new, but the stretch takes its newest backup first. Its count is
// fixed at 3, which fits a stretch such as 3 to 5.
ChangeGroup unindexed(std::int64_t oldest, std::int64_t newest)
{
    return {UnindexedBackups{BrowseBackup::forKey(newest), BrowseBackup::forKey(oldest), 3}, BackupTrust::unknown};
}

/// Backup 20: a folder of twelve changes, a single change, a package and two hidden changes.
ChangeGroup mixedGroup()
{
    // Twelve changes are enough for the list to gather them in one folder row, b20|mine:/h/Many,
    // while the lone /h/note keeps a row of its own.
    std::vector<BrowseChange> changes = changesIn(20, "/h/Many", 12);
    changes.push_back(change(20, "/h/note"));
    // The two hidden changes exist only as a count; a test that needs their rows inserts them.
    return group(20, std::move(changes), 2, {package("/h/z.app", 3)});
}

/// The ids, indented by their depth.
std::vector<std::string> outline(const std::vector<ChangeRows::Row>& rows)
{
    std::vector<std::string> lines;
    for (const ChangeRows::Row& row : rows)
        lines.push_back(std::string(static_cast<std::size_t>(row.depth), ' ') + row.id);
    return lines;
}

TEST(ChangeRowsTest, AnOpenLevelShowsANoteOrItsRowsAndALink)
{
    ChangeGroup mixed = mixedGroup();
    // Both levels are open but not loaded, so each shows a note one step deeper in place of rows.
    const OpenRows open = {"b20|pkg:/h/z.app", "b20|hidden"};
    EXPECT_THAT(
        outline(ChangeRows::rows(mixed, open)), ElementsAre("b20|mine:/h/Many", "20:/h/note", "b20|pkg:/h/z.app",
                                                    " b20|pkg:/h/z.app|note", "b20|hidden", " b20|hidden|note"));

    // One of the two hidden changes is loaded and one is left, so a link with count 1 follows the
    // row.
    mixed.hidden.insertLevel({{hiddenChange(20, "/h/.a")}, 1}, std::nullopt);
    const auto loaded = ChangeRows::rows(mixed, {"b20|hidden"});
    EXPECT_THAT(outline(loaded), ElementsAre("b20|mine:/h/Many", "20:/h/note", "b20|pkg:/h/z.app", "b20|hidden",
                                     " 20:/h/.a", " b20|hidden|more"));
    EXPECT_EQ(loaded.back().count, 1);

    // Without the error there were six rows. The loaded change and its link give way to a single
    // error row, which makes five.
    const auto failed = ChangeRows::rows(mixed, {"b20|hidden"}, {{"b20|hidden", "busy"}});
    EXPECT_EQ(failed.size(), 5u); // the error replaces the loaded rows
    EXPECT_EQ(failed.back().error, "busy");
}

TEST(ChangeRowsTest, InACutGroupOnlyPackagesHaveExactCounts)
{
    ChangeGroup mixed = mixedGroup();
    // The count of /h/Many comes from the listed changes, so in a cut group it is only a lower
    // bound. The package brings its own count and stays exact, as does the folder inside it.
    mixed.isCut = true;
    mixed.insertLevel({{FolderRow{.id = "pkg:/h/z.app/in", .path = "/h/z.app/in"}}}, "/h/z.app");
    std::map<std::string, bool> atLeast;
    for (const ChangeRows::Row& row : ChangeRows::rows(mixed, {"b20|pkg:/h/z.app"})) {
        if (row.folder)
            atLeast[row.folder->path] = row.atLeast;
    }
    EXPECT_EQ(atLeast, (std::map<std::string, bool>{{"/h/Many", true}, {"/h/z.app", false}, {"/h/z.app/in", false}}));
    // The id of a folder inside a package must lead back to that package, since that is where its
    // level is stored.
    EXPECT_EQ(ChangeRows::target("b20|pkg:/h/z.app/in", {mixed}),
        (ChangeRows::Target{.path = "/h/z.app/in", .isFolder = true, .package = "/h/z.app"}));
}

TEST(ChangeRowsTest, NamesThatEndLikeLinksAreOrdinaryFilesAndFolders)
{
    // The ids of these rows end in |note and |more like those of notes and links, so the ending
    // alone must not decide what a row is.
    std::vector<BrowseChange> changes = changesIn(20, "/h/a|note", 12);
    changes.push_back(change(20, "/h/plan|more"));
    const ChangeListing listing{{group(20, changes)}};

    const auto rows = ChangeRows::rows(listing.groups[0], {});
    ASSERT_EQ(rows.size(), 2u);
    EXPECT_TRUE(rows[0].isExpandable());
    EXPECT_EQ(rows[1].kind, Kind::change);
    EXPECT_EQ(BrowserSelection::level(rows[0].id, listing.groups).value().folder, "/h/a|note");
    const auto selected =
        BrowserSelection::resolve(rows[1].id, BrowserSection::filter(ChangeFilter::all), nullptr, nullptr, &listing);
    EXPECT_EQ(selected.value().change, changes.back());
}

TEST(BrowserSelectionTest, ASelectionSurvivesANewListingAsNearlyAsItCan)
{
    // A backup listed with a spanning set is selected as inner:b15. Backup 10 has no such set, so
    // inner:b10 finds nothing.
    ChangeGroup inner = group(15);
    std::get<BrowseBackup>(inner.header).listedWith = SpanningSet();
    const ChangeListing listing{
        {group(pending, {change(pending, "/h/draft")}), mixedGroup(), inner, group(10, {change(10, "/h/old")})}};
    // The files are numbered from 100000, so this is the fourth of twelve. It has a row only while
    // its folder is open.
    const std::string first = "pending:/h/draft", folder = "b20|mine:/h/Many", inFolder = "20:/h/Many/file 100003";

    // The fallback goes from near to far: the same row, the same path in the newest backup if it
    // was pending, then the closed folder, package or Hidden row that would contain it, and at
    // last the first row. /h/z.app2 begins like the package but is not inside it, so it falls to
    // Hidden. Backup 10 has no hidden changes, so its lost path goes to the first row.
    const struct {
        const char* name;
        Selection before;
        OpenRows open;
        Selection after;
    } cases[] = {
        {"nothing selected", std::nullopt, {}, first},
        {"still listed", "10:/h/old", {}, "10:/h/old"},
        {"a folder row", folder, {}, folder},
        {"in an open folder", inFolder, {folder}, inFolder},
        {"in a closed folder", inFolder, {}, folder},
        {"just backed up", "pending:/h/note", {}, "20:/h/note"},
        {"just backed up, into a closed folder", "pending:/h/Many/file 100003", {}, folder},
        {"only an older backup lists the pending path", "pending:/h/old", {}, first},
        {"in a package that is not loaded", "20:/h/z.app/Info", {}, "b20|pkg:/h/z.app"},
        {"the package's own change", "20:/h/z.app", {}, "b20|pkg:/h/z.app"},
        {"beside the package, so hidden now", "20:/h/z.app2", {}, "b20|hidden"},
        {"a hidden folder's row that is gone", "b20|bg:/h/.cache", {"b20|hidden"}, "b20|hidden"},
        {"gone from a group without hidden changes", "10:/h/gone", {}, first},
        {"the Hidden row of a group that has no hidden changes any more", "b10|hidden", {}, first},
        {"the note of an open level", "b20|hidden|note", {"b20|hidden"}, "b20|hidden|note"},
        {"a backup inside a stretch", "inner:b15", {}, "inner:b15"},
        {"no longer inside a stretch", "inner:b10", {}, first},
    };
    for (const auto& each : cases)
        EXPECT_EQ(BrowserSelection::keptAfterListing(listing, each.before, each.open), each.after) << each.name;
    // An empty listing has no first row to fall back on.
    EXPECT_EQ(BrowserSelection::keptAfterListing({}, "10:/h/old", {}), std::nullopt);
}

TEST(BrowserSelectionTest, ASelectedLinkGivesWayToTheRowsThatItBrings)
{
    const OpenRows open = {"b20|hidden"};
    // Builds the list as it stands before or after a link was followed. The first number says how
    // many hidden rows are loaded, the second how many the Hidden link still stands for; the last
    // does the same for the link to older backups.
    const auto listing = [](int hidden, std::int64_t more, std::vector<std::int64_t> older, std::int64_t olderBackups) {
        ChangeGroup mixed = mixedGroup();
        std::vector<ChangeListRow> rows;
        for (int number = 0; number < hidden; ++number)
            rows.emplace_back(hiddenChange(20, "/h/." + std::to_string(number)));
        mixed.hidden.insertLevel({std::move(rows), more}, std::nullopt);
        ChangeListing made{{mixed}, false, olderBackups};
        for (const std::int64_t backup : older)
            made.groups.push_back(group(backup, {change(backup, "/h/old")}));
        return made;
    };
    const ChangeListing before = listing(2, 5, {10}, 3);
    const auto after = [&](const std::string& link, const ChangeListing& next) {
        return BrowserSelection::rowInPlaceOfLink(link, before, next, open);
    };
    const std::string older = ChangeRows::olderBackupsID, hidden = "b20|hidden|more";
    // Backup 10 was listed before, so the first new group is 9 and its first row takes the link's
    // place.
    EXPECT_EQ(after(older, listing(2, 5, {10, 9, 8}, 1)), "9:/h/old");
    EXPECT_EQ(after(older, before), older);
    EXPECT_EQ(after(older, listing(2, 5, {10}, 0)), "10:/h/old") << "the rest had no changes";
    // /h/.0 and /h/.1 were loaded before, so the selection moves to the third hidden row.
    EXPECT_EQ(after(hidden, listing(4, 3, {10}, 3)), "20:/h/.2");
    EXPECT_EQ(after(hidden, before), hidden);
    EXPECT_EQ(after("10:/h/old", before), std::nullopt);
}

TEST(BrowserSelectionTest, AtAGlanceKeepsADocumentOnlyWhileItsRowIsShown)
{
    GlanceItem folder{.id = "folder", .folder = "/h/Many"};
    // 101 members are one more than an open folder shows: number 100 keeps its selection, number
    // 101 falls back to the folder.
    for (int number = 1; number <= 101; ++number)
        folder.members.push_back({.id = std::to_string(number)});
    Glance glance;
    glance.setSections({{GlanceItem{.id = "deleted"}}, 1}, {{folder}, 1});

    EXPECT_EQ(BrowserSelection::keptAfterGlance(glance, "100", {"folder"}), "100");
    EXPECT_EQ(BrowserSelection::keptAfterGlance(glance, "101", {"folder"}), "folder");
    EXPECT_EQ(BrowserSelection::keptAfterGlance(glance, "1", {}), "folder");
    EXPECT_EQ(BrowserSelection::keptAfterGlance(glance, "gone", {}), "deleted");
    EXPECT_FALSE(BrowserSelection::resolve("folder", BrowserSection::glance(), &glance, nullptr, nullptr));
    EXPECT_TRUE(BrowserSelection::resolve("1", BrowserSection::glance(), &glance, nullptr, nullptr));
}

TEST(BrowserSelectionTest, ABackupIsRevealedByItsFirstRowOrTheRowAboveIt)
{
    const ChangeListing listing{{group(30), mixedGroup(), unindexed(3, 5)}};
    const auto reveal = [&](std::int64_t backup) { return BrowserSelection::reveal(backup, listing, {}); };

    EXPECT_EQ(reveal(20).value().scrollTarget, (ChangeRows::ScrollTarget{"b20|mine:/h/Many", true}));
    EXPECT_EQ(reveal(20).value().selection, "b20|mine:/h/Many");
    // Backup 4 lies in the stretch from 3 to 5, which has no row of its own, so the list scrolls
    // to the last row above and selects nothing. Backup 30 is empty and stands first, which leaves
    // no scroll target. Backup 6 is not listed, so there is no result at all.
    EXPECT_EQ(reveal(4).value().scrollTarget, (ChangeRows::ScrollTarget{"b20|hidden", false}));
    EXPECT_EQ(reveal(4).value().selection, std::nullopt);
    EXPECT_EQ(reveal(30).value().scrollTarget, std::nullopt);
    EXPECT_FALSE(reveal(6));
}

TEST(BrowserSelectionTest, LoadedLevelsAreCarriedOnlyWhereNothingChanged)
{
    ChangeGroup loaded = mixedGroup();
    loaded.hidden.insertLevel({{hiddenChange(20, "/h/.a"), hiddenChange(20, "/h/.b")}}, std::nullopt);
    loaded.insertLevel({{change(20, "/h/z.app/Info")}}, "/h/z.app");
    // The edit is applied to a fresh group without loaded levels, so whatever is loaded in the
    // result must come from the old listing.
    const auto carried = [&](const auto& edit) {
        ChangeGroup next = mixedGroup();
        edit(next);
        return BrowserSelection::carryLoadedLevels({{next}}, {{loaded}}, true).groups[0];
    };
    const auto whatIsLoaded = [&](const auto& edit) {
        const ChangeGroup result = carried(edit);
        return std::string(result.hidden.isLoaded ? "hidden" : "") + (result.packages()[0].isLoaded ? "package" : "");
    };

    EXPECT_TRUE(carried([](ChangeGroup&) {}) == loaded);
    // A changed count in one level drops that level alone; different changes in the group, or
    // another backup, drop both.
    EXPECT_EQ(whatIsLoaded([](ChangeGroup& next) { ++next.hidden.counts.added; }), "package");
    EXPECT_EQ(whatIsLoaded([](ChangeGroup& next) { next.setPackages({package("/h/z.app", 4)}); }), "hidden");
    EXPECT_EQ(whatIsLoaded([](ChangeGroup& next) { next.setChanges({}); }), "");
    EXPECT_EQ(whatIsLoaded([](ChangeGroup& next) { next.header = header(21); }), "");

    // "Not backed up yet" changes all the time; its levels are read again.
    const auto carriedPending = [&](bool isRefresh) {
        ChangeGroup next = mixedGroup();
        // This alters the shared group too, so the checks that expect backup 20 have to come
        // first.
        next.header = loaded.header = NotBackedUpYet{};
        next.setChanges({});
        ++next.hidden.counts.added;
        return BrowserSelection::carryLoadedLevels({{next}}, {{loaded}}, isRefresh).groups[0].hidden;
    };
    // A refresh keeps the old rows beside the new count, while without one the level is dropped.
    EXPECT_EQ(carriedPending(true).rows, loaded.hidden.rows);
    EXPECT_EQ(carriedPending(true).counts.total(), loaded.hidden.counts.total() + 1);
    EXPECT_FALSE(carriedPending(false).isLoaded);
}

TEST(BrowserSelectionTest, OlderBackupsAreOfferedWhileTheListHasRoomForThem)
{
    const auto offer = [](std::int64_t shownBefore, std::int64_t backupLimit) {
        return BrowserSelection::olderChanges(
            OlderChangesTarget{BrowseBackup::forKey(7), 80, shownBefore}, 2000, backupLimit);
    };
    // The result holds the larger of 80 and the backup limit. With 999 shown there is still room,
    // with 1000 there is none.
    EXPECT_EQ(offer(999, 50), (BrowserSelection::OlderChanges{7, 80}));
    EXPECT_EQ(offer(999, 120), (BrowserSelection::OlderChanges{7, 120}));
    EXPECT_EQ(offer(1000, 50), std::nullopt);
}

} // namespace
} // namespace corvane
