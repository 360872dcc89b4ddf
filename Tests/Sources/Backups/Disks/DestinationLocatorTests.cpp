/*
 * Checks how backup disks are found on a practice machine: which devices are present, which one
 * carries a given volume UUID, and what attach() brings back through Time Machine's tool. The
 * fixture compares device nodes, which it gets from the folder where a disk is mounted.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Disks/Disks.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Backups/Disks/LiveDestinationLocator.h"
#include "Sources/Backups/Disks/LiveSnapshotMounter.h"
#include "Sources/Backups/TimeMachine/TMUtil.h"
#include "Tests/Sources/Backups/Disks/FakeTools.h"

#include <gmock/gmock.h>

using namespace corvane;
using namespace platform;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

namespace {

class DestinationLocator : public testing::Test {
protected:
    // Works just while the disk is mounted, since value() throws when no source is found for the
    // folder.
    std::string deviceOf(const std::string& disk) const
    {
        return LiveSnapshotMounter::volumeSource(machine.diskFolder(disk)).value();
    }

    PracticeMachine machine;
    LiveDestinationLocator locator{120};
};

TEST_F(DestinationLocator, FindsTheDisksThatAreThere)
{
    machine.addDisk("Blue");
    machine.addDisk("Red");
    machine.write("a.txt", "one");
    machine.backUp({.to = "Red"});
    // Blue was added first, so the order Red, Blue comes from the backup and not from the order of
    // adding.
    EXPECT_THAT(locator.presentDevices(), ElementsAre(deviceOf("Red"), deviceOf("Blue")))
        << "mounted backups come first";

    const std::string uuid = machine.destination("Blue").volumeUUID;
    // The UUIDs are a list of candidates: "x" matches nothing, and the second matches although its
    // case differs.
    EXPECT_EQ(locator.mountedDevice({"x", lowercased(uuid)}), deviceOf("Blue"));
    EXPECT_THAT(locator.presentDiskNodes(), Contains(deviceOf("Blue")));
    // The node is kept before the detach, after which it could no longer be looked up by folder.
    const std::string blue = deviceOf("Blue");
    machine.detach("Blue");
    EXPECT_EQ(locator.mountedDevice({uuid}), std::nullopt);
    EXPECT_THAT(locator.presentDiskNodes(), Not(Contains(blue)));
    EXPECT_THAT(locator.presentDevices(), ElementsAre(deviceOf("Red")));
}

TEST_F(DestinationLocator, HasTimeMachineAttachItsDiskImage)
{
    machine.addServer("nas");
    machine.write("a.txt", "one");
    machine.backUp();
    machine.detach("nas");
    EXPECT_THAT(locator.presentDevices(), IsEmpty());
    const std::vector<std::string> attached = locator.attach();
    EXPECT_THAT(attached, ElementsAre(deviceOf("nas")));
}

TEST_F(DestinationLocator, ReadsPathsAndLeavesOwnDisksOut)
{
    machine.addDisk("Blue");
    const FakeTools tools;
    // The script answers just the machinedirectory command. Its output mixes Blue's folder, with a
    // leading space and a carriage return, with a note, an empty line, the home folder, the root
    // and a missing path that ends in the bytes of U+2028. Blue alone may remain.
    tools.write("tmutil", "[ \"$1\" = machinedirectory ] || exit 1\nprintf ' " + machine.diskFolder("Blue") +
                              "\\r\\nnote: /x\\n\\n" + machine.home() + "\\n/\\n/missing\\342\\200\\250'");
    EXPECT_THAT(locator.attach(), ElementsAre(deviceOf("Blue")));
    tools.write("tmutil", "exit 1");
    EXPECT_THROW(locator.attach(), TMUtil::Failure);
    // The same failing tool makes attach() throw, but presentDevices() answers with an empty list.
    EXPECT_THAT(locator.presentDevices(), IsEmpty());
}

} // namespace
