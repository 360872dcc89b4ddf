#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Disks/Disks.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Machine/Destinations.h"

#include <gmock/gmock.h>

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
    const std::string device = paths::lastComponent(disks::fileSystemOf(disk)->source);
    const std::uint64_t entry = disks::device(device)->entryID;

    files::move(disk, pocket);
    EXPECT_EQ(mountPoints(), before);
    EXPECT_FALSE(disks::device(device));

    files::move(pocket, disk);
    EXPECT_EQ(mountPoints(), attached);
    EXPECT_NE(disks::device(device)->entryID, entry) << "it is another attachment";
}

TEST(Disk, IsWhereItsFilesAreAfterACrash)
{
    PracticeMachine machine;
    machine.write("a", "a");
    const std::string nas = machine.addServer("nas");
    const disks::Disk disk = *timemachine::diskOf(machine.destination(nas));
    files::createFolders(paths::parent(disk.point));
    files::move(disk.shelf, disk.point); // attaching it got no further
    EXPECT_TRUE(disks::fileSystemOf(disk.point)->source.ends_with("s1"));
    machine.backUp({.to = nas});

    machine.attach("nas");
    EXPECT_EQ(machine.backups("nas").size(), 1u);
    files::move(disk.point, disk.shelf); // nor did detaching it
    machine.backUp({.to = nas});
    machine.attach("nas");
    EXPECT_EQ(machine.backups("nas").size(), 2u);
}

} // namespace
