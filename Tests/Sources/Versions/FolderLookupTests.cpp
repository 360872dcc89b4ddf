/*
 * Tests how a folder lookup picks the backup to start from, how it walks to older ones when a
 * backup can't be read, and how the entries of a folder are sorted and filtered. No disk is
 * involved: ScriptedLister throws a chosen error for a backup or returns an empty folder.
 * outcomeOf() turns the result into a short text, so that a whole walk can be compared in one
 * line.
 */
#include "Sources/Backups/ReadError.h"
#include "Sources/Versions/FolderLookup.h"

#include <functional>
#include <gtest/gtest.h>
#include <map>

using namespace corvane;
using platform::Calendar;
using platform::Time;
using Kind = FolderLookup::Outcome::Kind;
using StartKind = FolderLookup::Start::Kind;

namespace {

// A fixed time zone, so that the bounds of a day don't depend on the machine that runs the tests.
const Calendar berlin("Europe/Berlin");

Time at(int month, int day, int hour = 0) { return berlin.date({2026, month, day, hour, 0, 0}).value(); }

TEST(FolderLookup, ChoosesTheBackupOfADay)
{
    FolderLookup::Backups backups = FolderLookup::backupKeys({at(3, 31, 8), at(3, 31), at(3, 30, 9), at(3, 25, 9),
        at(3, 24, 23), at(2, 28, 12), at(2, 28, 12) + 0.5, at(2, 10)});
    // Eight dates give seven backups, because the two that are half a second apart share a key.
    // The result is ordered from old to new, unlike the input.
    ASSERT_EQ(backups.size(), 7u);
    struct Case {
        FolderLookup::Start start;
        Time expected;
    };
    // Now is 31 March, 9:00. Last week means up to the end of 24 March, so 23:00 that day is
    // chosen and not 25 March. A month back there is no 31 February, so 28 February serves. A date
    // stands for its whole day: 1:00 on 25 March finds the backup of 9:00. A date before all
    // backups gets the oldest.
    const Case cases[] = {
        {{StartKind::recently}, at(3, 31, 8)},
        {{StartKind::yesterday}, at(3, 30, 9)},
        {{StartKind::lastWeek}, at(3, 24, 23)},
        {{StartKind::lastMonth}, at(2, 28, 12)},
        {{StartKind::onDate, at(3, 25, 1)}, at(3, 25, 9)},
        {{StartKind::onDate, at(1, 1)}, at(2, 10)},
    };
    for (const Case& example : cases)
        EXPECT_EQ(FolderLookup::chooseBackup(example.start, backups, at(3, 31, 9), berlin)->date, example.expected)
            << static_cast<int>(example.start.kind);
    // The last backup is the newest, 8:00. Once it is thinned, the one at midnight is the most
    // recent.
    backups.back().isThinned = true;
    EXPECT_EQ(FolderLookup::chooseBackup({StartKind::recently}, backups, at(3, 31, 9), berlin)->date, at(3, 31));
    // The front is the oldest backup, and nothing is left to go to from there.
    EXPECT_EQ(FolderLookup::nearestBackup(backups.front(), backups), std::nullopt);
    EXPECT_EQ(FolderLookup::chooseBackup({}, {}, at(3, 31), berlin), std::nullopt);
    // The whole folder name must match, not just its beginning.
    EXPECT_TRUE(FolderLookup::isOnStartupDisk("/VolumesOfMine"));
    EXPECT_FALSE(FolderLookup::isOnStartupDisk("/Volumes/Blue"));
}

/// Lists an empty folder in the backups that have no error.
struct ScriptedLister final : BackupFolderListing {
    BackupFolder listFolder(const std::string&, const BrowseBackup& backup, const BackupFolderEntry::CountsItems&,
        const std::function<bool()>&, const std::function<void(BackupObservation::Source)>&) override
    {
        // A backup without an entry in `errors` falls through to the empty folder, which counts as
        // listed.
        if (const auto error = errors.find(backup.id); error != errors.end())
            throw error->second;
        return {};
    }
    std::map<std::int64_t, ReadError> errors;
};

std::string outcomeOf(const std::map<std::int64_t, ReadError>& errors)
{
    // Indexed by the value of the outcome's kind, so the order must be that of the enum.
    static constexpr const char* kinds[] = {
        "listed", "notThere", "cloud", "none", "disk", "unreadable", "cancelled", "failed"};
    ScriptedLister lister;
    lister.errors = errors;
    const FolderLookup::Backups backups = {BrowseBackup::forKey(1), BrowseBackup::forKey(2), BrowseBackup::forKey(3)};
    // Starts at backup 3, the newest, so the walk can go on to 2 and 1.
    const FolderLookup::Outcome outcome = FolderLookup::look(
        "/a", backups.back(), backups, lister, nullptr, [] { return false; }, nullptr);
    std::string text = kinds[static_cast<int>(outcome.kind)];
    // The text is the kind, the backup with its disk, then the skipped ones: "listed 1 -3 -2" was
    // found in 1 after 3 and 2 were passed over.
    if (outcome.backup)
        text += " " + std::to_string(outcome.backup->id) + outcome.backup->disk.value_or("");
    for (const BrowseBackup& backup : outcome.skipped)
        text += " -" + std::to_string(backup.id);
    return text + (outcome.text.empty() ? "" : ": " + outcome.text);
}

TEST(FolderLookup, WalksToOlderBackups)
{
    using Error = ReadError::Kind;
    const ReadError gone = Error::snapshotGone;
    const ReadError removed = Error::backupNotOnDestination;
    const ReadError green = ReadError::otherDiskNotConnected("Green", false);
    const ReadError red = ReadError::otherDiskNotConnected("Red", false);
    EXPECT_EQ(outcomeOf({}), "listed 3");
    EXPECT_EQ(outcomeOf({{3, gone}, {2, removed}}), "listed 1 -3 -2");
    EXPECT_EQ(outcomeOf({{3, gone}, {2, removed}, {1, gone}}), "none -3 -2 -1");
    // A backup on another disk is passed over without being named as skipped. If no older one can
    // be listed, the first such disk is reported, as in the next line.
    EXPECT_EQ(outcomeOf({{3, green}}), "listed 2");
    EXPECT_EQ(outcomeOf({{3, green}, {2, red}, {1, gone}}), "disk 3Green");
    // That the folder isn't in a backup is an answer, so the walk ends at 2 and doesn't try 1. The
    // errors below end it at 3 in the same way.
    EXPECT_EQ(outcomeOf({{3, gone}, {2, Error::fileNotInBackup}}), "notThere 2 -3");
    EXPECT_EQ(outcomeOf({{3, Error::isFolder}}), "notThere 3");
    EXPECT_EQ(outcomeOf({{3, Error::onlyInCloud}}), "cloud 3");
    EXPECT_EQ(outcomeOf({{3, Error::notPermitted}}), "unreadable 3");
    EXPECT_EQ(outcomeOf({{3, Error::cancelled}}), "cancelled");
    EXPECT_EQ(outcomeOf({{3, ReadError::destinationNotConnected()}}), "disk 3");
    EXPECT_EQ(outcomeOf({{3, ReadError::needsClick(5)}}), "failed 3: needs a click (5 bytes)");
}

TEST(BackupFolder, ShowsWhatFitsTheTypedName)
{
    const auto names = [](const std::string& typed) {
        BackupFolder folder;
        for (const char* name : {"Q10 Report.pages", "reports", "R\u00EBport", ".git", "Q3 Report.pages"})
            folder.entries.push_back({.name = name});
        folder.sortByName();
        std::string text;
        for (const BackupFolderEntry* entry : folder.filteredEntries(typed))
            text += entry->name + "|";
        return text;
    };
    // A lone blank counts as nothing typed. Numbers sort by value, Q3 before Q10, and the accent
    // is ignored in sorting but not in the filter below.
    EXPECT_EQ(names(" "), "Q3 Report.pages|Q10 Report.pages|R\u00EBport|reports|");
    EXPECT_EQ(names("report"), "Q3 Report.pages|Q10 Report.pages|reports|");
    // Hidden items appear only when the typed name asks for them; the blanks around it are
    // dropped.
    EXPECT_EQ(names(" .git "), ".git|");
}

} // namespace
