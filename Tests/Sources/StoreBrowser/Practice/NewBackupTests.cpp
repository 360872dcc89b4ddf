#include "Examples/PracticeMachine/Indexed/IndexedMachine.h"
#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Base/StoreLocation.h"
#include "Sources/StoreBrowser/StoreBrowser.h"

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
    machine.index();
    machine.write("Documents/old.txt", "backed up");
    machine.write("Documents/new.txt", "backed up");
    const PracticeBackup newest = machine.backUp();
    machine.write("Documents/later.txt", "not backed up");
    machine.checkpoint();

    StoreBrowser browser(StoreLocation::defaultStore(), std::make_shared<LiveFileSystem>(), machine.home());
    browser.backupList = StoreBrowser::urlBox(TMPreferences::filePath());
    const GlanceQuery query{.now = platform::Time::now(), .overrides = {}};
    EXPECT_EQ(browser.glance(query).pending, GlancePending{.documents = 1});
    EXPECT_EQ(browser.pendingSummary({}), (PendingSummary{newest.date, {.documents = 1}}));

    machine.detach("Backups"); // nobody can tell now which of the three it holds
    EXPECT_EQ(browser.glance(query).pending, std::nullopt);
    EXPECT_EQ(browser.pendingSummary({}), std::nullopt);
}

} // namespace
} // namespace corvane
