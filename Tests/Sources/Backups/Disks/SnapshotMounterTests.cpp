/*
 * Checks that snapshots are mounted, listed and unmounted, and that a request is refused before
 * any tool runs if its snapshot, device or folder is not acceptable. The fixture takes a local
 * snapshot on a practice machine, and mountError turns the outcome of a mount into a value to
 * compare. Some tests use the machine's own tools, while others replace them by scripts to control
 * the exit status and the message. The last test covers the parsing of a mount table source.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Machine/LocalSnapshots.h"
#include "Sources/Backups/Disks/LiveSnapshotMounter.h"
#include "Tests/Sources/Backups/Disks/FakeTools.h"

#include <gtest/gtest.h>
#include <unistd.h>

using namespace corvane;
using namespace platform;
using Kind = SnapshotMountError::Kind;

namespace {

class SnapshotMounter : public testing::Test {
protected:
    SnapshotMounter()
    {
        machine.write("a.txt", "one");
        // The snapshot is taken between two writes, so it holds "one" while the live file says
        // "two". A read can thus tell which of them it reached.
        snapshot = timemachine::makeLocalSnapshot(Time::now()).name;
        machine.write("a.txt", "two");
        for (const char* folder : {"versions/mine/mnt/1", "versions/mine/mnt/2", "versions/other/mnt/1"})
            machine.makeFolder(folder);
    }

    SnapshotMountError mountError(const std::string& name, const std::string& onDevice, const std::string& folder)
    {
        try {
            mounter.mount(name, onDevice, machine.path(folder));
        } catch (const SnapshotMountError& error) {
            return error;
        }
        // Returned when nothing was thrown, so an unexpected success shows up as a wrong kind or
        // text.
        return SnapshotMountError(Kind::failed, "it was mounted");
    }

    // Must stay the first member: the device, the point and the mounter below are initialised from
    // it, in the order of declaration and before the constructor's body runs.
    PracticeMachine machine;
    std::string snapshot;
    const std::string device = LiveSnapshotMounter::volumeSource(machine::dataVolume).value();
    const std::string point = machine.path("versions/mine/mnt/1");
    LiveSnapshotMounter mounter{machine.path("versions/mine/mnt"), machine.path("versions"), 60};
};

TEST_F(SnapshotMounter, MountsReadsAndUnmounts)
{
    // The list is not empty at the start, so the tests compare with it rather than with nothing.
    const std::vector<MountedSnapshot> before = mounter.mountedSnapshots(); // the system runs from one
    mounter.mount(snapshot, device, point);
    std::vector<MountedSnapshot> mounted = before;
    mounted.push_back({snapshot, device, point});
    EXPECT_EQ(mounter.mountedSnapshots(), mounted);
    // The whole path of the file is repeated below the mount point, because the snapshot shows the
    // volume from its top.
    EXPECT_EQ(files::read(point + machine.path("a.txt")), "one");
    EXPECT_EQ(LiveSnapshotMounter::volumeSource(point), device);
    // A snapshot that is already mounted can't be mounted a second time, even at another folder.
    EXPECT_EQ(mountError(snapshot, device, "versions/mine/mnt/2").kind(), Kind::busy);

    // This mounter has another folder for its own mounts but shares the outer "versions" folder.
    // That is enough to unmount what the first one left.
    LiveSnapshotMounter later(machine.path("versions/other/mnt"), machine.path("versions"), 60);
    later.unmount(point);
    EXPECT_EQ(mounter.mountedSnapshots(), before);
    EXPECT_THROW(later.unmount(point), SnapshotMountError);
}

TEST_F(SnapshotMounter, RefusesBeforeAToolRuns)
{
    ::symlink(machine.path("versions/other/mnt").c_str(), machine.path("versions/mine/mnt/away").c_str());
    // There are no programs from here on, so a case that got as far as starting the tool would
    // throw a SystemError, which mountError does not catch.
    const FakeTools none;
    const std::string root = machine.path("versions/mine/mnt");
    struct Case {
        std::string snapshot;
        std::string device;
        std::string folder;
        std::string text;
    };
    const std::string backup = "com.apple.TimeMachine.2024-03-05-141502.backup";
    // Folders are judged after links are followed: "away/1" lies inside by its name but leads to
    // the other mounter's folder, and the message names that target. This holds for "away/new"
    // too, although it doesn't exist yet. An empty folder stands for the root itself, which does
    // not count as inside.
    const Case cases[] = {
        {"com.apple.os.update-1", device, "1", "not a Time Machine snapshot: com.apple.os.update-1"},
        {"com.apple.TimeMachine.x", device, "1", "not a Time Machine snapshot: com.apple.TimeMachine.x"},
        {"com.apple.TimeMachine./x.local", device, "1", "not a Time Machine snapshot: com.apple.TimeMachine./x.local"},
        {backup, "/dev/rdisk5s1", "1", "not a disk: /dev/rdisk5s1"},
        {backup, "/dev/disk5/../sda", "1", "not a disk: /dev/disk5/../sda"},
        {backup, device, "", "not inside " + root + ": " + root},
        {backup, device, "../../other/mnt/1", "not inside " + root + ": " + machine.path("versions/other/mnt/1")},
        {backup, device, "away/1", "not inside " + root + ": " + machine.path("versions/other/mnt/1")},
        {backup, device, "away/new", "not inside " + root + ": " + machine.path("versions/other/mnt/new")},
    };
    for (const Case& example : cases)
        EXPECT_EQ(mountError(example.snapshot, example.device, "versions/mine/mnt/" + example.folder),
            SnapshotMountError(Kind::refused, example.text));
    EXPECT_THROW(mounter.unmount(machine.path("versions")), SnapshotMountError);
    // The counterpart to the cases above: an acceptable request does reach for the missing tool,
    // so the refusals came earlier.
    EXPECT_THROW(mounter.mount(backup, device, point), SystemError) << "now the tool is asked for";
}

TEST_F(SnapshotMounter, TellsWhatTheToolSaid)
{
    // Has to come before FakeTools, since it needs the practice machine's own mount tool to miss
    // the snapshot.
    EXPECT_EQ(mountError("com.apple.TimeMachine.2001-01-01-000000.local", device, "versions/mine/mnt/1").kind(),
        Kind::noSuchSnapshot);

    const FakeTools tools;
    struct Case {
        std::string script;
        SnapshotMountError expected;
    };
    // The first message contains two reasons, and "Resource busy" wins over "not permitted".
    // Output that fits no known reason is trimmed and put behind the exit status, where it may be
    // empty.
    const Case cases[] = {
        {"echo 'Operation not permitted; Resource busy' >&2; exit 16", SnapshotMountError(Kind::busy)},
        {"echo 'x: Permission denied' >&2; exit 1", SnapshotMountError(Kind::notPermitted)},
        {"echo ' odd ' >&2; exit 3", SnapshotMountError(Kind::failed, "mount_apfs exited 3: odd")},
        {"exit 2", SnapshotMountError(Kind::failed, "mount_apfs exited 2: ")},
    };
    for (const Case& example : cases) {
        tools.write("mount_apfs", example.script);
        EXPECT_EQ(mountError(snapshot, device, "versions/mine/mnt/1"), example.expected) << example.script;
    }
    tools.write("mount_apfs", "exec sleep 60");
    // Lowered from 60, so that the sleeping script is given up on quickly.
    mounter.timeout = 0.2;
    EXPECT_EQ(mountError(snapshot, device, "versions/mine/mnt/1").kind(), Kind::timedOut);
}

TEST(MountedSnapshot, IsParsedFromTheMountTable)
{
    EXPECT_EQ(MountedSnapshot::parse("a@/dev/disk5s1", "/x"), (MountedSnapshot{"a", "/dev/disk5s1", "/x"}));
    // A source needs a name, one "@" and a disk node. These have no name, an empty one, a server
    // instead of a disk, or a second "@", and the last is empty.
    for (const char* source : {"/dev/disk5s1", "@/dev/disk5s1", "//user@server/share", "a@b@/dev/disk5s1", ""})
        EXPECT_EQ(MountedSnapshot::parse(source, "/x"), std::nullopt) << source;
}

} // namespace
