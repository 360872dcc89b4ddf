/*
 * Checks how loose changes become rows. arrange() builds the whole list with its folder rows
 * loaded, level() gives one folder level whose folders carry only numbers, and HiddenSection puts
 * such levels together as folders are opened. Most tests turn the rows into short texts with
 * told(), so that one comparison covers order, identity, counts and loading state.
 */
#include "Sources/Browse/ChangeArrangement.h"
#include "Sources/Browse/HiddenSection.h"
#include "Tests/Sources/Browse/Samples.h"

#include <gmock/gmock.h>

#include <limits>

using namespace corvane;
using testing::ElementsAre;

namespace {

// As a limit, this is more than the samples can reach, so level() leaves nothing out unless a test
// passes a smaller one.
constexpr std::int64_t all = std::numeric_limits<std::int64_t>::max();
const std::string home = "/Users/a";

/// Changes by their paths, folders by their identities with the number of changes and, once loaded, their rows.
std::vector<std::string> told(const std::vector<ChangeListRow>& rows)
{
    // Looks at the given rows only. Rows inside a folder show up as a number, so a test that wants
    // to see them has to call told() again on folder.rows.
    std::vector<std::string> texts;
    for (const ChangeListRow& row : rows) {
        if (row.change()) {
            texts.push_back(row.change()->path);
            continue;
        }
        // A row that holds no change has to hold a folder, hence no check before the dereference.
        const FolderRow& folder = *row.folder();
        std::string text = folder.id + " " + std::to_string(folder.counts.total());
        if (folder.isPackage)
            text += " package";
        // No "rows" at the end means not loaded yet, which differs from "rows 0", loaded but
        // empty.
        if (folder.isLoaded)
            text += " rows " + std::to_string(folder.rows.size());
        texts.push_back(text);
    }
    return texts;
}

ChangeLevel level(const std::vector<BrowseChange>& changes, const std::string& folder, std::int64_t limit = all)
{
    return ChangeArrangement::level(changes, folder, home, limit, "mine:");
}

// A package known by its numbers alone: it is not marked as loaded, so told() ends at "2 package".
FolderRow package(const std::string& path)
{
    FolderRow row;
    row.id = "pkg:" + path;
    row.path = path;
    row.counts.changed = 2;
    row.isPackage = true;
    return row;
}

} // namespace

TEST(ChangeArrangement, ManyChangesInOneFolderShareItsRow)
{
    EXPECT_TRUE(ChangeArrangement::arrange({}).empty());
    // Eleven changes in one folder stay eleven rows; the twelfth, below, folds them into a single
    // one, while the lone files in /a and /e keep their own rows on either side.
    EXPECT_EQ(ChangeArrangement::arrange(files("/d", 11)).size(), 11u);
    EXPECT_THAT(told(ChangeArrangement::arrange(files("/a", 1) + files("/d", 12) + files("/e", 1))),
        ElementsAre("/a/file0.txt", "mine:/d 12 rows 12", "/e/file0.txt"));
    EXPECT_FALSE(ChangeArrangement::arrange(files("/d", 12)).front().folder()->includesSubfolders);
}

TEST(ChangeArrangement, APackageIsOneRowWithItsContents)
{
    const std::string doc = "/d/Doc.pages";
    const std::vector<BrowseChange> changes = {change("/d/a.txt"), inPackage(doc, doc + "/Data/1.jpg"),
        inPackage(doc, doc + "/Index.xml"), change("/d/b.txt")};
    const auto rows = ChangeArrangement::arrange(changes);
    EXPECT_THAT(told(rows), ElementsAre("/d/a.txt", "pkg:/d/Doc.pages 2 package rows 2", "/d/b.txt"));
    EXPECT_EQ(ChangeArrangement::flatten(rows), changes);
    // Four changes but three items, since the two inside the document count as one.
    EXPECT_EQ(ChangeArrangement::itemCount(changes), 3);

    // Inside the package, folders are grouped again: its ten changes become Index.xml and one row
    // for the nine pictures, and flatten() has to go through both layers to get all ten back.
    std::vector<BrowseChange> many = {inPackage(doc, doc + "/Index.xml")};
    for (int index = 0; index < 9; ++index)
        many.push_back(inPackage(doc, doc + "/Data/Pictures/" + std::to_string(index)));
    const auto packed = ChangeArrangement::arrange(many);
    EXPECT_THAT(told(packed.front().folder()->rows),
        ElementsAre(doc + "/Index.xml", "mine:/d/Doc.pages/Data/Pictures 9 rows 9"));
    EXPECT_EQ(ChangeArrangement::flatten(packed).size(), 10u);
}

TEST(ChangeArrangement, PackagesThatCameAsNumbersTakeTheirPlaceByName)
{
    // Numbers in names compare by value, so file2, file9 and file10 follow each other; plain byte
    // order would put file10 first. The package rows are sorted in among the changes, not added at
    // the end.
    const auto rows = ChangeArrangement::arrange({change("/d/file2.txt"), change("/d/file10.txt")},
        {package("/d/z.band"), package("/d/file9.band"), package("/d/a.band")});
    EXPECT_THAT(told(rows), ElementsAre("pkg:/d/a.band 2 package", "/d/file2.txt", "pkg:/d/file9.band 2 package",
                                "/d/file10.txt", "pkg:/d/z.band 2 package"));
}

TEST(ChangeArrangement, ALevelShowsTheDeepestFolderThatHoldsTheSameChanges)
{
    // All ten changes lie in /d/a/b/c, so the row skips a and b. One more change directly in /d/a
    // stops it there, with 10 + 1 = 11.
    EXPECT_THAT(told(level(files("/d/a/b/c", 10), "/d").rows), ElementsAre("mine:/d/a/b/c 10"));
    EXPECT_THAT(told(level(files("/d/a/b/c", 10) + files("/d/a", 1), "/d").rows), ElementsAre("mine:/d/a 11"));

    // A folder counts among its own changes.
    EXPECT_EQ(level(std::vector{change("/d/new/")} + files("/d/new", 6), "/d").rows.size(), 7u);
    // The folder's own change makes the difference: 1 + 6 = 7 stay single rows, 1 + 7 = 8 become
    // one.
    EXPECT_THAT(
        told(level(std::vector{change("/d/new/")} + files("/d/new", 7), "/d").rows), ElementsAre("mine:/d/new 8"));

    // The way down stops at a package, although all ten changes lie deeper, in its Data folder.
    // One change is enough for a package row, as the resize shows.
    std::vector<BrowseChange> inside;
    for (int index = 0; index < 10; ++index)
        inside.push_back(inPackage("/d/a/R.pages", "/d/a/R.pages/Data/" + std::to_string(index)));
    EXPECT_THAT(told(level(inside, "/d").rows), ElementsAre("mine:/d/a/R.pages 10 package"));
    inside.resize(1);
    EXPECT_THAT(told(level(inside, "/d").rows), ElementsAre("mine:/d/a/R.pages 1 package"));
}

TEST(ChangeArrangement, TheLimitLeavesOutSingleChangesAlone)
{
    // The two changes in /d/z are too few for a row of their own, so 3 + 2 = 5 stand singly beside
    // the rows of x and y. A limit of 3 gives 3 + 2 rows and leaves out 2; a limit of 0 keeps both
    // folders and leaves out all 5.
    const auto changes = files("/d", 3) + files("/d/x", 8) + files("/d/y", 8) + files("/d/z", 2);
    const ChangeLevel cut = level(changes, "/d", 3);
    EXPECT_EQ(cut.rows.size(), 5u);
    EXPECT_EQ(cut.moreChanges, 2);
    const ChangeLevel none = level(changes, "/d", 0);
    EXPECT_THAT(told(none.rows), ElementsAre("mine:/d/x 8", "mine:/d/y 8"));
    EXPECT_EQ(none.moreChanges, 5);
}

TEST(ChangeArrangement, TheTopOfHiddenChangesBeginsBelowTheHomeFolder)
{
    const auto changes = files("/Users/a/.cache/x", 8) + files("/opt/.y", 8) + files("/opt/z", 1);
    // Without a folder, the level is the top one. The single change in /opt/z keeps the second row
    // at /opt, with 8 + 1 = 9.
    const ChangeLevel top = ChangeArrangement::level(changes, std::nullopt, home, all, "bg:");
    EXPECT_THAT(told(top.rows), ElementsAre("bg:/Users/a/.cache/x 8", "bg:/opt 9"));
}

TEST(HiddenSection, KeepsWhatWasOpenedWhileItsNumbersStay)
{
    const auto inX = files("/d/x", 8);
    HiddenSection section(ChangeCounts::tally(inX));
    // Three answers: nothing for a folder without a row, false for a row not yet loaded, true once
    // its own level was inserted.
    EXPECT_EQ(section.loadedState("/d/x"), std::nullopt);
    section.insertLevel(level(inX, "/d"), std::nullopt);
    EXPECT_TRUE(section.isLoaded);
    EXPECT_EQ(section.loadedState("/d/x"), false);
    section.insertLevel(level(inX, "/d/x"), "/d/x");
    EXPECT_EQ(section.loadedState("/d/x"), true);
    EXPECT_EQ(section.changes(), inX);

    // The same top level again still counts 8 for x, so the opened rows stay. One more change
    // below x makes it 9; the opened rows no longer fit and have to be loaded anew.
    section.insertLevel(level(inX, "/d"), std::nullopt);
    EXPECT_EQ(section.loadedState("/d/x"), true);
    section.insertLevel(level(inX + files("/d/x/more", 1), "/d"), std::nullopt);
    EXPECT_EQ(section.loadedState("/d/x"), false);

    const HiddenSection before = section;
    // A level for a folder that has no row here is dropped and leaves the section as it was.
    section.insertLevel(level(inX, "/d/x"), "/elsewhere");
    EXPECT_EQ(section, before);
}
