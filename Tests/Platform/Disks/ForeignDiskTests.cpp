/*
 * Sets up disks and files of somebody else's around a practice machine and checks what adding a
 * destination and backing up make of them. A test prepares the state with plain system calls such
 * as symlink, chmod or mount, then calls addDestination, backUp or refusalOf and looks at the
 * exception, the latest BackupReport and the files afterwards. Tests about refused permissions run
 * inside asOrdinaryUser, because root would simply pass the checks. Tests that need a mount are
 * skipped where mounting fails, and they detach it again in their last lines.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/Destinations.h"
#include "Platform/Machine/Exclusions.h"
#include "Platform/Machine/Schedule.h"
#include "Tests/Platform/Disks/OrdinaryUser.h"
#include "Tests/Support/TestFolder.h"

#include <cerrno>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

// Disks and files that are not the user's own.

using namespace platform;
using namespace platform::timemachine;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

TEST(ForeignDisk, SteersNoPath)
{
    PracticeMachine machine;
    machine.write("Documents/letter", "text");
    // The mark holds a relative path where a UUID belongs. Used as a folder's name it would lead
    // into the user's Documents, so the destination must come back with a proper UUID and not with
    // the mark's text.
    machine.write("../bad mark/.timemachine/volume-uuid", "../../../home/me/Documents");
    EXPECT_TRUE(disks::isUUID(addDestination(machine.path("../bad mark")).volumeUUID));

    machine.makeFolder("../linked");
    // Here the whole mark folder is a link to Documents. Whatever is written to .timemachine would
    // land among the user's files, so the disk is refused.
    ASSERT_EQ(::symlink(machine.path("Documents").c_str(), machine.path("../linked/.timemachine").c_str()), 0);
    EXPECT_THROW(addDestination(machine.path("../linked")), BackupError);

    const std::string leftover = machine.path("../leftover/2024-03-05-141502.inProgress");
    machine.makeFolder(leftover);
    // A link inside an unfinished backup leads to Documents. Clearing the leftover must remove the
    // link itself: the unchanged mode and the one remaining file show that neither a chmod nor a
    // removal has followed it.
    ASSERT_EQ(::symlink(machine.path("Documents").c_str(), (leftover + "/link").c_str()), 0);
    const std::uint32_t mode = files::info(machine.path("Documents"))->mode;
    machine.backUp({.to = addDestination(paths::parent(leftover)).id});
    EXPECT_FALSE(files::exists(leftover));
    EXPECT_EQ(files::info(machine.path("Documents"))->mode, mode);
    EXPECT_THAT(files::contents(machine.path("Documents")), ElementsAre("letter"));
}

TEST(ForeignDisk, IsOnlyReadUntilItsBackupsAreInherited)
{
    PracticeMachine machine;
    machine.write("thesis", "text");
    const std::string disk = machine.path("../stick");
    machine.makeFolder(disk);
    // Names like 2024-03-05-141502 carry no fraction of a second, so a finer time might not equal
    // the date that is read back from the disk.
    const Time now{static_cast<double>(Time::now().floorSeconds())};
    const PracticeBackup first = machine.backUp({.at = now, .to = addDestination(disk).id});

    // Another system root makes the same process look like another computer. The variable is held
    // in an optional so that reset() can bring the first computer back midway.
    std::optional<TestVariable> otherComputer(std::in_place, "CORVANE_SYSTEM_ROOT", machine.path("../other machine"));
    const Destination destination = addDestination(disk);
    EXPECT_THAT(destination.backups, ElementsAre(first.date));
    EXPECT_THAT(refusalOf(destination).value_or(""), HasSubstr("another computer's"));
    EXPECT_TRUE(isBackupDue()) << "the other computer's don't count";
    EXPECT_THROW(machine.backUp(), BackupError);
    // The report must carry the very reason that refusalOf gives; inheriting then empties it.
    EXPECT_EQ(BackupReport::latest()->failure, refusalOf(destination));

    inheritBackups(destination);
    EXPECT_EQ(BackupReport::latest()->failure, "");
    // The unchanged thesis is already in the inherited backup. A count above 0 would mean that the
    // history had been started afresh.
    EXPECT_EQ(machine.backUp().progress.copiedFiles, 0);

    // Inheriting moves the ownership and doesn't share it: back on the first computer, the same
    // disk is refused as foreign.
    otherComputer.reset();
    EXPECT_THROW(machine.backUp(), BackupError);
    EXPECT_TRUE(BackupPreferences::read().destinations.at(0).isForeign) << "the other computer took them over";
}

TEST(ForeignDisk, HoldsUpNoBackupToAnotherIfItsListCannotBeRead)
{
    asOrdinaryUser([] {
        PracticeMachine machine;
        machine.addDisk("Locked");
        machine.addDisk("Own");
        // 0300 leaves writing and searching but no reading, so files inside can be reached by name
        // while the folder can't be listed.
        ASSERT_EQ(::chmod((machine.diskFolder("Locked") + "/.timemachine").c_str(), 0300), 0);
        EXPECT_TRUE(isBackupDue());
        // The first run fails on the locked disk and the second gets to the other one, so an
        // unreadable disk costs one attempt and doesn't hold up the rest.
        EXPECT_THROW(machine.backUp(), BackupError);
        machine.backUp();
        EXPECT_EQ(machine.backups("Own").size(), 1u);
        ::chmod((machine.diskFolder("Locked") + "/.timemachine").c_str(), 0700);
    });
}

TEST(ForeignDisk, IsNotCalledAbsentIfItMayNotBeRead)
{
    asOrdinaryUser([] {
        PracticeMachine machine;
        machine.makeFolder("../stick");
        const Destination destination = addDestination(machine.path("../stick"));
        const std::string disk = diskOf(destination)->point;
        // Mode 0 forbids even searching, so a lookup inside fails with EACCES and not with ENOENT.
        // The two must be kept apart: this disk is refused with a reason, while the one moved to
        // `pocket` further down is merely absent and gives no refusal.
        ASSERT_EQ(::chmod((disk + "/.timemachine").c_str(), 0), 0);
        EXPECT_THROW(machine.backUp(), BackupError);
        const std::string failure = BackupReport::latest()->failure;
        EXPECT_EQ(failure, "The backups in " + disk + " can't be read: Permission denied.");
        EXPECT_EQ(refusalOf(destination), failure);
        ::chmod((disk + "/.timemachine").c_str(), 0700);
        files::move(disk, machine.path("../pocket"));
        EXPECT_EQ(refusalOf(destination), std::nullopt);
    });
}

TEST(ForeignDisk, CanBeInheritedWhenItIsFull)
{
    const TestFolder disk;
    if (::mount("practice", disk.path().c_str(), "tmpfs", 0, "size=64k") != 0)
        GTEST_SKIP() << "this takes the right to mount";
    const std::string mark = disk / ".timemachine/computer-uuid";
    const std::string uuid = newUUID();
    disks::writeMark(disk.path(), "computer-uuid", newUUID());
    ::chmod(mark.c_str(), 0640);
    const Descriptor filling(::open((disk / "rest").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
    // Single bytes, so that the loop goes on until not even one more fits. Larger blocks could
    // leave a remainder free.
    while (::write(filling.get(), "x", 1) == 1)
        continue;

    // A new file beside the mark would need space that is no longer there, while a UUID of the
    // same length fits over the old one. The mode set before must survive this too.
    disks::writeMark(disk.path(), "computer-uuid", uuid);
    EXPECT_EQ(disks::readMark(disk.path(), "computer-uuid"), uuid);
    EXPECT_EQ(files::info(mark)->mode, 0640u);
    // A second hard link makes `letter` another name of the mark's inode. Overwriting the mark
    // would change that file as well, so writeMark has to throw and leave the former UUID in both.
    ASSERT_EQ(::link(mark.c_str(), (disk / "letter").c_str()), 0);
    EXPECT_THROW(disks::writeMark(disk.path(), "computer-uuid", newUUID()), SystemError);
    EXPECT_EQ(files::read(disk / "letter"), uuid) << "a prepared disk doesn't choose what is overwritten";
    ::umount2(disk.path().c_str(), MNT_DETACH);
}

TEST(ForeignFiles, AreReportedIfUnreadableAndLoseSetUserIDIfNot)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root can make another user's files";
    const TestFolder home;
    // The ordinary user has to get into a folder that root made.
    ASSERT_EQ(::chmod(home.path().c_str(), 0755), 0);
    files::writeQuickly(home / "key", "secret", 0600);
    files::writeQuickly(home / "tool", "program");
    // 06755 is 0755 with the set-user-ID and set-group-ID bits. The copy would belong to the user
    // who backs up, so with these bits it would run with his rights for whoever starts it.
    ASSERT_EQ(::chmod((home / "tool").c_str(), 06755), 0);
    asOrdinaryUser([&] {
        PracticeMachine machine;
        machine.addDisk("Backups");
        const TestVariable volume("CORVANE_DATA_VOLUME", home.path());
        EXPECT_EQ(files::info(machine.backUp().folder + "/Data" + home / "tool")->mode, 0755u);
        EXPECT_THAT(
            BackupReport::latest()->lines(), ElementsAre("Not backed up: " + home / "key" + ": Permission denied"));
        // The source still has 06755 and its copy 0755. This difference must not make the tool
        // look changed, or it would be copied again at each backup.
        EXPECT_EQ(machine.backUp().progress.copiedFiles, 0);
    });
}

TEST(ForeignFiles, OnAnotherFileSystemAreCalledExcluded)
{
    PracticeMachine machine;
    machine.addDisk("Backups");
    machine.makeFolder("Photos");
    if (::mount("practice", machine.path("Photos").c_str(), "tmpfs", 0, nullptr) != 0)
        GTEST_SKIP() << "this takes the right to mount";
    machine.write("Photos/wedding", "picture");
    EXPECT_FALSE(machine.backUp().has("Photos"));
    EXPECT_EQ(BackupReport::latest()->leftOut.at(0).error, EXDEV);
    EXPECT_TRUE(Exclusions(BackupPreferences::read()).covers(machine.path("Photos/wedding")));
    ::umount2(machine.path("Photos").c_str(), MNT_DETACH);
}

TEST(ForeignFiles, AreOnlyThoseThatABindMountBringsIn)
{
    PracticeMachine machine({.recordsEvents = true});
    machine.addDisk("Backups");
    machine.write("Music/song", "la");
    const std::string outside = paths::append(machine.folder(), "outside");
    machine.write(paths::append(outside, "photo"), "picture");
    machine.write("Archive/deed", "signed");
    // Pairs of a folder and the place it is bound to. The home folder and Music would turn up a
    // second time at their new places and are left out there; Archive is bound onto itself and
    // `outside` is found nowhere else in the home folder, so these two must be backed up.
    const std::pair<std::string, std::string> bound[] = {{machine.home(), "chroot/home/me"},
        {machine.path("Music"), "Share/Music"}, {machine.path("Archive"), "Archive"}, {outside, "Photos"}};
    for (const auto& [folder, place] : bound) {
        machine.makeFolder(place);
        if (::mount(folder.c_str(), machine.path(place).c_str(), nullptr, MS_BIND, nullptr) != 0)
            GTEST_SKIP() << "this takes the right to mount";
    }
    const PracticeBackup backup = machine.backUp();
    EXPECT_TRUE(backup.has("Music/song"));
    EXPECT_TRUE(backup.has("Archive/deed")) << "it is bound to itself";
    EXPECT_TRUE(backup.has("Photos/photo")) << "it has no other place in the home folder";
    EXPECT_FALSE(backup.has("Share/Music"));
    EXPECT_FALSE(backup.has("chroot/home/me"));
    EXPECT_TRUE(Exclusions(BackupPreferences::read()).covers(machine.path("Share/Music/song")));
    for (const auto& [folder, place] : bound)
        ::umount2(machine.path(place).c_str(), MNT_DETACH);
}

} // namespace
