/*
 * Checks how the differences between a scan's rows and the index's entries are sorted into
 * categories, counted and sampled. Rows, entries and the contents of both backups are made up by
 * small helpers, and Backups answers the lookups while noting which paths were asked for. The
 * tests go from single cases, through units that cover each other, to counts and the limit on
 * samples.
 */
#include "Sources/Scan/ScanIndexComparison.h"

#include <gmock/gmock.h>

using namespace corvane;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using Category = ScanIndexComparison::Category;
using Change = ChangeEntry::Change;
using Evidence = ChangeEntry::Evidence;
using Kind = ScanItem::Kind;
using Lookup = ScanIndexComparison::Lookup;
using Sample = BackupScanStore::Sample;

namespace {

ScanRow row(const std::string& path, ScanChange change, bool isUnit = false, Kind kind = Kind::file)
{
    return {path, change, {"", kind}, isUnit};
}

ChangeEntry entry(const std::string& path, Change change, bool isUnit = false, Evidence evidence = Evidence::journal)
{
    // The one flag stands for both being a folder and being a unit, so a unit made here is always
    // a folder.
    ChangeEntry entry(path, change, isUnit, isUnit, {}, {}, {}, {}, true, evidence);
    return entry;
}

// The time is always 1 and the size is 1 unless given, so two files that differ in inode alone
// look like the same file stored anew.
ScanItem item(Kind kind, std::uint64_t inode, std::int64_t size = 1) { return {"", kind, inode, size, 1}; }

/// What both backups have, by path.
struct Backups {
    std::map<std::string, std::pair<Lookup, Lookup>> items;
    // Mutable because the lookup is const, yet has to note each question.
    mutable std::vector<std::string> asked;

    std::pair<Lookup, Lookup> operator()(const std::string& path) const
    {
        asked.push_back(path);
        const auto found = items.find(path);
        const Lookup absent = ScanIndexComparison::Absent();
        // A path that nobody listed is absent from both backups, so a test names only those whose
        // contents matter.
        return found == items.end() ? std::pair(absent, absent) : found->second;
    }
};

ScanIndexComparison compare(const std::vector<ScanRow>& rows, const std::vector<ChangeEntry>& entries,
    const Backups& backups = {}, const std::vector<std::string>& unreached = {}, std::int64_t samples = 20)
{
    // The reference keeps the caller's object in use: a copy would gather the questions in its own
    // list, and the caller's would stay empty. /neighbour stands in for another set's paths in
    // each comparison.
    return ScanIndexComparison::compare(rows, entries, {"/neighbour"}, samples, unreached, std::ref(backups));
}

TEST(ScanAndIndex, FallIntoCategories)
{
    const auto added = ScanChange::added;
    const auto removed = ScanChange::removed;
    const auto modified = ScanChange::modified;
    struct Case {
        std::vector<ScanRow> rows;
        std::vector<ChangeEntry> entries;
        Sample expected; // of the last path
    };
    // A modified unit covers any change inside it: the index's metadata or added below /a is
    // coveredByUnit. An added or removed unit covers the same change only, so modified inside a
    // removed /a becomes coveredByUnitOtherKind. A pair covered by a unit is sampled from both
    // sides, which is why the same rows and entries appear under either heading with another path
    // expected. "Hidden" is said of /.a/b because of a folder above it, not its own name.
    const Case cases[] = {
        {{row("/a", added)}, {entry("/a", Change::removed)}, {"bothOpposite", "/a", "scan added, index removed"}},
        {{row("/a", added)}, {entry("/a", Change::metadata)}, {"bothOtherKind", "/a", "scan added, index metadata"}},
        // Only the scan has it.
        {{row("/a/b/c", added)}, {entry("/a", Change::added, true)},
            {"coveredByUnit", "/a/b/c", "scan added, inside the index's unit /a"}},
        {{row("/a", modified, true)}, {entry("/a/b/c", Change::metadata)},
            {"coveredByUnit", "/a", "scan modified (folder), the index lists what is inside"}},
        {{row("/a", removed, true)}, {entry("/a/b", Change::removed)},
            {"coveredByUnit", "/a", "scan removed (folder), the index lists what is inside"}},
        {{row("/a", removed, true)}, {entry("/a/b", Change::modified)},
            {"coveredByUnitOtherKind", "/a",
                "scan removed (folder), the index lists what is inside with another change"}},
        {{row("/a/b", modified)}, {entry("/a", Change::added, true)},
            {"coveredByUnitOtherKind", "/a/b", "scan modified, inside the index's added unit /a"}},
        {{row("/neighbour", added)}, {}, {"onlyScanInNeighbourSet", "/neighbour", "scan added"}},
        {{row("/twin", modified)}, {},
            {"onlyScanSameSizeAndDate", "/twin", "scan modified: new inode, same size and date"}},
        {{row("/twin", modified, true, Kind::directory)}, {}, {"onlyScan", "/twin", "scan modified (folder)"}},
        {{row("/.a/b", added)}, {}, {"onlyScan", "/.a/b", "scan added, hidden"}},
        // Only the index has it.
        {{row("/a", modified, true)}, {entry("/a/b", Change::added)},
            {"coveredByUnit", "/a/b", "index added, inside the scan's unit /a"}},
        {{row("/a/b", added)}, {entry("/a", Change::added, true)},
            {"coveredByUnit", "/a/b", "scan added, inside the index's unit /a"}},
        {{row("/a", removed, true)}, {entry("/a/b", Change::metadata)},
            {"coveredByUnitOtherKind", "/a/b", "index metadata, inside the scan's removed unit /a"}},
        {{}, {entry("/late/b", Change::added)}, {"notReached", "/late/b", "index added"}},
        {{}, {entry("/no", Change::added, true, Evidence::rescan | Evidence::rename | Evidence::merged)},
            {"onlyIndexNotInBackups", "/no", "index added (folder), renamed, merged, rescan"}},
        {{}, {entry("/folders", Change::metadata)}, {"onlyIndexUnchanged", "/folders", "index metadata"}},
        {{}, {entry("/locked", Change::modified)}, {"onlyIndexUnreadable", "/locked", "index modified"}},
        {{}, {entry("/twin", Change::modified)},
            {"onlyIndexMissedByScan", "/twin", "index modified; older file ino 1 size 1, newer file ino 2 size 1"}},
        {{}, {entry("/new", Change::added)},
            {"onlyIndexMissedByScan", "/new", "index added; older absent, newer symlink ino 1 size 1"}},
    };
    // /twin differs in inode alone, which explains a row that only the scan has, but not an entry
    // that only the index has: there the scan missed something. Two directories with different
    // inodes count as unchanged, and one unreadable side is enough to leave a path undecided.
    const Backups backups{{
        {"/twin", {item(Kind::file, 1), item(Kind::file, 2)}},
        {"/folders", {item(Kind::directory, 1), item(Kind::directory, 2)}},
        {"/locked", {item(Kind::file, 1), ScanIndexComparison::Unreadable()}},
        {"/new", {ScanIndexComparison::Absent(), item(Kind::symlink, 1)}},
    }};
    for (const Case& test : cases) {
        // /late/b is in neither backup, yet comes out as notReached and not as
        // onlyIndexNotInBackups: lying below an unreached folder decides first.
        const ScanIndexComparison found = compare(test.rows, test.entries, backups, {"/late"});
        EXPECT_THAT(found.samples, testing::Contains(test.expected));
        // Of the categories in the table, just these two count as a disagreement. Another kind of
        // change or an unreadable item does not.
        EXPECT_EQ(found.disagrees(),
            test.expected.category == "bothOpposite" || test.expected.category == "onlyIndexMissedByScan")
            << test.expected.path;
    }
}

TEST(ScanAndIndex, CoverEachOthersUnits)
{
    // A unit of the index whose contents the scan lists, and what neither needs to ask the backups about.
    Backups backups;
    // Both the row and the unit around it are counted, so each pair gives 2. /a/b was added inside
    // an added unit and agrees in kind; /c/d was modified inside a removed one and does not. All 4
    // still count as agreed.
    const std::vector<ScanRow> rows = {row("/a/b", ScanChange::added), row("/c/d", ScanChange::modified)};
    const ScanIndexComparison found =
        compare(rows, {entry("/a", Change::added, true), entry("/c", Change::removed, true)}, backups);
    EXPECT_THAT(found.counts, ElementsAre(Pair(Category::coveredByUnit, 2), Pair(Category::coveredByUnitOtherKind, 2)));
    // Units explain everything here, so no lookup is needed. Lookups may have to read the backups,
    // and an unneeded one would show up in this list.
    EXPECT_THAT(backups.asked, IsEmpty());
    EXPECT_EQ(found.agreedCount(), 4);
}

TEST(ScanAndIndex, AreCounted)
{
    // Modified and metadata on the same path count as "both". A row that is merely present adds to
    // no count, as the totals of 1, 5 and 1 show.
    std::vector<ScanRow> rows = {row("/both", ScanChange::modified), row("/inside", ScanChange::present)};
    // Given backwards on purpose: the samples below must be the first three by path, /a to /c, and
    // not the first three handed in.
    for (const char* path : {"/e", "/d", "/c", "/b", "/a"})
        rows.push_back(row(path, ScanChange::added));
    const std::vector<ChangeEntry> entries = {entry("/both", Change::metadata), entry("/no", Change::added)};
    const ScanIndexComparison found = compare(rows, entries, {}, {}, 3);
    EXPECT_EQ(found.agreedCount(), 1);
    EXPECT_EQ(found.scanOnlyCount(), 5);
    EXPECT_EQ(found.indexOnlyCount(), 1);
    EXPECT_THAT(
        found.countsByName(), ElementsAre(Pair("both", 1), Pair("onlyIndexNotInBackups", 1), Pair("onlyScan", 5)));
    // The limit of 3 holds for each category by itself. Five paths of onlyScan are cut to three,
    // and the single path of the other category is still there, which makes four; the counts are
    // not cut.
    EXPECT_THAT(found.samples,
        ElementsAre(Sample{"onlyScan", "/a", "scan added"}, Sample{"onlyScan", "/b", "scan added"},
            Sample{"onlyScan", "/c", "scan added"}, Sample{"onlyIndexNotInBackups", "/no", "index added"}));
    EXPECT_THAT(compare(rows, entries, {}, {}, 0).samples, IsEmpty());
    // With nothing on either side the result equals a fresh comparison, without categories that
    // have a count of zero.
    EXPECT_EQ(compare({}, {}), ScanIndexComparison());
}

} // namespace
