/*
 * Adds a folder as a backup disk through the settings pane's model and waits until the stored
 * preferences list a backup there.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Machine/BackupPreferences.h"
#include "Platform/Machine/timemachine-settings/PaneModel.h"
#include "Platform/Threads/MainLoop.h"

#include <gtest/gtest.h>
#include <unistd.h>

using namespace platform;
using namespace platform::timemachine;

namespace {

TEST(PaneModel, HasBackupsMadeToADiskThatWasAdded)
{
    const PracticeMachine machine;
    machine.write("a", "a");
    const std::string disk = machine.folder() + "/disk";
    files::createFolders(disk);
    PaneModel model;
    model.addDisk(disk);
    const auto hasBackup = [] {
        const BackupPreferences preferences = BackupPreferences::read();
        return !preferences.destinations.empty() && !preferences.destinations.front().backups.empty();
    };
    // Pending main loop work has to be run by hand here, as no loop is running; 6000 pauses of 10
    // ms limit the wait to about a minute.
    for (int tries = 0; !hasBackup() && tries < 6000; ++tries) {
        MainLoop::shared().runPending();
        ::usleep(10'000);
    }
    EXPECT_TRUE(hasBackup()) << model.problem.get().value_or("");
}

} // namespace
