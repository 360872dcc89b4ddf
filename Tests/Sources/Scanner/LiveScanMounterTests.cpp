/*
 * Checks how backups are found and mounted for a scan, with a fake for the disks and plain folders
 * as mounts. The mounter first uses a snapshot that is already mounted and otherwise tries the
 * connected disks, the disk of Time Machine's other mounts or the one Time Machine names. What it
 * mounted itself it must unmount again, even when the mount comes late. The fixture's fields feed
 * its services, so a test changes devices, volume and clock by setting them.
 */
#include "Platform/Threads/Semaphore.h"
#include "Sources/Backups/BackupDate.h"
#include "Sources/Scanner/Disks/LiveScanMounter.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <thread>

using namespace corvane;
using platform::files::exists;
using testing::ElementsAre;
using testing::IsEmpty;
using Kind = SnapshotMountError::Kind;

namespace {

const std::string name = "2024-03-05-141502";
const std::string snapshot = "com.apple.TimeMachine." + name + ".backup";

/// Disks with snapshots, mounted as plain folders.
class FakeDisks final : public SnapshotMounting {
public:
    std::vector<MountedSnapshot> mountedSnapshots() override
    {
        // The list is guarded because a late mount is cleaned up while the test thread waits and
        // looks on.
        const std::lock_guard guard(lock);
        return mounts;
    }
    std::optional<std::string> nameOnDisk(const std::string&, const std::string&) override { return snapshot; }
    void mount(const std::string& wanted, const std::string& device, const std::string& mountPoint) override
    {
        // Only one disk holds the snapshot, so a search over several disks goes on past the
        // others.
        if (device != holder)
            throw SnapshotMountError(Kind::noSuchSnapshot);
        platform::files::createFolders(mountPoint + "/" + name + ".backup/Data");
        const std::lock_guard guard(lock);
        mounts.push_back({wanted, device, mountPoint});
    }
    // This is the call with a time limit, and the only one that is noted in asked. The hook runs
    // before the mount, so it can throw in its place. Tests call the other overload for mounts
    // made by somebody else.
    void mount(const std::string& wanted, const std::string& device, const std::string& mountPoint, double) override
    {
        asked.push_back(device);
        if (onMount)
            onMount(mountPoint);
        mount(wanted, device, mountPoint);
    }
    void unmount(const std::string& mountPoint) override
    {
        platform::files::remove(mountPoint + "/" + name + ".backup");
        const std::lock_guard guard(lock);
        std::erase_if(mounts, [&](const MountedSnapshot& mount) { return mount.mountPoint == mountPoint; });
    }

    std::mutex lock;
    std::vector<MountedSnapshot> mounts;
    std::string holder = "/dev/disk5s1";
    std::function<void(const std::string& mountPoint)> onMount;
    std::vector<std::string> asked;
};

class LiveScanMounterTest : public testing::Test {
protected:
    LiveScanMounterTest()
    {
        LiveScanMounter::Limits limits;
        // Keeps the wait for late mounts short, so that the test of them ends quickly.
        limits.lateMountRecheck = 0.05;
        // The services read the fixture's fields at each call and not just once, so changes made
        // during a test take effect.
        mounter =
            std::make_shared<LiveScanMounter>(LiveScanMounter::Services{.cache = cache,
                                                  .mounter = disks,
                                                  .ownDevices = [] { return std::set<std::string>{"/dev/disk1s1"}; },
                                                  .sessionDevices = [this] { return connected; },
                                                  .deviceExists = [](const std::string&) { return true; },
                                                  .isNetworkDestination = [] { return false; },
                                                  .destinations =
                                                      [this] {
                                                          ++questions;
                                                          TMDestinationInfo info;
                                                          info.mountPoint = "/Volumes/B";
                                                          return std::vector<TMDestinationInfo>{info};
                                                      },
                                                  .probeVolume = [this](const std::string&) { return volume; },
                                                  .preferredStoreUUID = std::nullopt,
                                                  .now = [this] { return platform::Time{now}; }},
                limits);
    }

    OpenedBackup open() const { return mounter->open({TMUtil::backupDate(name)->floorSeconds(), name}); }
    // An empty string means that the backup was opened. In that case its mount stays, because
    // nobody releases it here.
    std::string failure() const
    {
        try {
            open();
        } catch (const ScanMountError& error) {
            return error.what();
        }
        return "";
    }
    std::vector<std::string> mountPoints() const { return platform::files::contents(cache->mountRoot()); }

    TestFolder folder;
    const std::shared_ptr<VersionCache> cache = std::make_shared<VersionCache>(folder / "session");
    const std::shared_ptr<FakeDisks> disks = std::make_shared<FakeDisks>();
    std::vector<std::string> connected;
    VolumeProbe volume;
    int questions = 0;
    double now = 1000;
    // Declared last and so released first, before the fields that its services refer to.
    std::shared_ptr<LiveScanMounter> mounter;
};

TEST_F(LiveScanMounterTest, LooksOnEachDiskAndLetsGo)
{
    connected = {"/dev/disk1s1", "/dev/disk4s1", "/dev/disk5s1"};
    disks->mounts = {{snapshot, "/dev/disk1s1", "/x"}}; // this computer's own
    const OpenedBackup opened = open();
    // The computer's own disk is not asked, although it is connected and has a snapshot of that
    // very name mounted. The first backup disk does not have it, so the second is tried.
    EXPECT_THAT(disks->asked, ElementsAre("/dev/disk4s1", "/dev/disk5s1"));
    EXPECT_TRUE(opened.tree->isStillMounted());
    EXPECT_TRUE(opened.stillWanted());
    EXPECT_TRUE(mounter->scannerMounts("/dev/disk5s1"));
    EXPECT_FALSE(mounter->timeMachineMountsBackups());
    // The disk is no longer connected. The mount is still there but not wanted any more, and it
    // takes the release to undo it.
    connected.clear();
    EXPECT_FALSE(opened.stillWanted());
    opened.release();
    EXPECT_FALSE(opened.tree->isStillMounted());
    EXPECT_THAT(mountPoints(), IsEmpty());
}

TEST_F(LiveScanMounterTest, OpensABackupThatWasNamedInAnotherTimeZone)
{
    connected = {"/dev/disk5s1"};
    // The name differs by five hours while the time is the same moment, as for a backup named in
    // another time zone. The name on the disk has to decide what is mounted.
    const ScanBackupRef backup{TMUtil::backupDate(name)->floorSeconds(), "2024-03-05-191502"};
    const OpenedBackup own = mounter->open(backup);
    EXPECT_TRUE(own.tree->isStillMounted());
    own.release();
    disks->mount(snapshot, "/dev/disk5s1", folder / "theirs");
    EXPECT_FALSE(mounter->open(backup).mountedByScanner);
}

TEST_F(LiveScanMounterTest, UsesTimeMachinesMountsAndTheirDisk)
{
    // No disk is connected in this test. The mount of another backup is what leads to the disk,
    // and the scanner's mount is wanted only as long as that one lasts.
    disks->mounts = {{"com.apple.TimeMachine.2024-01-01-000000.backup", "/dev/disk5s1", "/x"}};
    const OpenedBackup own = open();
    EXPECT_TRUE(own.mountedByScanner);
    EXPECT_TRUE(own.stillWanted());
    disks->mounts.erase(disks->mounts.begin());
    EXPECT_FALSE(own.stillWanted());
    own.release();

    disks->mount(snapshot, "/dev/disk5s1", folder / "theirs");
    const OpenedBackup theirs = open();
    EXPECT_FALSE(theirs.mountedByScanner);
    // Releasing a mount that the scanner only borrowed must leave it in place for its owner.
    theirs.release();
    EXPECT_TRUE(theirs.tree->isStillMounted());
}

TEST_F(LiveScanMounterTest, CleansUpAfterMountsThatComeLate)
{
    connected = {"/dev/disk5s1"};
    std::string late;
    // Remembers the place and gives up, after which the test itself mounts there, as a mount that
    // finishes after its time limit would.
    disks->onMount = [&](const std::string& mountPoint) {
        late = mountPoint;
        throw SnapshotMountError(Kind::timedOut);
    };
    EXPECT_EQ(failure(), "mounting timed out");
    disks->mount(snapshot, "/dev/disk5s1", late);
    // The cleanup is due after 0.05 seconds. The 30 seconds only keep a failing test from waiting
    // for ever.
    const platform::Deadline deadline = platform::Deadline::after(30);
    while (exists(late) && !deadline.hasPassed())
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_THAT(disks->mountedSnapshots(), IsEmpty());
    EXPECT_THAT(mountPoints(), IsEmpty());

    disks->onMount = [&](const std::string&) { throw SnapshotMountError(Kind::busy); };
    EXPECT_EQ(failure(), "snapshot busy");
    // The snapshot gets mounted elsewhere while the mounter tries, so its own try ends as busy. It
    // has to look at the mounts again and use that one.
    disks->onMount = [&](const std::string&) {
        disks->mount(snapshot, "/dev/disk5s1", folder / "theirs");
        throw SnapshotMountError(Kind::busy);
    };
    EXPECT_FALSE(open().mountedByScanner) << "somebody else was faster";
}

TEST_F(LiveScanMounterTest, NeverDeletesWhatItCannotUnmount)
{
    const std::string mountPoint = cache->newMountPoint();
    // The folder holds a file but is in no mount table. Deleting it could delete from a backup, so
    // neither the cleanup nor the shutdown may touch it.
    platform::files::writeAtomically(mountPoint + "/file", "of a backup that no mount table shows");
    mounter->removeLeftoverMounts();
    mounter->shutDown();
    EXPECT_TRUE(exists(mountPoint + "/file"));
}

TEST_F(LiveScanMounterTest, AsksTimeMachineNowAndThen)
{
    // Moves the clock on, tries to open once and returns how often the destinations were asked for
    // in that try.
    const auto questionsAfter = [&](double seconds) {
        now += seconds;
        questions = 0;
        failure();
        return questions;
    };
    EXPECT_EQ(questionsAfter(0), 1);
    // An answer without a disk holds for 300 seconds: at 299 it is still used, and one second
    // later it is asked for again.
    EXPECT_EQ(questionsAfter(299), 0);
    EXPECT_EQ(mounter->lastNotAttached()->cacheAge, 299);
    volume = {.isMounted = true, .fileSystem = "apfs", .source = VolumeProbe::Source::disk, .device = "/dev/disk4s1"};
    EXPECT_EQ(questionsAfter(1), 1);
    EXPECT_EQ(failure(), "the backup disk has no such backup");
    // Once a disk was found, the answer holds for 1800 seconds, counted from the last question:
    // 1799 pass without one, and the next second brings it.
    EXPECT_EQ(questionsAfter(1799), 0) << "there was a disk";
    EXPECT_EQ(questionsAfter(1), 1);
}

} // namespace
