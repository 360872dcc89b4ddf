/*
 * Checks how folders left behind on a backup disk are recognised, judged, stored and reported.
 * Folder::parse reads date and kind from a name, check compares that date with the backups to find
 * the stuck ones, and the names go into a Result that can be encoded, decoded and turned into a
 * Report with its sentences. needsCheck and keepCurrentDestinations tell when a check is due and
 * which results still apply. The last test takes the same path from a practice machine's
 * preferences and disk folder to the stuck names.
 */
#include "Sources/Health/BackupLeftovers.h"

#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Index/PreferencesBackupCatalog.h"

#include <gtest/gtest.h>

using namespace corvane;
using namespace corvane::BackupLeftovers;
using platform::Calendar;
using platform::Time;

namespace {

const Calendar utc("UTC");
const Calendar berlin("Europe/Berlin");

std::vector<std::string> namesOf(const std::vector<Folder>& folders)
{
    std::vector<std::string> names;
    for (const Folder& folder : folders)
        names.push_back(folder.name);
    return names;
}

TEST(BackupLeftovers, AreKnownByTheirNames)
{
    const std::string name = "2024-02-29-235959.interrupted";
    EXPECT_EQ(Folder::parse(name, utc), (Folder{name, {1709251199}, Kind::interrupted}));
    // The name holds local time. Berlin is an hour ahead of UTC in February, so the same digits
    // mean 1709251199 - 3600 = 1709247599.
    EXPECT_EQ(Folder::parse("2024-02-29-235959.previous", berlin)->date, Time{1709247599});

    // The whole name has to match, including letter case and the number of digits, and the date
    // has to exist: 29 February 2023, month 13 and hour 24 are refused.
    for (const char* other :
        {"2024-02-29-235959", "2024-02-29-235959.", "2024-02-29-235959.Previous", "2024-02-29-235959.previous.1",
            "2024-02-29-235959.backup", "2024-2-29-235959.previous", "2024-02-29-23595.previous",
            "2024-02-29-23595x.previous", "2023-02-29-235959.previous", "2024-13-01-000000.previous",
            "2024-12-01-240000.previous", "x2024-02-29-235959.previous", "", ".previous"})
        EXPECT_EQ(Folder::parse(other, utc), std::nullopt) << other;
}

TEST(BackupLeftovers, AreStuckOnceTwoLaterBackupsLeftThem)
{
    const std::string name = "2024-03-05-101500.previous";
    const Time date = Folder::parse(name, utc)->date;
    struct Case {
        std::vector<double> later;
        bool isStuck;
    };
    // Numbers are seconds after the folder's date, and two backups must count. One counts if it is
    // later, unless the distance is a multiple of 900 seconds up to 93600, which may be a shift
    // between time zones. So 3601 and 7201 make two, while 900 drops out and leaves 3601 alone.
    // Fractions are cut first: 3600.9 becomes 3600, four quarters of an hour, and drops out too.
    const Case cases[] = {{{}, false}, {{3601}, false}, {{3601, 7201}, true}, {{901, 93601}, true},
        {{900, 3601}, false},    // maybe the folder's own backup, named in another time zone
        {{93600, 3601}, false},  // the widest shift that there is
        {{94500, 3601}, true},   // a quarter of an hour more is none
        {{0.5, 3601}, false},    // within the same second
        {{3600.9, 3601}, false}, // whole seconds count
        {{-3601, 3601}, false}};
    for (const Case& one : cases) {
        std::vector<Time> backups;
        for (const double seconds : one.later)
            backups.push_back(date + seconds);
        // "Documents" is no leftover's name and must not add to the count.
        EXPECT_EQ(check({name, "Documents"}, backups, utc).size(), one.isStuck ? 1u : 0u)
            << testing::PrintToString(one.later);
    }
    const std::vector<std::string> names{"2024-03-05-101500.previous", "2024-03-05-101500.interrupted",
        "2024-03-04-101500.previous", "2024-03-06-101500.previous"};
    // The folder of 6 March is later than both backups and drops out. The others come oldest
    // first, with interrupted before previous where the dates are equal.
    EXPECT_EQ(namesOf(check(names, {date + 3601, date + 7201}, utc)),
        (std::vector<std::string>{names[2], names[1], names[0]}));
}

TEST(BackupLeftovers, ResultsAreStoredByDestination)
{
    // Fractions are dropped on construction, 100.9 to 100 and 50.5 to 50, so a result read back
    // equals the one that was written.
    const Result first("A", "uuid-1", {100.9}, Time{50.5}, {"2024-03-05-101500.previous"});
    const Result second("B", "UUID-2", {200}, std::nullopt, {});
    EXPECT_EQ(first.checkedAt, Time{100});
    // Passed in reverse, to show that the text is ordered by destination. B has no newest backup,
    // so its entry leaves that key out.
    const std::string text = encodeResults({second, first});
    EXPECT_EQ(text, R"([{"checked_at":100,"destination":"A","folders":["2024-03-05-101500.previous"],)"
                    R"("newest_backup":50,"volume":"uuid-1"},)"
                    R"({"checked_at":200,"destination":"B","folders":[],"volume":"UUID-2"}])");
    EXPECT_EQ(decodeResults(text), (std::vector{first, second}));
    // Damaged text gives an empty list and no exception, also where just the closing brackets are
    // missing.
    for (const char* damaged : {"", "{}", "[{}]", "[5]", "[{\"destination\":\"A\"", "\xff"})
        EXPECT_EQ(decodeResults(damaged), std::vector<Result>()) << damaged;
    EXPECT_EQ(decodeResults(std::nullopt), std::vector<Result>());

    TMDestination destination{.id = "A"};
    destination.volumeUUIDs = {"UUID-0", "UUID-1"};
    // "uuid-1" matches "UUID-1", as letter case does not count. The second result goes because its
    // destination B is not in the list.
    EXPECT_EQ(keepCurrentDestinations({first, second}, {destination}), std::vector{first});
    destination.volumeUUIDs = {"UUID-0"};
    EXPECT_TRUE(keepCurrentDestinations({first, second}, {destination}).empty());
}

TEST(BackupLeftovers, ADestinationIsCheckedOncePerBackup)
{
    TMDestination destination{.id = "A"};
    destination.backupDates = {{200}, {100}};
    EXPECT_FALSE(needsCheck(destination, std::nullopt)) << "its volume can't be found";
    destination.volumeUUIDs = {"U"};
    EXPECT_TRUE(needsCheck(destination, std::nullopt));
    EXPECT_TRUE(needsCheck(destination, Result("A", "U", {300}, std::nullopt, {})));
    // The check saw 199 as the newest backup and there is one at 200 now, so another is due. The
    // time of the check, 300, does not matter for this.
    EXPECT_TRUE(needsCheck(destination, Result("A", "U", {300}, Time{199}, {})));
    EXPECT_FALSE(needsCheck(destination, Result("A", "U", {300}, Time{200}, {})));
    destination.backupDates = {};
    // Without a backup there is nothing to compare folders with.
    EXPECT_FALSE(needsCheck(destination, std::nullopt));
}

TEST(BackupLeftovers, AreReportedInWords)
{
    const Result one("B", "U1", {1000}, Time{900}, {"2024-09-02-101500.previous"});
    // "?" cannot be parsed and is not counted: this result has three names but reports 2
    // leftovers, and the next one, with nothing else, gets no report.
    const Result two(
        "A", "U2", {1000}, std::nullopt, {"2024-09-02-101500.previous", "?", "2024-01-24-101500.interrupted"});
    const Result none("C", "U3", {1000}, Time{900}, {"?"});
    // The callback says yes to U1 alone. For A on U2 the detail text therefore adds when it was
    // last checked, and for B it does not.
    const std::vector<Report> found = reports(
        {one, two, none}, [](const std::string& uuid) { return uuid == "U1"; }, utc);
    ASSERT_EQ(found.size(), 2u);
    // A comes first although it was passed second.
    EXPECT_EQ(found[0].destinationID, "A");

    const auto day = [](Time date) { return date < Time{1720000000} ? "24 Jan" : "2 Sep"; };
    const auto when = [](Time) { return "today, 14:10"; };
    // The range runs from oldest to newest, although the names were listed the other way round.
    EXPECT_EQ(found[0].line(day), "2 leftovers from old backups are stuck (24 Jan – 2 Sep)");
    EXPECT_EQ(found[0].lineWithDiskName(day, "NAS"), "NAS: 2 leftovers from old backups are stuck (24 Jan – 2 Sep)");
    EXPECT_EQ(found[0].detailText({}, when),
        "Time Machine can’t delete them; they take up space on the backup disk. Last checked today, 14:10.");
    EXPECT_EQ(found[1].lineWithDiskName(day, {}), "1 leftover from an old backup is stuck (from 2 Sep)");
    const char* meaning = "Time Machine can’t delete it; it takes up space on the backup disk.";
    EXPECT_EQ(found[1].detailText({}, when), meaning);
    // Whole seconds are compared, so a backup at 900.9 is still the one at 900 that the check
    // knew.
    EXPECT_EQ(found[1].detailText(Time{900.9}, when), meaning);
    EXPECT_FALSE(found[1].isCurrent(Time{901})) << "a backup has completed since";
    EXPECT_EQ(Report().lineWithDiskName(day, "NAS"), "");

    // Stays in force to the end of the test, so the English sentences have to be checked before
    // it.
    const UILanguage::Override german("de");
    EXPECT_EQ(found[0].line(day), "2 Überreste alter Backups stecken fest (24 Jan – 2 Sep)");
}

TEST(BackupLeftovers, AreFoundOnABackupDisk)
{
    PracticeMachine machine;
    machine.addDisk("Backups");
    machine.write("a.txt", "a");
    std::vector<PracticeBackup> backups;
    for (const double seconds : {0, 3611, 7205}) // exact hours would count as another time zone's
        backups.push_back(machine.backUp({.at = Time{1'710'000'000 + seconds}}));
    // The first backup has two later ones, so its folder is stuck. The folder named after the
    // third has none, and "notes" is no leftover's name.
    const std::string stuck = backups[0].name + ".previous";
    for (const std::string& name : {stuck, backups[2].name + ".interrupted", std::string("notes")})
        platform::files::createFolders(platform::paths::append(machine.diskFolder("Backups"), name));

    const Sources sources = Sources::live();
    const TMDestination destination = TMPreferences::parse(platform::files::read(TMPreferences::filePath())).front();
    ASSERT_TRUE(needsCheck(destination, std::nullopt));
    const std::optional<MountTable::Volume> volume = sources.mounted(destination.volumeUUIDs);
    // Ends the test if the volume is not found, as the lines below dereference it.
    ASSERT_TRUE(volume);
    EXPECT_EQ(volume->uuid, destination.volumeUUIDs.front());
    const std::vector<std::string> names = sources.list(volume->path);
    EXPECT_EQ(namesOf(check(names, destination.backupDates, berlin)), std::vector{stuck});

    machine.detach("Backups");
    EXPECT_EQ(sources.mounted(destination.volumeUUIDs), std::nullopt);
    // Listing the remembered path of a detached disk fails with an exception, so it cannot be
    // taken for a disk without leftovers.
    EXPECT_THROW(sources.list(volume->path), platform::SystemError);
}

} // namespace
