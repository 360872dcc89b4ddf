/*
 * Mounts a practice machine's local snapshot with its mountAPFS and umount programs and checks
 * what shows at the mount point. Scene prepares the machine and the snapshot, and
 * mountReadAndUnmount is the walk that several tests share, from the first mount to the last
 * unmount. The walk runs both where the kernel mounts and where a folder of links takes its place,
 * and the files must look the same. The other tests are about snapshots in use, error messages,
 * and what a killed process or a removed folder leaves behind.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Disks/Disks.h"
#include "Platform/Disks/MountNamespace.h"
#include "Platform/Disks/RemoveTree.h"
#include "Platform/Disks/SnapshotMount.h"
#include "Platform/Disks/SnapshotUse.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/LocalSnapshots.h"
#include "Tests/Platform/Disks/OrdinaryUser.h"

#include <csignal>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace platform;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

/// A machine with one snapshot of the data volume, and a folder to mount it at.
struct Scene {
    // The file says "one" in the snapshot and "two" afterwards, so reading it tells whether the
    // snapshot or the live folder is shown. The link, the closed folder and the attribute are
    // there to be found again through the mount.
    Scene()
    {
        machine.write("Documents/a b.txt", "one");
        machine.makeFolder("Documents/closed");
        ::symlink("a b.txt", machine.path("Documents/link").c_str());
        ::chmod(machine.path("Documents/closed").c_str(), 0500);
        files::setAttribute(machine.path("Documents"), "com.example.mark", "x");
        timemachine::makeLocalSnapshot(Time::now());
        machine.write("Documents/a b.txt", "two");
        snapshot = machine.localSnapshots().at(0);
        // Commas separate mount options, and the kernel's mount table escapes spaces and
        // backslashes, so this name goes wrong if it isn't quoted at some step.
        point = machine.path("mnt, with:signs\\");
        machine.makeFolder(point);
    }

    ProcessResult mount(const std::string& name, const std::string& at)
    {
        return machine.run(machine::mountAPFS, {"-o", "rdonly,nobrowse", "-s", name, device, at});
    }
    ProcessResult unmount() { return machine.run(machine::umount, {point}); }
    std::string file(const std::string& name) const { return point + machine.home() + "/Documents/" + name; }
    // Looks at the last entry, so it holds as long as nothing else has been mounted after the
    // snapshot.
    bool isListed() const
    {
        const std::vector<disks::MountEntry> mounts = disks::mounts();
        return mounts.back() == disks::MountEntry{snapshot.name + "@" + device, point, "apfs"};
    }

    PracticeMachine machine;
    // Members are initialised in the order of their declaration. This lookup must find the
    // practice machine's data volume, so it has to stay below `machine`.
    std::string device = disks::fileSystemOf(machine::dataVolume)->source;
    disks::Snapshot snapshot;
    std::string point;
};

// `isKernels` tells whether a real mount is expected. It decides the comparison of device numbers
// and nothing else, so both kinds must pass all the other checks alike.
void mountReadAndUnmount(bool isKernels)
{
    Scene scene;
    const ProcessResult mounted = scene.mount(scene.snapshot.name, scene.point);
    ASSERT_EQ(mounted.exitCode, 0) << mounted.errors;
    EXPECT_TRUE(scene.isListed());
    EXPECT_EQ(files::read(scene.file("a b.txt")), "one");
    EXPECT_EQ(files::linkTarget(scene.file("link")), "a b.txt");
    EXPECT_EQ(files::attribute(scene.file(""), "com.example.mark"), "x");
    EXPECT_EQ(files::info(scene.file("closed"))->mode, 0500u);
    // Equal inodes show that these are the snapshot's own files and not copies of them.
    EXPECT_EQ(files::info(scene.file("a b.txt"))->inode,
        files::info(scene.snapshot.tree + scene.machine.home() + "/Documents/a b.txt")->inode);
    // A real mount shows another device number than the home folder, a folder of links the same
    // one.
    EXPECT_EQ(files::info(scene.point)->device != files::info(scene.machine.home())->device, isKernels);
    EXPECT_NE(::rmdir(scene.point.c_str()), 0);

    // Both ways to delete must leave a mounted snapshot alone: the explicit one throws, and
    // thinning as of a week later passes over it without an error.
    EXPECT_THROW(timemachine::deleteLocalSnapshot(scene.snapshot.created), SystemError);
    timemachine::thinLocalSnapshots(scene.snapshot.created + durations::week);
    EXPECT_EQ(scene.machine.localSnapshots().size(), 1u) << "a mounted snapshot stays";

    scene.machine.makeFolder("other");
    EXPECT_THAT(scene.mount(scene.snapshot.name, scene.machine.path("other")).errors, HasSubstr("Resource busy"));

    EXPECT_EQ(scene.unmount().exitCode, 0);
    EXPECT_FALSE(scene.isListed());
    EXPECT_THAT(files::contents(scene.point), IsEmpty());
    // The second unmount finds nothing to end. That the snapshot can be mounted again shows that
    // the first one left no sign of use behind.
    EXPECT_NE(scene.unmount().exitCode, 0);
    EXPECT_EQ(scene.mount(scene.snapshot.name, scene.point).exitCode, 0);
    EXPECT_EQ(scene.unmount().exitCode, 0);
}

TEST(SnapshotMount, ShowsASnapshot) { mountReadAndUnmount(disks::mayMount()); }

TEST(SnapshotMount, ShowsAnOrdinaryUserASnapshot)
{
    asOrdinaryUser([] {
        // The result tells which kind of mount to expect, so the test also runs on systems that
        // allow no user namespaces.
        const bool mayMount = disks::enterMountNamespace();
        const uid_t user = ::getuid();
        EXPECT_NE(user, 0u);
        mountReadAndUnmount(mayMount);
    });
}

TEST(SnapshotMount, KeepsItsSnapshotFromInsideAnotherNamespace)
{
    asOrdinaryUser([] {
        Scene scene;
        // The child mounts in a namespace of its own and then stops itself; WUNTRACED makes the
        // parent wait for that stop and not for the end. The parent thus tries to delete the
        // snapshot while its own mount table may not show the mount. Only after SIGCONT and the
        // child's unmount may the deletion succeed.
        const pid_t reader = ::fork();
        if (reader == 0) {
            disks::enterMountNamespace();
            scene.mount(scene.snapshot.name, scene.point);
            ::raise(SIGSTOP);
            ::_exit(scene.unmount().exitCode);
        }
        ::waitpid(reader, nullptr, WUNTRACED);
        EXPECT_FALSE(disks::deleteSnapshot(scene.snapshot.tree));
        ::kill(reader, SIGCONT);
        ::waitpid(reader, nullptr, 0);
        EXPECT_TRUE(disks::deleteSnapshot(scene.snapshot.tree));
    });
}

TEST(SnapshotMount, IsAFolderOfLinksWhereNothingCanBeMounted)
{
    // Without a namespace of its own, an ordinary user's process has no right to mount.
    asOrdinaryUser([] { mountReadAndUnmount(false); });
}

TEST(SnapshotMount, EndsWithThePracticeMachine)
{
    std::string point;
    {
        Scene scene;
        point = scene.point;
        ASSERT_EQ(scene.mount(scene.snapshot.name, point).exitCode, 0);
    }
    EXPECT_FALSE(files::exists(point));
}

TEST(SnapshotMount, TellsWhatIsWrong)
{
    Scene scene;
    EXPECT_THAT(
        scene.mount("com.apple.TimeMachine.2001-01-01-000000.local", scene.point).errors, HasSubstr("No such file"));
    EXPECT_THAT(scene.mount(scene.snapshot.name, scene.point + "/missing").errors, HasSubstr("No such file"));
    EXPECT_THAT(scene.mount(scene.snapshot.name, scene.machine.path("Documents")).errors, HasSubstr("not empty"));
    EXPECT_THAT(files::contents(scene.point), IsEmpty());
    // Documents is no mount point. Unmounting must fail and must not empty the folder as it would
    // a folder of links.
    EXPECT_NE(scene.machine.run(machine::umount, {scene.machine.path("Documents")}).exitCode, 0);
    EXPECT_EQ(scene.machine.read("Documents/a b.txt"), "two");
    EXPECT_EQ(scene.machine.run(machine::mountAPFS, {scene.snapshot.name}).exitCode, 64);
}

TEST(SnapshotMount, ClearsUpAfterOneThatWasKilled)
{
    asOrdinaryUser([] {
        Scene scene;
        // A child that has ended and been waited for leaves a process ID that belongs to nobody,
        // so the folder named after it counts as abandoned. The one with this process's ID belongs
        // to a living process and has to stay.
        const pid_t ended = ::fork();
        if (ended == 0)
            ::_exit(0);
        ::waitpid(ended, nullptr, 0);
        const std::string snapshots = paths::parent(scene.snapshot.tree);
        const std::string abandoned = concat(snapshots, "/.mounting-", ended);
        const std::string working = concat(snapshots, "/.mounting-", ::getpid());
        // Below a folder of mode 0500 its owner can't delete anything before changing the mode,
        // and the clearing has to cope with that.
        files::createFolders(abandoned + "/closed/folder");
        ::chmod((abandoned + "/closed").c_str(), 0500);
        files::createFolders(working);
        EXPECT_EQ(scene.mount(scene.snapshot.name, scene.point).exitCode, 0);
        EXPECT_FALSE(files::exists(abandoned));
        EXPECT_TRUE(files::exists(working));
        EXPECT_EQ(scene.unmount().exitCode, 0);
    });
}

TEST(SnapshotMount, EndsWithItsFolder)
{
    asOrdinaryUser([] {
        Scene scene;
        ASSERT_EQ(scene.mount(scene.snapshot.name, scene.point).exitCode, 0);
        // The folder goes without an unmount. The snapshot must not stay busy because of it, so
        // mounting it elsewhere works at once.
        disks::removeTree(scene.point);
        scene.machine.makeFolder("other");
        const ProcessResult mounted = scene.mount(scene.snapshot.name, scene.machine.path("other"));
        ASSERT_EQ(mounted.exitCode, 0) << mounted.errors;
        disks::removeTree(scene.machine.path("other"));
        // Unmounting must succeed even though the folder is gone by now.
        EXPECT_EQ(scene.machine.run(machine::umount, {scene.machine.path("other")}).exitCode, 0);
        EXPECT_EQ(disks::mounts().size(), 2u); // the machine's own
    });
}

TEST(SnapshotMount, StaysWhileItIsUsed)
{
    asOrdinaryUser([] {
        Scene scene;
        ASSERT_EQ(scene.mount(scene.snapshot.name, scene.point).exitCode, 0);
        // The open file is the use that keeps the mount. O_CLOEXEC keeps the umount program from
        // inheriting it.
        const Descriptor open(::open(scene.file("a b.txt").c_str(), O_RDONLY | O_CLOEXEC));
        EXPECT_THAT(scene.unmount().errors, HasSubstr("busy"));
        EXPECT_EQ(files::read(scene.file("a b.txt")), "one");
    });
}

} // namespace
