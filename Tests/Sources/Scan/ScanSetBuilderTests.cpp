/*
 * Checks how the rows of a scan become change entries, first one row at a time and then as a whole
 * set. The set is built from rows in memory and also loaded page by page from a store, and both
 * ways must give the same entries in the same order, with moves recognised by their inodes. The
 * last test lets the receiver of a page fail and makes sure that loading works again afterwards.
 */
#include "Platform/Foundation/Paths.h"
#include "Sources/Scan/ScanSetBuilder.h"

#include <gmock/gmock.h>

using namespace corvane;
using testing::ElementsAre;
using testing::IsEmpty;
using Change = ChangeEntry::Change;
using Evidence = ChangeEntry::Evidence;
using Kind = ScanItem::Kind;

namespace {

// Items share inode 1 unless told otherwise, so a test that means two different files has to say
// so.
ScanItem item(Kind kind, std::int64_t size = 0, std::int64_t time = 0, std::uint64_t inode = 1)
{
    return {"", kind, inode, size, time};
}

ScanRow row(const std::string& path, ScanChange change, ScanItem target, std::optional<ScanItem> reference = {},
    std::optional<ScanChange> side = {})
{
    const std::string name = platform::paths::lastComponent(path);
    target.name = name;
    if (reference)
        reference->name = name;
    // A folder on either side is enough: a file that replaced a folder is a unit as well, since
    // the folder's contents went with it. A present row is never a unit, because it lies inside
    // one or has not changed.
    const bool isFolder = target.kind == Kind::directory || (reference && reference->kind == Kind::directory);
    return {path, change, std::move(target), isFolder && change != ScanChange::present, std::move(reference), side};
}

TEST(ScanEntry, SaysWhatTheRowSays)
{
    const auto absent = ItemState::absent;
    const auto file = ItemState::file;
    const auto directory = ItemState::directory;
    const auto modified = ScanChange::modified;
    struct Case {
        ScanRow row;
        Change change;
        bool isDirectory;
        bool isUnit;
        ItemState older;
        ItemState newer;
        // Given as the sum of its flags: every row here has 64, a unit has 128 more, which makes
        // 192, and a present row with a side has 256 more, which makes 320.
        int evidence;
    };
    // Of a modified pair the first item is the newer one, as the scan is not backward. Another
    // size, time or kind means modified; if just the inode differs it is metadata. A link has the
    // state of a file, so file to link is modified although both states read the same. In the last
    // two cases isDirectory follows the newer item, while both are units.
    const Case cases[] = {
        {row("/", ScanChange::added, item(Kind::symlink)), Change::added, false, false, absent, file, 64},
        {row("/", ScanChange::added, item(Kind::directory)), Change::added, true, true, absent, directory, 192},
        {row("/", ScanChange::removed, item(Kind::file)), Change::removed, false, false, file, absent, 64},
        {row("/", ScanChange::removed, item(Kind::directory)), Change::removed, true, true, directory, absent, 192},
        {row("/", ScanChange::present, item(Kind::directory), {}, ScanChange::added), Change::added, true, false,
            absent, directory, 320},
        {row("/", ScanChange::present, item(Kind::file), {}, ScanChange::removed), Change::removed, false, false, file,
            absent, 320},
        {row("/", modified, item(Kind::file, 1), item(Kind::file, 2)), Change::modified, false, false, file, file, 64},
        {row("/", modified, item(Kind::file, 1, 1), item(Kind::file, 1, 2)), Change::modified, false, false, file, file,
            64},
        {row("/", modified, item(Kind::file), item(Kind::symlink)), Change::modified, false, false, file, file, 64},
        {row("/", modified, item(Kind::file, 1, 1, 1), item(Kind::file, 1, 1, 2)), Change::metadata, false, false, file,
            file, 64},
        {row("/", modified, item(Kind::directory), item(Kind::file)), Change::modified, true, true, file, directory,
            192},
        {row("/", modified, item(Kind::file), item(Kind::directory)), Change::modified, false, true, directory, file,
            192},
    };
    for (const Case& expected : cases) {
        // The path is "/" throughout, as an entry for a single row depends on its items and not on
        // where it lies.
        const std::optional<ChangeEntry> entry = ScanSetBuilder::entryForRow(expected.row, false);
        EXPECT_EQ(entry,
            ChangeEntry("/", expected.change, expected.isDirectory, expected.isUnit, expected.older, expected.newer,
                StateBasis::backup, StateBasis::backup, true, static_cast<Evidence>(expected.evidence)))
            << &expected - cases;
    }
    // The same comparison, begun from the older backup.
    EXPECT_EQ(ScanSetBuilder::entryForRow(cases[11].row, true)->newerState, directory);
    EXPECT_TRUE(ScanSetBuilder::entryForRow(cases[11].row, true)->isDirectory);

    const ScanItem folder = item(Kind::directory);
    // Neither is a change by itself: a folder that is present without a side, and a folder that is
    // one in both backups. What changed inside has rows of its own.
    EXPECT_EQ(ScanSetBuilder::entryForRow(row("/", ScanChange::present, folder), false), std::nullopt);
    EXPECT_EQ(ScanSetBuilder::entryForRow(row("/", modified, folder, folder), false), std::nullopt);
}

/// What a walk finds when a folder moved with a file in it, a file was moved into that folder, and more.
std::vector<ScanRow> someRows(bool withSides)
{
    // Equal inodes tie the two sides of a move together: 10 for the folder a that became b, 20 and
    // 21 for what went along, and 34 for bill, which came from outside. The folder's time differs
    // between the sides, and that must not hide the move. The names are awkward as well: /u/b.txt
    // sorts between /u/b and its contents, and /u2 begins like the scope /u but is not inside it.
    const auto present = ScanChange::present;
    // Without sides the present rows do not say whether they were added or removed; that then has
    // to be worked out from the unit around them.
    const auto side = [&](ScanChange change) { return withSides ? std::optional(change) : std::nullopt; };
    return {
        row("/u/a", ScanChange::removed, item(Kind::directory, 0, 1, 10)),
        row("/u/b", ScanChange::added, item(Kind::directory, 0, 2, 10)),
        row("/u/b.txt", ScanChange::added, item(Kind::file, 0, 0, 30)),
        row("/u/changed", ScanChange::modified, item(Kind::file, 1, 0, 31), item(Kind::file, 2, 0, 32)),
        row("/u/changed folder", ScanChange::modified, item(Kind::directory), item(Kind::directory)),
        row("/u/a/deep", present, item(Kind::directory, 0, 0, 20), {}, side(ScanChange::removed)),
        row("/u/b/deep", present, item(Kind::directory, 0, 0, 20), {}, side(ScanChange::added)),
        row("/u/a/deep/f", present, item(Kind::file, 7, 0, 21), {}, side(ScanChange::removed)),
        row("/u/b/deep/f", present, item(Kind::file, 7, 0, 21), {}, side(ScanChange::added)),
        row("/u/bill", ScanChange::removed, item(Kind::file, 0, 0, 34)),
        row("/u/b/bill", present, item(Kind::file, 0, 0, 34), {}, side(ScanChange::added)),
        row("/u2", ScanChange::added, item(Kind::file, 0, 0, 33)),
    };
}

// Puts an entry into one line, so that a failed test can be read. The states are left out; the
// comparisons of whole entries cover them.
std::string describe(const ChangeEntry& entry)
{
    std::string text = entry.path + " " + std::string(caseName(entry.change));
    if (entry.isUnit)
        text += " unit";
    if (containsAny(entry.evidence, Evidence::unitContents))
        text += " inside";
    if (containsAny(entry.evidence, Evidence::rename))
        text += " renamed";
    return text + (entry.movedFrom ? " from " + *entry.movedFrom : "");
}

class ScanSet : public testing::Test {
protected:
    // Counts the pages as they are handed over and joins them, so tests can compare the whole set
    // whatever the page size was.
    std::vector<ChangeEntry> load(std::int64_t pageSize, const std::string& scope = "/u")
    {
        std::vector<ChangeEntry> all;
        ScanSetBuilder::loadEntries(*store, keys, scope, pageSize, [&](std::vector<ChangeEntry> entries) {
            ++pages;
            all.insert(all.end(), entries.begin(), entries.end());
        });
        return all;
    }

    const BackupScanStore::PairKeys keys{1, 2};
    std::unique_ptr<BackupScanStore> store = BackupScanStore::openInMemory();
    int pages = 0;
};

TEST_F(ScanSet, IsTheSameOnPagesOfAnySize)
{
    store->save({.olderKey = 1, .newerKey = 2, .rows = someRows(true)}, {1});
    const std::vector<ChangeEntry> entries = load(100);
    std::vector<std::string> lines;
    for (const ChangeEntry& entry : entries)
        lines.push_back(describe(entry));
    // Twelve rows give ten entries: the changed folder says nothing by itself, and /u2 is out of
    // scope. Both ends of a move are marked as renamed, but only the added one names its origin.
    // bill is not marked as inside, although it lies in the added folder: it has an origin of its
    // own, apart from what moved along with /u/a.
    EXPECT_THAT(lines,
        ElementsAre("/u/a removed unit renamed", "/u/a/deep removed inside renamed",
            "/u/a/deep/f removed inside renamed", "/u/b added unit renamed from /u/a", "/u/b.txt added",
            "/u/b/bill added renamed from /u/bill", "/u/b/deep added inside renamed from /u/a/deep",
            "/u/b/deep/f added inside renamed from /u/a/deep/f", "/u/bill removed renamed", "/u/changed modified"));
    // Pages this small part a unit from its contents and a move from its origin, so the ties have
    // to hold across pages.
    for (const std::int64_t pageSize : {1, 2, 3, 9})
        EXPECT_EQ(load(pageSize), entries) << pageSize;
    EXPECT_EQ(ScanSetBuilder::entries(someRows(true), false, "/u"), entries);
    EXPECT_EQ(ScanSetBuilder::entries(someRows(false), false, "/u"), entries);
    // The one entry more is /u2, which the wider scope takes in.
    EXPECT_EQ(load(100, "/").size(), entries.size() + 1);

    pages = 0;
    EXPECT_THAT(load(100, "/nothing"), IsEmpty());
    // For an empty set the receiver is not called at all, not even with an empty page.
    EXPECT_EQ(pages, 0);
}

TEST_F(ScanSet, EndsWithItsConsumersFailure)
{
    store->save({.olderKey = 1, .newerKey = 2, .rows = someRows(true)}, {1});
    const auto fail = [](const std::vector<ChangeEntry>&) { throw std::runtime_error("the disk is full"); };
    EXPECT_THROW(ScanSetBuilder::loadEntries(*store, keys, "/", 2, fail), std::runtime_error);
    // The lookup of moves is refused once loading has ended, even when it ended by an exception.
    // What it had set up in the store is gone.
    EXPECT_THROW(store->moves(std::nullopt, "/z"), BackupScanStore::StoreError); // nothing of it stays behind
    // The same store can be loaded again after the failure and gives the full ten entries.
    EXPECT_EQ(load(2).size(), 10u);
}

} // namespace
