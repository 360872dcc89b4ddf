/*
 * Checks the comparison of two backup trees and the closer look at folders which that comparison
 * skips. Both run on trees in memory, where a test can make a folder unreadable, interrupt a
 * listing or let the whole backup vanish. The fixture joins an older and a newer tree with one
 * scan in each direction. The scans share the trees with the test, so a tree can be changed
 * between two runs and the next run sees it.
 */
#include "Sources/Scan/SkippedFolderCheck.h"
#include "Sources/Scan/TreeScan.h"
#include "Tests/Sources/Scan/MemoryTree.h"

#include <gmock/gmock.h>

using namespace corvane;
using testing::ElementsAre;
using testing::IsEmpty;
using Kind = ScanItem::Kind;
using Mode = ScanJob::Mode;

namespace {

constexpr std::int64_t noLimit = INT64_MAX;
const StopTest never = [] { return false; };

class Trees : public testing::Test {
protected:
    std::shared_ptr<MemoryTree> older = std::make_shared<MemoryTree>();
    std::shared_ptr<MemoryTree> newer = std::make_shared<MemoryTree>();
    // Walks the newer tree with the older one as reference; the scan below does the reverse. The
    // third argument says that the walked tree is the older one, without which added and removed
    // would be swapped. Both trees must be declared above, since they are handed over here.
    TreeScan forward{newer, older, false, true};
    TreeScan backward{older, newer, true, true};

    // Turns a row into "path change", then " in side" and " unit" where they apply, so that a
    // whole scan can be compared as text.
    static std::vector<std::string> describe(const std::vector<ScanRow>& rows)
    {
        std::vector<std::string> lines;
        for (const ScanRow& row : rows) {
            std::string line = row.path + " " + std::string(caseName(row.change));
            if (row.side)
                line += " in " + std::string(caseName(*row.side));
            if (row.isUnit)
                line += " unit";
            lines.push_back(line);
        }
        return lines;
    }

    // The source of numbers is fixed at 0, so the choice among skipped folders is the same in each
    // run.
    std::optional<InMemoryScan> scan(const TreeScan& trees, std::int64_t maxVisits = noLimit) const
    {
        return trees.inMemoryScan({"/"}, maxVisits, {[](std::int64_t) { return 0; }}, never);
    }
};

TEST_F(Trees, DifferInEveryWay)
{
    // Gives the root an inode of its own in the newer tree. With equal inodes the scan would skip
    // the root and find nothing.
    newer->folder("/", 2);
    for (const auto& tree : {older, newer}) {
        // A folder with the same inode in both trees is taken as unchanged and not entered, so the
        // file inside it differs from nothing and is never seen.
        tree->file("/a same", 10, 1, 1).folder("/b same folder", 11).file("/b same folder/unseen", 12);
        tree->add("/c link", Kind::symlink, 13, 1, 1).add("/d mounted", Kind::directory, 14, 0, 0, true);
    }
    older->file("/e removed", 20).folder("/f removed folder", 21).file("/f removed folder/inside", 22);
    newer->file("/g added", 30).folder("/h added folder", 31).file("/h added folder/inside", 32);
    // Each pair of files differs in one property only: size, time, inode or kind. Each one alone
    // must be enough for a modified row.
    older->file("/i size", 40, 1).file("/j time", 41, 1, 1).file("/k inode", 42).file("/l kind", 43);
    newer->file("/i size", 40, 2).file("/j time", 41, 1, 2).file("/k inode", 44).add("/l kind", Kind::symlink, 43);
    older->file("/m became folder", 50).folder("/n became file", 51).file("/n became file/inside", 52);
    newer->folder("/m became folder", 50).file("/n became file", 51).file("/m became folder/inside", 53);
    // Another inode alone does not make a folder a change. It only has to be entered, and the file
    // inside is what gets reported.
    older->folder("/o deeper", 60).file("/o deeper/changed", 61);
    newer->folder("/o deeper", 62).file("/o deeper/changed", 63);
    older->folder("/p mounted now", 70);
    // The inode is the same on both sides, but the folder is now on another device, so it is
    // modified and not skipped.
    newer->add("/p mounted now", Kind::directory, 70, 0, 0, true);

    // The rows of the root come first and those from inside folders follow. What lies in a folder
    // that only one backup has is present, with the side that has it.
    const std::vector<std::string> expected = {"/e removed removed", "/f removed folder removed unit", "/g added added",
        "/h added folder added unit", "/i size modified", "/j time modified", "/k inode modified", "/l kind modified",
        "/m became folder modified unit", "/n became file modified unit", "/p mounted now modified",
        "/f removed folder/inside present in removed", "/h added folder/inside present in added",
        "/m became folder/inside present in added", "/n became file/inside present in removed",
        "/o deeper/changed modified"};
    const InMemoryScan found = scan(forward).value();
    EXPECT_EQ(describe(found.rows), expected);
    EXPECT_EQ(describe(scan(backward)->rows), expected);
    EXPECT_EQ(found.skippedFolders, 1);
    EXPECT_EQ(found.pickedSkipped, "/b same folder");

    // Row 4 is "/i size". The item comes from the walked tree, here the newer one with size 2, and
    // the reference from the other.
    const ScanRow& changed = found.rows[4];
    EXPECT_EQ(changed.item.size, 2);
    EXPECT_EQ(changed.reference->size, 1);

    // Leaves out the four present rows from inside units, so 16 rows become 12. The units
    // themselves stay.
    forward.recordUnitContents = false;
    EXPECT_EQ(describe(scan(forward)->rows).size(), 12u);
}

TEST_F(Trees, BeginAtAFolderOfBoth)
{
    for (const auto& tree : {older, newer})
        tree->folder("/same", 5);
    older->folder("/only older", 6).folder("/folder", 7);
    newer->folder("/only newer", 6).file("/folder", 7).folder("/differs", 8);
    older->folder("/differs", 9);

    // Builds the step expected when a folder cannot be opened. The last flag tells whether the
    // reference or the walked tree was the cause.
    const auto failed = [](const std::string& path, int number, std::int64_t visited, bool isReferences) {
        ScanStep step;
        step.error = BackupTreeError::unreadable(path, number);
        step.visited = visited;
        step.rootMissingInReference = isReferences;
        return step;
    };
    // The walked tree is looked at first. A folder missing there costs one visit, and one missing
    // only in the reference costs two. The same holds for a file in place of a folder.
    EXPECT_EQ(forward.list("/only older"), failed("/only older", ENOENT, 1, false));
    EXPECT_EQ(forward.list("/only newer"), failed("/only newer", ENOENT, 2, true));
    EXPECT_EQ(forward.list("/folder"), failed("/folder", ENOTDIR, 1, false));
    EXPECT_EQ(backward.list("/folder"), failed("/folder", ENOTDIR, 2, true));
    // Equal inodes settle the matter without a job, while different ones lead to a job that
    // compares the contents.
    EXPECT_THAT(forward.list("/same").skipped, ElementsAre("/same"));
    EXPECT_THAT(forward.list("/differs").jobs, ElementsAre(ScanJob{"/differs", Mode::compare}));

    older->unreadable = "/differs";
    EXPECT_EQ(forward.list("/differs"), failed("/differs", EACCES, 1, true));
    // A single unreadable folder is an error within the step. A backup that is gone altogether
    // throws, because nothing more can be learned from it.
    older->isGone = true;
    EXPECT_THROW(forward.list("/differs"), BackupTreeError);
}

TEST_F(Trees, GoOnWithoutAnUnreadableFolder)
{
    newer->folder("/", 2);
    older->folder("/locked", 10).file("/locked/a", 11).folder("/open", 12).file("/open/a", 13);
    newer->folder("/locked", 20).file("/locked/a", 21).folder("/open", 22).file("/open/a", 23);
    // Locks the folder in one tree after the other. Its file must not come out as added or
    // removed, since an unreadable side says nothing about what it holds. The lock is lifted at
    // the end of each round so that only one tree has it.
    for (const auto& tree : {older, newer}) {
        tree->unreadable = "/locked";
        const InMemoryScan found = scan(forward).value();
        EXPECT_THAT(describe(found.rows), ElementsAre("/open/a modified"));
        EXPECT_THAT(found.errors, ElementsAre(BackupTreeError::unreadable("/locked", EACCES)));
        tree->unreadable.clear();
    }
    newer->isGone = true;
    EXPECT_THROW(forward.step({"/open", Mode::compare}, never), BackupTreeError);
}

TEST_F(Trees, AreScannedUpToALimit)
{
    newer->folder("/", 2);
    // Runs on across both trees, giving 11 to 15 and then 16 to 20. No folder has the same inode
    // twice, so none is skipped.
    std::uint64_t inode = 10;
    for (const auto& tree : {older, newer}) {
        for (const char* folder : {"/a", "/a/x", "/a/y", "/b", "/c"})
            tree->folder(folder, ++inode);
    }
    // With no visits allowed, even the starting folder is handed back as unreached, so that the
    // caller knows what was not seen.
    EXPECT_THAT(scan(forward, 0)->unreached, ElementsAre("/"));
    const InMemoryScan cut = scan(forward, 8).value();
    EXPECT_TRUE(cut.isTruncated);
    EXPECT_THAT(cut.unreached, ElementsAre("/a", "/c", "/b")); // the next one first, then the last
    EXPECT_FALSE(scan(forward)->isTruncated);

    int jobs = 0;
    // A stopped scan gives no result at all, unlike one cut by its limit, which keeps what it
    // found. An interrupted listing below counts as stopped too.
    EXPECT_EQ(forward.inMemoryScan({"/"}, noLimit, {[](std::int64_t) { return 1; }}, [&] { return ++jobs == 3; }),
        std::nullopt);
    newer->interruptedFolder = "/b";
    EXPECT_EQ(scan(forward), std::nullopt);
}

TEST(Reservoir, PicksEachWithTheSameChance)
{
    std::map<std::string, int> picks;
    // Every course that the numbers can take for three candidates, once.
    for (std::int64_t second = 0; second < 2; ++second) {
        for (std::int64_t third = 0; third < 3; ++third) {
            // The function gets the number of candidates so far and answers with a number below
            // it, so the first answer can only be 0. The loops give 2 × 3 = 6 equally likely
            // courses. The third candidate wins 2 of them, and the other 4 are shared by the first
            // two.
            ReservoirPick pick{[&](std::int64_t count) { return count == 1 ? 0 : count == 2 ? second : third; }};
            for (const char* candidate : {"a", "b", "c"})
                pick.offer(candidate);
            ++picks[*pick.picked];
        }
    }
    EXPECT_THAT(picks, ElementsAre(std::pair("a", 2), std::pair("b", 2), std::pair("c", 2)));
}

// MARK: Skipped folders

class SkippedFolder : public Trees {
protected:
    // Both trees get the same five entries with the same inodes. Tests then add differences on one
    // side.
    SkippedFolder()
    {
        for (const auto& tree : {older, newer})
            tree->folder("/s", 5).folder("/s/a", 6).file("/s/a/same", 7).folder("/s/b", 8).file("/s/b/same", 9);
    }

    std::optional<SkippedFolderCheck> check(const std::string& path = "/s", std::int64_t maxEntries = noLimit,
        std::int64_t maxSamples = 20, const StopTest& shouldStop = never) const
    {
        return SkippedFolderCheck::run(path, *older, *newer, maxEntries, maxSamples, shouldStop);
    }
};

TEST_F(SkippedFolder, IsTheSame)
{
    // Entries are counted on both sides: five in each tree, the folder itself included, make ten.
    EXPECT_EQ(check(), (SkippedFolderCheck{.path = "/s", .entries = 10}));
    // Reaching the limit gives a partial result, whereas a stop or an interrupted listing gives
    // none.
    EXPECT_TRUE(check("/s", 3)->isPartial);
    EXPECT_EQ(check("/s", noLimit, 20, [] { return true; }), std::nullopt);
    newer->interruptedFolder = "/s/a";
    EXPECT_EQ(check(), std::nullopt);
}

TEST_F(SkippedFolder, Differs)
{
    older->file("/s/a/changed", 20, 10, 1).file("/s/a/removed", 21).folder("/s/a/removed folder", 22);
    newer->file("/s/a/changed", 20, 12, 2).file("/s/b/added", 23);
    const SkippedFolderCheck all = check().value();
    using Mismatch = SkippedFolderCheck::Mismatch;
    // What was found in "/s/b" comes before the rows of "/s/a", so the order is not that of the
    // paths.
    EXPECT_THAT(all.mismatches,
        ElementsAre(Mismatch{"onlyNewer", "/s/b/added", ""},
            Mismatch{"differs", "/s/a/changed", "size 10 → 12, mtime 1 → 2"}, Mismatch{"onlyOlder", "/s/a/removed", ""},
            Mismatch{"onlyOlder", "/s/a/removed folder", ""}));
    // The limit applies to the mismatches that are kept as samples. The total of 4 and the counts
    // by category still cover all of them.
    const SkippedFolderCheck few = check("/s", noLimit, 1).value();
    EXPECT_EQ(few.mismatches.size(), 1u);
    EXPECT_EQ(few.mismatchCount, 4);
    EXPECT_THAT(
        few.categoryCounts, ElementsAre(std::pair("differs", 1), std::pair("onlyNewer", 1), std::pair("onlyOlder", 2)));
}

TEST_F(SkippedFolder, IsMissing)
{
    older->folder("/old", 30);
    newer->folder("/new", 30);
    EXPECT_THAT(check("/old")->mismatches,
        ElementsAre(SkippedFolderCheck::Mismatch{"onlyOlder", "/old", "the skipped folder itself"}));
    EXPECT_THAT(check("/new")->mismatches,
        ElementsAre(SkippedFolderCheck::Mismatch{"onlyNewer", "/new", "the skipped folder itself"}));
    // A path that neither backup has says nothing about the backups.
    EXPECT_EQ(check("/no"), (SkippedFolderCheck{.path = "/no", .errors = 1}));
}

TEST_F(SkippedFolder, CannotBeReadInPart)
{
    // The unreadable subfolder counts as one error, and its contents are not taken for missing.
    // The rest is still compared, which finds the added file.
    newer->file("/s/b/added", 23).unreadable = "/s/a";
    EXPECT_EQ(check()->errors, 1);
    EXPECT_EQ(check()->mismatchCount, 1);
    newer->unreadable = "/s";
    EXPECT_EQ(check(), (SkippedFolderCheck{.path = "/s", .errors = 1}));
    newer->isGone = true;
    EXPECT_THROW(check(), BackupTreeError);
}

} // namespace
