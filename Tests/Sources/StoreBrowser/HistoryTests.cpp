/*
 * Checks the history of a single item and the search for items by name. A history is put together
 * from the item's own entries, those of the folders around it, stored or passed reads of backups,
 * and journal events newer than the last backup. The tests write it as one character a backup, so
 * a gap in knowledge stands out from a known absence. Search tests look at the order of the
 * matches, the limits and the exact treatment of text. Both rest on change sets that the fixture
 * writes.
 */
#include "Tests/Sources/StoreBrowser/BrowserTest.h"

namespace corvane {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Certainty = BrowseChange::Certainty;
using Event = ChangeEvent::Kind;

// Search results stay in a member after each call, so a test can check the flags and counts behind
// the names.
struct HistoryTest : BrowserTest {
    /// One character a backup: the number of the version that it holds, "-" for none, "?" for unknown.
    std::string presence(const std::string& file, const std::vector<BackupObservation>& reads = {})
    {
        std::string text;
        for (const FileHistory::Presence& entry : browser.history(path(file), reads).presence) {
            using Kind = FileHistory::Presence::Kind;
            // One digit is enough for the versions 0 to 9; a test with more would get other
            // characters.
            text += entry.kind == Kind::present  ? static_cast<char>('0' + entry.version)
                    : entry.kind == Kind::absent ? '-'
                                                 : '?';
        }
        return text;
    }
    Texts found(const std::string& text, std::int64_t limit = 100, const FolderOverrides& overrides = {},
        std::optional<std::int64_t> hiddenLimit = std::nullopt)
    {
        listing = browser.search(text, limit, overrides, hiddenLimit);
        Texts names;
        for (const SearchResult& result : listing.results)
            names.push_back(name(result.path));
        return names;
    }

    SearchListing listing;
};

TEST_F(HistoryTest, ComesFromOwnEntriesAndThoseOfFoldersAround)
{
    backUp(1, {added("Old/a.txt")});
    backUp(2, {modified("Old/a.txt")});
    backUp(3, {entry("Old", Change::removed, true), moved("Old", "New", true)});
    backUp(4, {modified("New/a.txt")});
    // The removal of the folder ends the file, although the file has no entry of its own in backup
    // 3.
    EXPECT_EQ(presence("Old/a.txt"), "-01--");
    // The move brings version 0 into backup 3. What the new path held before that stays unknown.
    EXPECT_EQ(presence("New/a.txt"), "???01");
    // Worked out from the move of the folder: the rest of the path is put behind the old name.
    EXPECT_EQ(browser.history(path("New/a.txt")).versions.at(0).movedFrom, path("Old/a.txt"));
    EXPECT_EQ(browser.history(path("New/a.txt")).indexStart->id, key(0));
}

TEST_F(HistoryTest, DoesNotCarryAVersionThroughAReplacedFolder)
{
    backUp(1, {added("Swapped/a.txt"), added("Swapped/b.txt"), added("Swapped/c.txt"), added("Filed/a.txt")});
    backUp(2, {replaced("Swapped"), removed("Swapped/b.txt"), replaced("Filed", ItemState::directory, ItemState::file),
                  replaced("Unfiled", ItemState::file)});
    backUp(3, {});
    backUp(4, {removed("Swapped/c.txt"), added("Swapped/d.txt"), modified("Unfiled/a.txt")});
    // The new folder may or may not hold the file, so its version must not be carried on.
    EXPECT_EQ(presence("Swapped/a.txt"), "-0???");
    // The removal in the same backup settles what the replaced folder leaves open.
    EXPECT_EQ(presence("Swapped/b.txt"), "-0---");
    EXPECT_EQ(presence("Swapped/c.txt"), "-011-"); // its removal proves that the new folder had one
    EXPECT_EQ(browser.history(path("Swapped/c.txt")).versions.at(1).certainty, Certainty::inferred);
    // The backslash keeps two question marks and a dash from being read as a trigraph. Added in
    // backup 4, the file was absent since the replacement in backup 2, but before that nothing is
    // known.
    EXPECT_EQ(presence("Swapped/d.txt"), "?\?--0");
    // A file took the folder's place, and a file holds nothing.
    EXPECT_EQ(presence("Filed/a.txt"), "-0---");
    // The modification in backup 4 proves that the file was there before, back to the new folder
    // of backup 2.
    EXPECT_EQ(presence("Unfiled/a.txt"), "??001");
}

TEST_F(HistoryTest, TakesTheCallersReadsBeforeStoredOnes)
{
    // Backup 1 gets no set, which leaves a gap between the read of backup 0 and the next entries.
    addBackup(1);
    backUp(2, {added("other.txt")});
    const auto read = [&](const std::string& file, BackupObservation::State state) {
        BackupObservation observation;
        observation.path = observation.readPath = path(file);
        observation.backupKey = key(0);
        observation.state = state;
        if (state == BackupObservation::State::present)
            observation.signature = VersionSignature();
        return observation;
    };
    EXPECT_EQ(presence("a.txt")[0], '?');
    index.saveBackupReads({read("a.txt", BackupObservation::State::present)});
    // A read of another path changes nothing, so the stored one is used.
    EXPECT_EQ(presence("a.txt", {read("b.txt", BackupObservation::State::absent)})[0], '0');
    // The passed read contradicts the stored one and wins.
    EXPECT_EQ(presence("a.txt", {read("a.txt", BackupObservation::State::absent)})[0], '-');
}

TEST_F(HistoryTest, OfAPackageCountsChangesInsideUnlessItIsHuge)
{
    backUp(1, {entry("Tool.app", Change::added, true)});
    backUp(2, {modified("Tool.app/a")});
    backUp(3, {});
    // The change inside makes version 1 of the package, and the empty set of backup 3 carries it
    // on.
    EXPECT_EQ(presence("Tool.app"), "-011");
    found("Tool.app");
    EXPECT_EQ(listing.results.at(0).lastChange->backupID, key(2));
    EXPECT_EQ(listing.results.at(0).lastChange->kind, BrowseChange::Kind::modified);
    EXPECT_TRUE(listing.results.at(0).isFolder);

    // With this many changes inside, the versions are no longer told apart. Backup 2 becomes
    // unknown too, though its set is the same as before.
    backUp(3, many("Tool.app/x", 5'000));
    EXPECT_EQ(presence("Tool.app"), "-0??");
}

TEST_F(HistoryTest, TellsWhetherTheItemChangedSinceTheLastBackup)
{
    backUp(1, {});
    // Backup 1 ends at event 200, so this event is already in it and the ones from 201 on are not.
    record(150, "before.txt", Event::modified);
    record(201, "after.txt", Event::modified);
    record(202, "Folder", Event::metadata | Event::directory);
    record(203, "Tool.app/inside", Event::created);
    record(204, "Swapped", Event::renamed | Event::directory);
    const auto changed = [&](const std::string& file) { return browser.history(file).changedSinceLastBackup; };
    EXPECT_EQ(changed(path("before.txt")), false);
    EXPECT_EQ(changed(path("after.txt")), true);
    // New metadata of a folder is no change to the folder or to the files in it, whereas an event
    // inside a package changes the package.
    EXPECT_EQ(changed(path("Folder")), false);
    EXPECT_EQ(changed(path("Folder/a.txt")), false);
    EXPECT_EQ(changed(path("Tool.app")), true);
    // A renamed folder affects what lies below it at any depth.
    EXPECT_EQ(changed(path("Swapped/Inner/a.txt")), true);
    EXPECT_EQ(changed("/outside.txt"), std::nullopt);

    loseEventsBefore(300);
    // With events lost, silence proves nothing any more. A change that was seen still counts.
    EXPECT_EQ(changed(path("before.txt")), std::nullopt);
    EXPECT_EQ(changed(path("after.txt")), true);
}

TEST_F(HistoryTest, DatesADeletionThatNoBackupHoldsYet)
{
    backUp(1, {added("own.txt"), added("Moved/a.txt"), added("Back/a.txt"), added("silent.txt")});
    record(201, "own.txt", Event::removed);
    record(202, "Moved/a.txt", Event::modified);
    record(203, "Moved", Event::renamed | Event::directory);
    record(204, "Back", Event::renamed | Event::directory);
    // The folder is on disk again but without a.txt, so its rename does not prove when the file
    // went.
    write("Back/other.txt");
    const std::vector<std::tuple<std::string, std::optional<platform::Time>, Certainty>> cases = {
        {"own.txt", platform::Time{201}, Certainty::certain},
        {"Moved/a.txt", platform::Time{203}, Certainty::certain},
        {"Back/a.txt", platform::Time{204}, Certainty::inferred},
        {"silent.txt", std::nullopt, Certainty::inferred},
    };
    for (const auto& [file, time, certainty] : cases) {
        const FileHistory history = browser.history(path(file));
        EXPECT_TRUE(history.deletion()) << file;
        EXPECT_EQ(history.pendingDeletionAt, time) << file;
        EXPECT_EQ(history.versions.back().endCertainty, certainty) << file;
    }
}

TEST_F(HistoryTest, IsUnsureWithinAnEstimatedBoundary)
{
    backUp(1, {added("a.txt")});
    BackupPoint estimated = point(2);
    estimated.boundaryEstimate = ClosedEventRange{250, 300};
    // Saved directly, because addBackup would store a point with an exact boundary.
    index.saveBackup(estimated);
    listed.with([&](auto& dates) { dates.insert(date(2)); });
    index.replaceSet(setFor(2), {});
    // Event 260 lies within 250 to 300, so backup 2 may have been made before or after the
    // removal.
    record(260, "a.txt", Event::removed);
    const FileHistory history = browser.history(path("a.txt"));
    EXPECT_EQ(history.changedSinceLastBackup, std::nullopt);
    EXPECT_EQ(history.versions.back().endCertainty, Certainty::nearBoundary);
}

TEST_F(HistoryTest, SearchListsShownThenPackagedThenHiddenMatches)
{
    write("z note.txt");
    record(150, "z note.txt", Event::created);
    backUp(1, {added(".note1"), added(".note2"), added("A.app/note"), added("z note.txt"), removed("y NOTE.txt"),
                  added("note/x")});
    // Spaces around the text are dropped and case is ignored. "note/x" is missing because the name
    // has to match, not the folder above it.
    EXPECT_THAT(found(" note "), ElementsAre("y NOTE.txt", "z note.txt", "A.app/note", ".note1", ".note2"));
    EXPECT_EQ(listing.results[0].existsOnMac, false);
    EXPECT_EQ(listing.results[1].existsOnMac, true);
    EXPECT_EQ(listing.results[1].versionCount, 1);
    EXPECT_EQ(listing.results[1].lastChange->changedAt, platform::Time{150});

    EXPECT_EQ(found("note", 4).size(), 4u);
    // Two shown, one packaged and one hidden match fill the four rows. The hidden one left over is
    // counted but does not make the list truncated.
    EXPECT_EQ(std::pair(listing.isTruncated, listing.moreHidden), std::pair(false, std::int64_t(1)));
    // Hidden matches have their own limit here. The packaged match no longer fits, so the list is
    // truncated.
    EXPECT_THAT(found("note", 2, {}, 1), ElementsAre("y NOTE.txt", "z note.txt", ".note1"));
    EXPECT_TRUE(listing.isTruncated);

    FolderOverrides overrides;
    overrides.setFileSetting(path(".note2"), ChangeVisibility::shown);
    overrides.setFolderSetting(path("A.app"), ChangeVisibility::hidden);
    // The settings move matches between the groups: .note2 joins the shown ones, and the file in
    // A.app goes to the hidden ones.
    EXPECT_THAT(found("note", 9, overrides), ElementsAre(".note2", "y NOTE.txt", "z note.txt", ".note1", "A.app/note"));
    EXPECT_THAT(found("  "), IsEmpty());
    EXPECT_THAT(found("note", 0), IsEmpty());
}

TEST_F(HistoryTest, SearchReadsPagesUntilItHasEnough)
{
    std::vector<ChangeEntry> entries = many(".cache/item", 2'000);
    std::ranges::copy(many("item", 2'100), std::back_inserter(entries));
    backUp(1, entries);
    // The hidden matches must not use up the two rows, and the search stops early once it has
    // them.
    EXPECT_THAT(found("item", 2), ElementsAre("item1000.txt", "item1001.txt"));
    EXPECT_TRUE(listing.isPartial);
    EXPECT_EQ(listing.moreHidden, 2'000);
    // The numbers run from 1000 to 3099, so 100 names begin with item3. The limit is not reached,
    // and the search goes to the end.
    EXPECT_EQ(found("item3", 200).size(), 100u);
    EXPECT_FALSE(listing.isPartial);
}

TEST_F(HistoryTest, SearchTakesAnyTextLiterallyAndNamesAsBytes)
{
    // The same accented letter as one character, as a letter with a combining mark, and as a
    // single byte that is not valid UTF-8.
    const std::string composed = "caf\xC3\xA9 one", decomposed = "cafe\xCC\x81 two", latin1 = "caf\xE9 three";
    backUp(1, {added("100%.txt"), added("1000.txt"), added("a_b"), added("axb"), added("it's \"so\" OR not"),
                  added("back\\slash"), added(composed), added(decomposed), added(latin1)});
    // Wildcards and quotes stand for themselves: "00%" must not find 1000.txt, nor "a_" find axb.
    // Either spelling of the accented letter finds both names but not the one with the single
    // byte.
    const std::vector<std::pair<std::string, Texts>> cases = {
        {"%", {"100%.txt"}},
        {"00%", {"100%.txt"}},
        {"a_", {"a_b"}},
        {"\\", {"back\\slash"}},
        {"'s \"so\" OR", {"it's \"so\" OR not"}},
        {"\"", {"it's \"so\" OR not"}},
        {"'; DROP TABLE paths; --", {}},
        {"caf\xC3\xA9", {decomposed, composed}},
        {"cafe\xCC\x81", {decomposed, composed}},
        {"three", {latin1}},
        {"\xFF\xFE\xFD", {}},
    };
    for (const auto& [text, names] : cases)
        EXPECT_EQ(found(text), names) << text;
    // The invalid name has to come back byte for byte, both as a path to look up and in a listing.
    EXPECT_EQ(presence(latin1), "-0");
    EXPECT_THAT(describe(browser.changes({})).at(0), testing::Contains("added " + latin1));
}

} // namespace
} // namespace corvane
