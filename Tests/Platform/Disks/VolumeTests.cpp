/*
 * Follows folders that serve as backup disks through the list of mounts, by comparing the list
 * before and after they are moved. Further tests check the names that such disks get, a share
 * whose server no longer answers, and a server's disk whose attaching or detaching broke off
 * halfway. DeadShare makes a real FUSE mount for this, and the interrupted states are made by
 * moving the disk's files by hand.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Disks/Disks.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupStatus.h"
#include "Platform/Machine/Destinations.h"
#include "Platform/Machine/StallWatch.h"
#include "Platform/Threads/Semaphore.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mount.h>
#include <unistd.h>

using namespace platform;

namespace {

std::vector<std::string> mountPoints()
{
    std::vector<std::string> points;
    for (const disks::MountEntry& entry : disks::mounts())
        points.push_back(entry.point);
    return points;
}

TEST(AdoptedFolder, IsMountedAsLongAsItIsThere)
{
    PracticeMachine machine;
    const std::vector<std::string> before = mountPoints();
    const std::string disk = machine.path("../stick");
    const std::string pocket = machine.path("../pocket");
    machine.makeFolder(disk);
    machine.write("a", "a");
    machine.backUp({.to = timemachine::addDestination(disk).id});
    const std::vector<std::string> attached = mountPoints();
    ASSERT_EQ(attached.size(), before.size() + 2) << "the disk and its backup";
    // Name and entry ID are taken while the disk is there. After the folder's return the same name
    // must be found with another ID, so whoever has kept the old ID can tell that the disk was
    // away.
    const std::string device = paths::lastComponent(disks::fileSystemOf(disk)->source);
    const std::uint64_t entry = disks::device(device)->entryID;

    // Nothing is told to detach the disk. The move alone must take both entries off the list, and
    // the move back must restore them in their former order.
    files::move(disk, pocket);
    EXPECT_EQ(mountPoints(), before);
    EXPECT_FALSE(disks::device(device));

    files::move(pocket, disk);
    EXPECT_EQ(mountPoints(), attached);
    EXPECT_NE(disks::device(device)->entryID, entry) << "it is another attachment";
}

/// People set up each disk alike, in a folder "Backups", and have to tell the disks apart.
TEST(AdoptedFolder, HasANameOfItsOwn)
{
    PracticeMachine machine;
    const auto nameOf = [&](const std::string& folder) {
        machine.makeFolder("../" + folder);
        return disks::adoptFolder(machine.path("../" + folder)).volumeName;
    };
    // The folder's own name is tried first, then that of the folder above, then a number.
    // "Backups" is free at first; the second folder finds it taken and becomes "Office"; for
    // ann/Office/Backups both are taken, which gives "Backups 2". A UUID above tells people
    // nothing, so that folder goes on to "Backups 3".
    EXPECT_EQ(nameOf("Home/Backups"), "Backups");
    EXPECT_EQ(nameOf("Office/Backups"), "Office");
    EXPECT_EQ(nameOf("ann/Office/Backups"), "Backups 2");
    EXPECT_EQ(nameOf(newUUID() + "/Backups"), "Backups 3") << "a disk without a label";
    EXPECT_EQ(nameOf("Office/Backups"), "Office") << "a known disk keeps its name";

    machine.makeFolder("../Cellar/Backups");
    const std::string disk = machine.path("../Cellar/Backups");
    if (::mount("practice", disk.c_str(), "tmpfs", 0, nullptr) != 0)
        GTEST_SKIP() << "this takes the right to mount";
    EXPECT_EQ(nameOf("Cellar/Backups"), "Backups 4") << "the folder above lies on another disk";
    ::umount2(disk.c_str(), MNT_DETACH);
}

/// A mount whose program never answers, like a share whose server has gone.
class DeadShare {
public:
    explicit DeadShare(std::string point) : point_(std::move(point)), program_(::open("/dev/fuse", O_RDWR | O_CLOEXEC))
    {
        // The kernel sends its requests to the holder of this descriptor. As nobody reads them, an
        // access to the share waits. The root mode is octal and says that the root is a folder.
        const std::string options =
            concat("fd=", program_.get(), ",rootmode=40000,user_id=", ::getuid(), ",group_id=", ::getgid());
        isMounted_ = program_ && ::mount("share", point_.c_str(), "fuse", MS_NOSUID | MS_NODEV, options.c_str()) == 0;
    }
    // The order matters: closing the descriptor ends the waiting calls, and then the mount is
    // taken away.
    ~DeadShare()
    {
        program_.close(); // whoever waits for it gets an error
        if (isMounted_)
            ::umount2(point_.c_str(), MNT_DETACH);
    }

    explicit operator bool() const { return isMounted_; }

private:
    const std::string point_;
    Descriptor program_;
    bool isMounted_ = false;
};

TEST(AdoptedFolder, HoldsUpNoBackupToAnotherDiskWhenItsServerHasGone)
{
    PracticeMachine machine;
    machine.write("a", "a");
    const std::string share = machine.path("../share");
    machine.makeFolder(share);
    const std::string id = timemachine::addDestination(share).id;
    machine.addDisk("Backups");
    auto status = std::make_optional<timemachine::BackupStatus>();
    // The watch isn't told a folder when it is made; the share is named as the destination here,
    // in the status.
    status->setDestination(id, share);
    Semaphore givenUp;
    const auto giveUp = [&] { givenUp.signal(); };
    {
        // With the same limits as below, the watch must keep quiet while the folder still answers.
        // It ends with this block, before the share dies.
        const timemachine::StallWatch watch(giveUp, 0.001, 1);
        EXPECT_FALSE(givenUp.wait(Deadline::after(0.1))) << "a backup may take long over a step";
    }
    // No watch looks now: one that has just taken the folder for a local one would hang in the dead share.
    const DeadShare dead(share);
    if (!dead)
        GTEST_SKIP() << "this user may not mount";
    const timemachine::StallWatch watch(giveUp, 0.001, 1);
    ASSERT_TRUE(givenUp.wait(Deadline::after(120)));
    // This status stands for the stalled backup and has to go before the next one starts.
    status.reset();
    // `--block` makes the command wait for the end of the backup, so the result can be counted
    // right after it. The automatic run has to pass over the dead share and reach the other disk.
    const ProcessResult result = machine.tmutil({"startbackup", "--auto", "--block"});
    EXPECT_EQ(result.exitCode, 0) << result.errors;
    EXPECT_EQ(machine.backups("Backups").size(), 1u);
}

TEST(Disk, IsWhereItsFilesAreAfterACrash)
{
    PracticeMachine machine;
    machine.write("a", "a");
    const std::string nas = machine.addServer("nas");
    const disks::Disk disk = *timemachine::diskOf(machine.destination(nas));
    files::createFolders(paths::parent(disk.point));
    // A server's files lie on the `shelf` while it is detached and at `point` while it is
    // attached. Moving them by hand leaves what a process would that ended in the middle of
    // attaching.
    files::move(disk.shelf, disk.point); // attaching it got no further
    EXPECT_TRUE(disks::fileSystemOf(disk.point)->source.ends_with("s1"));
    machine.backUp({.to = nas});

    machine.attach("nas");
    EXPECT_EQ(machine.backups("nas").size(), 1u);
    // Now the files are back on the shelf without a proper detach. Both times the backup must find
    // them and add to the same history, which therefore counts 1 and then 2.
    files::move(disk.point, disk.shelf); // nor did detaching it
    machine.backUp({.to = nas});
    machine.attach("nas");
    EXPECT_EQ(machine.backups("nas").size(), 2u);
}

} // namespace
