/*
 * Runs the practice machine's diskutil and hdiutil against an attached disk image and checks what
 * ejecting changes and what it refuses. The constructor attaches the image and records its file,
 * device and folder, which the tests compare with the state afterwards. A refusal must leave the
 * image attached, so one test can try several reasons in turn and eject it at the end.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Disks/DiskRegistry.h"
#include "Platform/Disks/Disks.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/PropertyList.h"
#include "Platform/Machine/BackupStatus.h"

#include <fcntl.h>
#include <gmock/gmock.h>

using namespace platform;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class Eject : public testing::Test {
protected:
    Eject()
    {
        machine.addServer("nas");
        machine.attach("nas");
        point = machine.diskFolder("nas");
        // The image and device are read back after attaching, not assumed; at throws if no image
        // is attached.
        const disks::AttachedDiskImage attached = disks::diskImages().at(0);
        image = attached.path;
        device = "/dev/" + attached.devices.front();
    }

    ProcessResult eject(const std::string& which) { return machine.run(machine::diskutil, {"eject", which}); }

    PracticeMachine machine;
    std::string image;
    std::string device;
    std::string point;
};

TEST_F(Eject, DetachesAnImageAndAttachesItAgain)
{
    const PropertyList info = PropertyList::parse(machine.run(machine::hdiutil, {"info", "-plist"}).output);
    const PropertyArray& images = *info["images"]->array();
    ASSERT_EQ(images.size(), 1u);
    EXPECT_EQ(*images[0]["image-path"]->text(), image);
    EXPECT_EQ(*(*images[0]["system-entities"]->array())[0]["dev-entry"]->text(), device);

    // The name of a device can be given again, so the entryID is kept to tell the old device from
    // the new one.
    const std::uint64_t entry = disks::device(paths::lastComponent(device))->entryID;
    EXPECT_EQ(eject(device).exitCode, 0);
    EXPECT_FALSE(files::exists(point));
    EXPECT_THAT(disks::diskImages(), IsEmpty());
    EXPECT_FALSE(files::exists(machine::path(device)));

    EXPECT_EQ(machine.run(machine::hdiutil, {"attach", image}).exitCode, 0);
    EXPECT_TRUE(files::isFolder(point));
    // The image returns under the same device name but as a new entry.
    EXPECT_NE(disks::device(paths::lastComponent(device))->entryID, entry);
}

TEST_F(Eject, LeavesWhatIsUsedAndWhatIsTheMachinesOwn)
{
    machine.write(point + "/open.txt", "");
    {
        // The open descriptor is what keeps the disk in use. It closes with the block, so the next
        // refusal must have another cause.
        const Descriptor open(::open((point + "/open.txt").c_str(), O_RDONLY | O_CLOEXEC));
        const ProcessResult result = eject(device);
        EXPECT_EQ(result.exitCode, 1);
        EXPECT_THAT(result.errors, HasSubstr("is in use"));
        EXPECT_TRUE(files::exists(point + "/open.txt"));
    }
    {
        timemachine::BackupStatus backup;
        // The backup's destination lies on this disk. The status is gone after the block, and the
        // last eject must succeed.
        backup.setDestination("nas", point);
        EXPECT_THAT(eject(device).errors, HasSubstr("Time Machine backs up"));
    }
    // None of these names is the image's device, and the empty one names nothing; each must end
    // with 1.
    for (const char* own : {"/dev/disk0", "/dev/disk3s5", "/dev/disk77", ""})
        EXPECT_EQ(eject(own).exitCode, 1) << own;
    EXPECT_EQ(disks::diskImages().size(), 1u);
    // The volume's device is given here instead of the one noted in the constructor, and must
    // eject the disk as well.
    EXPECT_EQ(eject(disks::DiskRegistry::read().disks.at(0).volumeDevice()).exitCode, 0) << "any device of the disk";
}

} // namespace
