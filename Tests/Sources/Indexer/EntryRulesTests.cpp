/*
 * Pins down the rules by which ChangeSetBuilder makes change entries: classifying a path from its
 * states in two backups, folding the contents of folders, merging the sets of two successive spans
 * of time, and converting a comparison. The rules are called directly on values built by entry()
 * and moved(), without a store or an indexer. Many results are compared as printed text, in which
 * a slash ends a folder's path, "from" names the origin of a move and a question mark after the
 * change marks a less certain entry.
 */
#include "Sources/Indexer/ChangeSetBuilder.h"
#include "Tests/Sources/Indexer/FakeMac.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace corvane {
namespace {

using Change = ChangeEntry::Change;
using Evidence = ChangeEntry::Evidence;
using Kind = ChangeEvent::Kind;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr std::optional<ItemState> unknown;
constexpr auto absent = ItemState::absent;
constexpr auto file = ItemState::file;
constexpr auto folder = ItemState::directory;

// When both states are known they decide the change and the second member is true; the event kinds
// then serve to tell metadata from modified for a file that stayed a file. With a state unknown,
// the kinds may have to decide and the second member is false.
TEST(EntryRules, ChangesFollowFromStates)
{
    struct Case {
        std::optional<ItemState> older, newer;
        Kind kinds;
        std::optional<ChangeSetBuilder::Classification> expected;
    };
    // For example, a file that exists now and whose older state is unknown counts as added after a
    // creation alone, but as modified if a removal is among its events, which tells of something
    // there before.
    const Case cases[] = {
        {absent, absent, Kind::created, std::nullopt},
        {absent, file, Kind::modified, {{Change::added, true}}},
        {folder, absent, Kind::created, {{Change::removed, true}}},
        {file, file, Kind::metadata, {{Change::metadata, true}}},
        {file, file, Kind::metadata | Kind::renamed, {{Change::modified, true}}},
        {file, folder, Kind::modified, {{Change::modified, true}}},
        {unknown, absent, Kind::created, {{Change::removed, false}}},
        {absent, unknown, Kind::removed, {{Change::added, false}}},
        {unknown, file, Kind::created, {{Change::added, false}}},
        {unknown, file, Kind::created | Kind::removed, {{Change::modified, false}}},
        {unknown, file, Kind::removed, {{Change::modified, false}}},
        {file, unknown, Kind::removed, {{Change::removed, false}}},
        {file, unknown, Kind::created, {{Change::modified, false}}},
        {unknown, unknown, Kind::created, {{Change::added, false}}},
        {unknown, unknown, Kind::removed, {{Change::removed, false}}},
        {unknown, unknown, Kind::metadata, {{Change::modified, false}}},
    };
    // The loop variable has to be a reference into the array, because its address gives the number
    // of the failing case, counted from 0.
    for (const Case& one : cases)
        EXPECT_EQ(ChangeSetBuilder::classifyChange(one.older, one.newer, one.kinds), one.expected)
            << &one - cases << ". case";
    // The last argument overrules the kind: the same states and kind gave metadata in the table.
    EXPECT_EQ(ChangeSetBuilder::classifyChange(file, file, Kind::metadata, true)->change, Change::modified);
}

// One folder state is enough to make the entry a folder, so a removed folder still counts as one,
// and so does a file that was replaced by a folder.
ChangeEntry entry(std::string path, Change change, ItemState older, ItemState newer, bool isUnit = false,
    Evidence evidence = Evidence::journal)
{
    return ChangeEntry(std::move(path), change, older == folder || newer == folder, isUnit, older, newer,
        StateBasis::backup, StateBasis::backup, std::nullopt, evidence);
}

// The state is carried from call to call, so a folder has to be passed before its contents. /A
// becomes a unit although it was not passed as one; /A/B and /A/B/c are then marked as its
// contents but still returned.
TEST(EntryRules, AddedFoldersStandForTheirContentsAcrossPages)
{
    ChangeSetBuilder::CollapseState state;
    const auto fold = [&](ChangeEntry one) { return *ChangeSetBuilder::collapseFolderEntry(std::move(one), state); };
    const ChangeEntry outer = fold(entry("/A", Change::added, absent, folder, false, Evidence::scan));
    EXPECT_TRUE(outer.isUnit);
    EXPECT_EQ(outer.evidence, Evidence::scan | Evidence::wholeItem);
    const ChangeEntry inner = fold(entry("/A/B", Change::added, absent, folder, false, Evidence::scan));
    EXPECT_FALSE(inner.isUnit);
    EXPECT_EQ(inner.evidence, Evidence::scan | Evidence::unitContents);
    EXPECT_EQ(fold(entry("/A/B/c", Change::added, absent, file)).evidence, Evidence::journal | Evidence::unitContents);

    // A folder that is already a unit when it arrives swallows its contents: /P.app/x gives no
    // entry at all, unlike /A/B/c.
    EXPECT_TRUE(fold(entry("/P.app", Change::added, absent, folder, true)).isUnit);
    EXPECT_EQ(
        ChangeSetBuilder::collapseFolderEntry(entry("/P.app/x", Change::added, absent, file), state), std::nullopt);
}

// The second set follows the first in time, and the merged one must compare the start of the first
// with the end of the second. Added and then modified is added, added and then removed leaves
// nothing, and removed and then added is modified.
TEST(EntryRules, MergedSetsTellOfTheWholeTime)
{
    const std::vector<ChangeEntry> first{
        entry("/a", Change::added, absent, file),
        entry("/b", Change::added, absent, file),
        entry("/c", Change::removed, file, absent),
        entry("/d", Change::removed, file, absent),
        entry("/e", Change::modified, file, file),
    };
    // The file /d comes back as a unit folder, so it is told as a modified folder and /d/x is not
    // listed by itself.
    const std::vector<ChangeEntry> second{
        entry("/a", Change::modified, file, file),
        entry("/b", Change::removed, file, absent),
        entry("/c", Change::added, absent, file),
        entry("/d", Change::added, absent, folder, true),
        entry("/d/x", Change::added, absent, file),
        entry("/f", Change::metadata, file, file),
    };
    const auto merged = ChangeSetBuilder::mergeEntries(first, second);
    std::vector<std::string> told;
    for (const ChangeEntry& one : merged)
        told.push_back(testing::PrintToString(one));
    EXPECT_THAT(told, ElementsAre("added /a", "modified /c", "modified /d/", "modified /e", "metadata /f"));
    EXPECT_EQ(merged[0].evidence, Evidence::journal | Evidence::merged);
    EXPECT_EQ(merged[3].evidence, Evidence::journal) << "in one of them alone";

    const std::vector<ChangeEntry> removed{entry("/F", Change::removed, folder, absent, true)};
    const std::vector<ChangeEntry> madeAgain{entry("/F", Change::added, absent, folder, true)};
    EXPECT_THAT(ChangeSetBuilder::mergeEntries(removed, madeAgain),
        ElementsAre(testing::Field(&ChangeEntry::change, Change::modified)));

    // A folder that was moved in, worked in and moved out again is in neither backup, and neither are its contents.
    const std::vector<ChangeEntry> movedIn{madeAgain[0], entry("/F/a", Change::added, absent, file)};
    EXPECT_THAT(ChangeSetBuilder::mergeEntries(movedIn, removed), IsEmpty());
}

// Makes the arriving half of a move. The departure is not implied: where a test needs it, a
// removed entry for the old path is listed too. A folder moved this way is also a unit.
ChangeEntry moved(std::string path, std::string from, bool isFolder = false)
{
    ChangeEntry made = entry(std::move(path), Change::added, absent, isFolder ? folder : file, isFolder);
    made.movedFrom = std::move(from);
    return made;
}

// A document with an origin is listed beside the new folder that holds it, because its old place
// has lost it; a plain newcomer such as /New/b is covered by the folder. If the new folder is
// removed again, its document goes with it and "removed /a" remains.
TEST(EntryRules, WhatWasMovedIntoANewFolderStaysListedAsLongAsTheFolder)
{
    const std::vector<ChangeEntry> made{entry("/New", Change::added, absent, folder, true)};
    const std::vector<ChangeEntry> filled{moved("/New/a", "/a"), entry("/New/b", Change::added, absent, file),
        entry("/a", Change::removed, file, absent)};
    const std::vector<ChangeEntry> madeAndFilled{made[0], filled[0], filled[2]};
    const std::vector<ChangeEntry> removed{entry("/New", Change::removed, folder, absent, true)};
    const std::vector<ChangeEntry> renamed{moved("/Bills", "/New", true), removed[0]};
    const std::vector<ChangeEntry> renamedWithout{moved("/Bills", "/New", true), removed[0], moved("/c", "/New/a")};
    const std::vector<ChangeEntry> changed{entry("/New/a", Change::modified, file, file)};
    // Scans list what a folder holds, and don't know that it was renamed.
    std::vector<ChangeEntry> renamedScanned{entry("/Bills", Change::added, absent, folder, true, Evidence::wholeItem),
        moved("/Bills/a", "/New/a"), entry("/New", Change::removed, folder, absent, true, Evidence::wholeItem),
        entry("/New/a", Change::removed, file, absent, false, Evidence::unitContents)};
    // The mark is added to the evidence that moved() leaves at its default, since that helper
    // takes none.
    renamedScanned[1].evidence |= Evidence::unitContents;

    struct Case {
        std::vector<ChangeEntry> first;
        std::vector<ChangeEntry> second;
        std::vector<std::string> expected;
    };
    // Much depends on whether the older backup has /New. After madeAndFilled it does not, so the
    // rename gives "added /Bills/" without an origin; after filled alone it does, and the same
    // rename gives "from /New". The document is carried along as /Bills/a from /a, with a question
    // mark unless the later set lists /Bills/a itself, as the scanned one does.
    const Case cases[] = {
        {renamedScanned, {entry("/Bills/a", Change::modified, file, file)}, {"added /Bills/", "removed /New/"}},
        {made, filled, {"added /New/", "added /New/a from /a", "removed /a"}},
        {madeAndFilled, changed, {"added /New/", "added /New/a from /a", "removed /a"}},
        {madeAndFilled, removed, {"removed /a"}},
        {filled, removed, {"removed /New/", "removed /a"}},
        {removed, madeAndFilled, {"modified /New/", "added? /New/a from /a", "removed /a"}},
        {madeAndFilled, renamed, {"added /Bills/", "added? /Bills/a from /a", "removed /a"}},
        {filled, renamed, {"added /Bills/ from /New", "added? /Bills/a from /a", "removed /New/", "removed /a"}},
        {madeAndFilled, renamedWithout, {"added /Bills/", "removed /a", "added /c from /a"}},
        {renamedWithout, {entry("/c", Change::added, absent, file)},
            {"added /Bills/ from /New", "removed /New/", "added /c"}},
        {madeAndFilled, renamedScanned, {"added /Bills/", "added /Bills/a from /a", "removed /a"}},
    };
    for (const Case& one : cases) {
        std::vector<std::string> told;
        for (const ChangeEntry& each : ChangeSetBuilder::mergeEntries(one.first, one.second)) {
            // Entries covered by their folder are skipped, so the expected lists hold those that
            // stand for themselves.
            if (!containsAny(each.evidence, Evidence::unitContents))
                told.push_back(testing::PrintToString(each));
        }
        EXPECT_EQ(told, one.expected) << &one - cases << ". case";
    }
}

// A deletion is told under the name in the older backup: after /A became /B, losing /B/x means
// losing /A/x. It needs its own entry, because "added /B/ from /A" alone would read as if the
// document had moved along.
TEST(EntryRules, MergedSetsTellWhatWasRemovedFromAMovedFolder)
{
    const std::vector<ChangeEntry> renamed{entry("/A", Change::removed, folder, absent, true), moved("/B", "/A", true)};
    const std::vector<ChangeEntry> renamedAndLost{renamed[0], entry("/A/x", Change::removed, file, absent), renamed[1]};
    const std::vector<ChangeEntry> renamedAgain{
        entry("/B", Change::removed, folder, absent, true), moved("/C", "/B", true)};
    const std::vector<ChangeEntry> renamedAgainAndLost{
        renamedAgain[0], entry("/B/x", Change::removed, file, absent), renamedAgain[1]};
    const std::vector<ChangeEntry> lostBefore{entry("/A/x", Change::removed, file, absent)};
    const std::vector<ChangeEntry> lostAfter{entry("/B/x", Change::removed, file, absent)};
    const std::vector<ChangeEntry> folderLost{entry("/B", Change::removed, folder, absent, true)};
    const std::vector<ChangeEntry> subfolderLost{entry("/B/s", Change::removed, folder, absent, true)};
    const std::vector<ChangeEntry> takenOut{lostAfter[0], moved("/x", "/B/x")};

    struct Case {
        std::vector<ChangeEntry> first;
        std::vector<ChangeEntry> second;
        std::vector<std::string> expected;
    };
    // The question mark depends on which set tells of the loss. In renamedAndLost the set that
    // renames /A also lists /A/x, and the entry stays certain; where the loss and that rename come
    // from different sets, it becomes "removed? /A/x". If the whole folder is lost afterwards,
    // "removed /A/" covers the document as well.
    const Case cases[] = {
        {renamed, lostAfter, {"removed /A/", "removed? /A/x", "added /B/ from /A"}},
        {lostBefore, renamed, {"removed /A/", "removed? /A/x", "added /B/ from /A"}},
        {renamedAndLost, renamedAgain, {"removed /A/", "removed /A/x", "added /C/ from /A"}},
        {renamed, renamedAgainAndLost, {"removed /A/", "removed? /A/x", "added /C/ from /A"}},
        {renamedAndLost, folderLost, {"removed /A/"}},
        {renamed, subfolderLost, {"removed /A/", "removed? /A/s/", "added /B/ from /A"}},
        {{entry("/A/s", Change::removed, folder, absent, true), moved("/A/t", "/A/s", true)}, renamed,
            {"removed /A/", "removed? /A/s/", "added /B/ from /A", "added? /B/t/ from /A/s"}},
        {renamed, takenOut, {"removed /A/", "removed? /A/x", "added /B/ from /A", "added /x from /A/x"}},
        // Deleted with the subfolder that it had been filed in.
        {{renamed[0], entry("/A/x", Change::removed, file, absent), renamed[1], moved("/B/s/x", "/A/x")}, subfolderLost,
            {"removed /A/", "removed? /A/s/", "removed /A/x", "added /B/ from /A"}},
        // Deleted with its subfolder, before the folder was moved on.
        {{moved("/A/s/y", "/A/s/x"), entry("/A/s/x", Change::removed, file, absent)},
            {renamed[0], entry("/A/s", Change::removed, folder, absent, true), renamed[1]},
            {"removed /A/", "removed /A/s/", "added /B/ from /A"}},
        // A new subfolder took the place of one that had left the folder, and both lose a document of one name.
        {{renamed[0], moved("/B", "/A", true), moved("/C", "/A/s", true)},
            {entry("/B/s/x", Change::removed, file, absent), entry("/C/x", Change::removed, file, absent)},
            {"removed /A/", "removed? /A/s/x", "added /B/ from /A", "added /C/ from /A/s"}},
        // The folder's old name is used again, and so is the document's.
        {{moved("/A", "/Z", true), entry("/Z", Change::removed, folder, absent, true)},
            {entry("/A/x", Change::removed, file, absent), entry("/Z", Change::added, absent, folder, true),
                moved("/Z/x", "/y"), entry("/y", Change::removed, file, absent)},
            {"added /A/ from /Z", "modified /Z/", "added? /Z/x from /y", "removed /y"}},
        // The folder went away and came back.
        {{renamed[0], entry("/A/x", Change::removed, file, absent), renamed[1], moved("/B/y", "/A/x")},
            {entry("/B", Change::modified, folder, folder, true, Evidence::wholeItem)},
            {"removed /A/", "removed /A/x", "added /B/ from /A", "added? /B/y from /A/x"}},
    };
    for (const Case& one : cases) {
        std::vector<std::string> told;
        for (const ChangeEntry& each : ChangeSetBuilder::mergeEntries(one.first, one.second))
            told.push_back(testing::PrintToString(each));
        EXPECT_EQ(told, one.expected) << &one - cases << ". case";
    }
}

// An older state that is merely assumed must not cancel a deletion. /plan was added and then
// removed, which would leave nothing if its earlier absence were certain; here "removed? /plan" is
// told instead. /reply moved on, so its two moves join into /answer from /note.
TEST(EntryRules, AGuessHidesNoDeletionFromMergedSets)
{
    std::vector<ChangeEntry> first{moved("/plan", "/letter"), moved("/reply", "/note")};
    for (ChangeEntry& arrival : first)
        arrival.olderBasis = StateBasis::assumed; // each may have replaced another document
    const std::vector<ChangeEntry> second{moved("/answer", "/reply"), entry("/plan", Change::removed, file, absent),
        entry("/reply", Change::removed, file, absent)};
    std::vector<std::string> told;
    for (const ChangeEntry& one : ChangeSetBuilder::mergeEntries(first, second))
        told.push_back(testing::PrintToString(one));
    EXPECT_THAT(told, ElementsAre("added /answer from /note", "removed? /plan"));
}

// Moves are chained through the backup in the middle: /a to /b to /filed/b becomes /filed/b from
// /a. A file that leaves and returns, as /there does by way of /trip, ends as modified.
TEST(EntryRules, AMergedMoveLeadsFromTheNameInTheOlderBackup)
{
    const std::vector<ChangeEntry> first{
        moved("/G", "/F", true),
        entry("/a", Change::removed, file, absent),
        moved("/b", "/a"),
        entry("/new", Change::added, absent, file),
        entry("/old", Change::modified, file, file),
        entry("/there", Change::removed, file, absent),
        moved("/trip", "/there"),
    };
    // /filed/in comes out of /G, which was /F before, so its origin is translated to /F/in
    // although the first set has no entry for the file itself. /new is not in the older backup, so
    // /filed/new gets no origin, whereas /filed/old keeps /old.
    const std::vector<ChangeEntry> second{
        entry("/b", Change::removed, file, absent),
        moved("/filed/b", "/b"),
        moved("/filed/in", "/G/in"),
        moved("/filed/new", "/new"),
        moved("/filed/old", "/old"),
        entry("/new", Change::removed, file, absent),
        entry("/old", Change::removed, file, absent),
        moved("/there", "/trip"),
        entry("/trip", Change::removed, file, absent),
    };
    std::vector<std::string> told;
    for (const ChangeEntry& one : ChangeSetBuilder::mergeEntries(first, second))
        told.push_back(testing::PrintToString(one));
    EXPECT_THAT(
        told, ElementsAre("added /G/ from /F", "removed /a", "added /filed/b from /a", "added /filed/in from /F/in",
                  "added /filed/new", "added /filed/old from /old", "removed /old", "modified /there"));
}

TEST(EntryRules, ComparisonsBecomeEntries)
{
    const BackupPoint older = testBackup(1000, 1);
    const BackupPoint newer = testBackup(2000, 2);
    // An item without the last value is told as a folder: /new gets a slash and covers
    // /new/inside, while /folder, where just the mtime differs, gives no entry. For files, a
    // changed size means modified and a changed mode means metadata.
    const std::vector<CompareEntry> items{
        {CompareEntry::Change::changed, "/z", {"size"}, 5},
        {CompareEntry::Change::changed, "/y", {"mode"}, 5},
        {CompareEntry::Change::changed, "/folder", {"mtime"}, std::nullopt},
        {CompareEntry::Change::added, "/new", {}, std::nullopt},
        {CompareEntry::Change::added, "/new/inside", {}, 1},
        {CompareEntry::Change::removed, "/old", {}, 1},
    };
    std::vector<std::string> told;
    for (const ChangeEntry& one : ChangeSetBuilder::entriesFromCompare(items, older, newer, nullptr))
        told.push_back(testing::PrintToString(one));
    // The entries come out in path order although the items are not given in it: /z is first above
    // and last here.
    EXPECT_THAT(told, ElementsAre("added /new/", "removed /old", "metadata /y", "modified /z"));
}

} // namespace
} // namespace corvane
