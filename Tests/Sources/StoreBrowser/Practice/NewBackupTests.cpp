/*
 * Checks on a practice machine how StoreBrowser treats a backup that the index has not taken in,
 * once one of this computer and once one of another. Each test makes its backups first and then
 * builds a browser over the default store, with the backup list read from the Time Machine
 * preferences. The answers are compared with what backUp() returned.
 */
#include "Examples/PracticeMachine/Indexed/IndexedMachine.h"
#include "Platform/Machine/Destinations.h"
#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Base/StoreLocation.h"
#include "Sources/StoreBrowser/StoreBrowser.h"
#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>

namespace corvane {
namespace {

/// The index learns of a backup minutes later.
TEST(NewBackup, HoldsWhatChangedBeforeItAsSoonAsItIsListed)
{
    IndexedMachine machine;
    machine.addDisk("Backups");
    machine.backUp();
    machine.write("Documents/old.txt", "indexed");
    machine.backUp();
    // The last index() comes before the last backUp(), so the newest backup is one that the index
    // has not seen.
    machine.index();
    machine.write("Documents/old.txt", "backed up");
    machine.write("Documents/new.txt", "backed up");
    const PracticeBackup newest = machine.backUp();
    machine.write("Documents/later.txt", "not backed up");
    machine.checkpoint();

    StoreBrowser browser(StoreLocation::defaultStore(), std::make_shared<LiveFileSystem>(), machine.home());
    browser.backupList = StoreBrowser::urlBox(TMPreferences::filePath());
    const GlanceQuery query{.now = platform::Time::now(), .overrides = {}};
    // Three documents were written since index(), but old.txt and new.txt are in the newest
    // backup. Only later.txt follows it, hence 1 and not 3.
    EXPECT_EQ(browser.glance(query).pending, GlancePending{.documents = 1});
    EXPECT_EQ(browser.pendingSummary({}), (PendingSummary{newest.date, {.documents = 1}}));

    machine.detach("Backups"); // nobody can tell now which of the three it holds
    // Null and not a count of zero, which would claim that nothing is pending.
    EXPECT_EQ(browser.glance(query).pending, std::nullopt);
    EXPECT_EQ(browser.pendingSummary({}), std::nullopt);
}

/// The other computer's disk is connected so that its backups can be read.
TEST(NewBackup, OfAnotherComputerIsOnlyLookedInto)
{
    IndexedMachine machine;
    machine.addDisk("Own");
    machine.write("Documents/a.txt", "mine");
    machine.backUp();
    const PracticeBackup own = machine.backUp();
    machine.index();

    const std::string disk = machine.path("../stick");
    machine.makeFolder(disk);
    std::optional<TestVariable> otherComputer(std::in_place, "CORVANE_SYSTEM_ROOT", machine.path("../other machine"));
    const PracticeBackup others = machine.backUp({.to = platform::timemachine::addDestination(disk).id});
    // The variable must be gone before the disk is added again and the browser is made, or both
    // would still run as the other computer.
    otherComputer.reset();
    platform::timemachine::addDestination(disk);

    StoreBrowser browser(StoreLocation::defaultStore(), std::make_shared<LiveFileSystem>(), machine.home());
    browser.backupList = StoreBrowser::urlBox(TMPreferences::filePath());
    const std::optional<Glance> glance = browser.glance({.now = platform::Time::now(), .overrides = {}});
    // The other computer's backup was made later, so this fails if the date alone decides which is
    // the newest.
    EXPECT_EQ(glance->newestBackup.value().id, own.key());
    EXPECT_EQ(browser.currentBackupList()->readableDates().back(), others.date) << "for Find in Backups";

    const std::string file = machine.path("Documents/a.txt");
    const BackupObservation read(file, others.key(), std::nullopt, BackupObservation::State::present, std::nullopt,
        std::nullopt, BackupObservation::Source::backupDisk, platform::Time::now());
    const auto holds = [&](const FileHistory& history) {
        return std::ranges::any_of(history.presence, [&](const auto& one) { return one.backup.id == others.key(); });
    };
    // The foreign backup enters a history only through an observation that the caller passes in,
    // as on the next line.
    EXPECT_FALSE(holds(browser.history(file)));
    EXPECT_TRUE(holds(browser.history(file, {read})));
}

} // namespace
} // namespace corvane
