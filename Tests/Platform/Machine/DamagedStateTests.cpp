/*
 * Breaks the machine's own state files and checks what follows: a refused backup that can be
 * mended, an error that leaves the file alone, or a reader that waits for the writer. Where
 * backups have to survive, a PracticeMachine makes one before the damage, and a later backup shows
 * whether things work again. The last test needs only a folder, a lock and a second thread.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Disks/StateFile.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupVolume.h"
#include "Platform/Machine/Destinations.h"
#include "Platform/Machine/StateFolder.h"
#include "Tests/Support/TestFolder.h"

#include <atomic>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/file.h>
#include <thread>
#include <unistd.h>

// What becomes of backups when the machine's own files are damaged, or can't be read.

using namespace platform;
using namespace platform::timemachine;
using testing::HasSubstr;
using testing::SizeIs;

namespace {

std::string disksFile() { return machine::path("/private/var/disks.plist"); }
std::string preferencesFile() { return machine::path(machine::timeMachinePreferences); }

TEST(DamagedState, OfAListCostsTheListButNoBackup)
{
    for (std::string (*const file)() : {disksFile, preferencesFile}) {
        for (const std::string& damaged : {std::string(), std::string(100, '\0'), std::string("bplist00")}) {
            PracticeMachine machine;
            const std::string disk = machine.path("../disk");
            machine.makeFolder(disk);
            machine.write("a", "a");
            addDestination(disk);
            machine.backUp();
            files::writeQuickly(file(), damaged);

            EXPECT_THROW(backUp({}), BackupError);
            // The broken bytes must outlive the refused backup, unchanged, under the path that
            // damagedCopy gives.
            EXPECT_EQ(files::read(disks::damagedCopy(file())), damaged);
            const BackupPreferences preferences = BackupPreferences::read();
            // The two losses show in different places. Damaged preferences are told by loss(). A
            // damaged disk list leaves the destination in the preferences, so at(0) finds it, and
            // its refusal is the failure that the backup reported.
            if (file == preferencesFile)
                EXPECT_THAT(preferences.loss().value_or(""), HasSubstr("backed up again"));
            else
                EXPECT_EQ(BackupReport::latest()->failure, refusalOf(preferences.destinations.at(0)));

            // The disk still holds the backup from before the damage. Adding it again must find
            // that one, and 0 copied files show that the next backup builds on it.
            const Destination again = addDestination(disk);
            EXPECT_EQ(refusalOf(again), std::nullopt);
            EXPECT_THAT(again.backups, SizeIs(1));
            EXPECT_EQ(machine.backUp({.to = again.id}).progress.copiedFiles, 0);
            EXPECT_EQ(BackupPreferences::read().loss(), std::nullopt);
        }
    }
}

TEST(DamagedState, IsNotThatOfAFileThatCannotBeReadNow)
{
    const PracticeMachine machine;
    // This call and the next two see to it that all three files exist, as each is moved away
    // below.
    computerUUID();
    disks::adoptFolder(machine.home());
    BackupPreferences::change([](BackupPreferences& preferences) { preferences.skippedPaths = {"/a"}; });
    const struct {
        std::string file;
        void (*use)();
    } cases[] = {
        {disksFile(),
            [] { disks::DiskRegistry::change([](disks::DiskRegistry& registry) { registry.disks.clear(); }); }},
        {preferencesFile(), [] { BackupPreferences::change([](BackupPreferences&) {}); }},
        {stateFile("computer-uuid"), [] { computerUUID(); }},
    };
    for (const auto& [file, use] : cases) {
        files::move(file, file + ".away");
        ASSERT_EQ(::symlink(file.c_str(), file.c_str()), 0); // fails with ELOOP, also for root
        EXPECT_THROW(use(), SystemError) << file;
        // Had the change taken the failure for damage and written a new file, the link would be
        // gone.
        EXPECT_EQ(files::info(file)->kind, FileInfo::Kind::link) << file;
    }
}

TEST(DamagedState, OfTheComputersUUIDIsMendedByTakingTheBackupsOver)
{
    PracticeMachine machine;
    machine.addDisk("Backups");
    machine.backUp();
    const std::string onDisk = machine.diskFolder("Backups") + "/.timemachine/computer-uuid";
    for (const std::string& file : {stateFile("computer-uuid"), onDisk}) {
        for (const std::string& damaged : {std::string(), std::string(36, '\0'), std::string(4096, 'x')}) {
            files::writeQuickly(file, damaged);
            // Each of the six rounds needs the one before it to end mended, or this refusal would
            // prove nothing about the new damage.
            EXPECT_THROW(machine.backUp(), BackupError);
            inheritBackups(machine.destination("Backups"));
            machine.backUp();
        }
    }
}

TEST(DamagedState, IsNotSeenWhileAFileIsOverwritten)
{
    const TestFolder folder;
    const std::string path = folder / "state";
    files::writeQuickly(path, "half");
    const Descriptor writer(::open(path.c_str(), O_WRONLY | O_CLOEXEC));
    // The lock belongs to this open file, so a reader that opens the path itself has to wait for
    // it, even in the same process.
    ASSERT_EQ(::flock(writer.get(), LOCK_EX), 0);
    std::atomic<bool> reads = false;
    std::optional<std::string> read;
    std::jthread reader([&] {
        reads = true;
        read = disks::readStateFile(path);
    });
    while (!reads)
        std::this_thread::yield();
    ::usleep(50'000); // a reader that doesn't wait has read by now
    ASSERT_EQ(::pwrite(writer.get(), "whole", 5, 0), 5);
    ASSERT_EQ(::flock(writer.get(), LOCK_UN), 0);
    // Only after the join may this thread look at the result, which isn't atomic.
    reader.join();
    EXPECT_EQ(read, "whole");
}

} // namespace
