/*
 * Runs the version reader against a practice machine with a backup disk, a backup and a local
 * snapshot. The fixture changes a file after both were made, so that reading the old contents
 * proves where they came from. A read opens the source, copies the item into the session's cache
 * and closes the source again; asking again for the same path and key is answered from the cache.
 * Tests that need another real read therefore discard the copies first or ask for something not
 * yet copied. Several use the stage callback or the body of an access to interfere while an item
 * is open.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Disks/DiskRegistry.h"
#include "Platform/Disks/SnapshotUse.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Machine/LocalSnapshots.h"
#include "Sources/Backups/Disks/LiveDestinationLocator.h"
#include "Sources/Backups/Disks/LiveSnapshotMounter.h"
#include "Sources/Backups/Disks/MountedBackups.h"
#include "Sources/Versions/VersionReader.h"
#include "Tests/Support/TestFolder.h"

#include <atomic>
#include <fcntl.h>
#include <future>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

using namespace corvane;
using namespace platform;
using Kind = ReadError::Kind;
using Stage = VersionReader::Stage;

namespace {

const auto never = [] { return false; };

// Sets the machine up in an order that matters: contents first, then flags and dates, then the
// backup and the snapshot, and only then the new contents of a.txt. Each test gets a fresh
// machine.
class VersionReading : public testing::Test {
protected:
    VersionReading()
    {
        machine.addDisk("Blue");
        machine.write("Documents/a.txt", "one");
        machine.write("Documents/Talk.key/slides", "first slide");
        machine.write("Documents/Talk.key/cloud", "");
        files::setFlags(machine.path("Documents/Talk.key/cloud"), files::datalessFlag);
        machine.write("Documents/cloud.txt", "");
        files::setFlags(machine.path("Documents/cloud.txt"), files::datalessFlag);
        // The dates are set once the package is filled, since adding files to a folder changes its
        // own date.
        const timespec times[] = {{lastChange, 0}, {lastChange, 0}};
        for (const char* dated : {"Documents/a.txt", "Documents/Talk.key"})
            ::utimensat(AT_FDCWD, machine.path(dated).c_str(), times, 0);
        ::symlink("/etc", machine.path("Documents/away").c_str());
        backup = machine.backUp();
        snapshot = timemachine::makeLocalSnapshot(Time::now()).name;
        // From here on "two" means that the current file was read, and "one" that an older version
        // was.
        machine.write("Documents/a.txt", "two");
    }

    // Builds a reader with the live services on the practice machine and a cache session of its
    // own. The mounter needs the session's mount root, so it is made before the cache is moved
    // into the reader.
    std::unique_ptr<VersionReader> makeReader(const VersionReader::Limits& limits = {})
    {
        auto cache = VersionCache::startSession(machine.path("cache"));
        VersionReader::Services services;
        services.mounter = std::make_shared<LiveSnapshotMounter>(cache->mountRoot(), machine.path("cache"), 60);
        services.destinations = std::make_shared<LiveDestinationLocator>(60);
        services.dataVolumeDevice = [] { return LiveSnapshotMounter::volumeSource(machine::dataVolume); };
        services.ownDevices = [] { return LiveSnapshotMounter::ownDisks(); };
        return std::make_unique<VersionReader>(std::move(cache), services, machine.eventStoreUUID, limits);
    }

    VersionReader::Request request(const std::string& file, const VersionSource& source) const
    {
        // The key is the backup's even when the source is a snapshot, so both sources share one
        // place in the cache. A test that changes the source has to discard the copies first, or
        // it gets the earlier one.
        return {machine.path(file), backup.key(), source, true, std::nullopt, false};
    }

    // Returns the error of a read that should fail. If the read succeeds, the result is an error
    // that no test expects, so the comparison fails with a telling message. Exceptions of other
    // types pass through.
    ReadError errorOf(VersionReader& with, const VersionReader::Request& request)
    {
        try {
            with.read(request, never, [](Stage) {});
        } catch (const ReadError& error) {
            return error;
        }
        return ReadError::failed("it was read");
    }

    /// Time Machine ends its mounts of backups, on a disk that stays.
    static void endTimeMachinesMounts()
    {
        disks::DiskRegistry::change([](disks::DiskRegistry& registry) { registry.mounts.clear(); });
    }

    static std::int64_t dateOf(const std::string& path)
    {
        return files::info(path).value().modifiedNanoseconds / 1'000'000'000;
    }

    static constexpr std::int64_t lastChange = 1'709'647'800; // in March 2024
    PracticeMachine machine;
    PracticeBackup backup;
    std::string snapshot;
};

TEST_F(VersionReading, CopiesVersionsOutOfBackupsAndSnapshots)
{
    const auto reader = makeReader();
    // Reads may mount what they need, but must leave the list of mounts as they found it. It is
    // compared again after all the successes and failures below.
    const std::vector<MountedSnapshot> before = reader->mounter().mountedSnapshots();
    for (const VersionSource& source : {VersionSource::backup(backup.name), VersionSource::localSnapshot(snapshot)}) {
        std::vector<Stage> stages;
        const auto read = [&](const std::string& file) {
            return reader->read(request(file, source), never, [&](Stage stage) { stages.push_back(stage); });
        };
        EXPECT_EQ(files::read(read("Documents/a.txt")), "one");
        EXPECT_EQ(dateOf(read("Documents/a.txt")), lastChange);
        EXPECT_EQ(stages.back(), Stage::copying);
        const std::string package = read("Documents/Talk.key");
        EXPECT_EQ(files::read(package + "/slides"), "first slide");
        // A file whose contents are only in the cloud is left out of a copied package, while
        // asking for such a file by itself is an error, as below.
        EXPECT_FALSE(files::exists(package + "/cloud"));
        EXPECT_EQ(dateOf(package), lastChange) << "also once it is filled";

        // No stage is reported when the copy comes from the cache, since nothing is opened or
        // copied.
        stages.clear();
        read("Documents/a.txt");
        EXPECT_TRUE(stages.empty()) << "the copy is there already";
        EXPECT_EQ(errorOf(*reader, request("Documents", source)), ReadError(Kind::isFolder));
        EXPECT_EQ(errorOf(*reader, request("Documents/b.txt", source)), ReadError(Kind::fileNotInBackup));
        // The link leads to /etc, where such a file may well exist. Paths are not followed through
        // links or "..", so the answer is that the backup doesn't have it.
        EXPECT_EQ(errorOf(*reader, request("Documents/away/hostname", source)), ReadError(Kind::fileNotInBackup));
        EXPECT_EQ(errorOf(*reader, request("Documents/..", source)), ReadError(Kind::fileNotInBackup));
        EXPECT_EQ(errorOf(*reader, request("Documents/cloud.txt", source)), ReadError(Kind::onlyInCloud));
        EXPECT_EQ(
            errorOf(*reader, request("Documents/away", source)), ReadError::failed("a symbolic link, not a file"));
        EXPECT_EQ(reader->mounter().mountedSnapshots(), before);
        // Without this the snapshot's turn would be answered with the copies made from the backup.
        reader->discardCopies(Time::now() + 10);
    }
    const std::string root = reader->cache().root();
    EXPECT_TRUE(files::exists(root));
    // Closing removes the session's folder, and a closed reader answers as if cancelled instead of
    // opening anything again.
    reader->close();
    EXPECT_FALSE(files::exists(root));
    EXPECT_EQ(
        errorOf(*reader, request("Documents/a.txt", VersionSource::backup(backup.name))), ReadError(Kind::cancelled));
}

/// Takes the right to mount from this thread and the programs that it starts.
void giveUpMounting()
{
    ::prctl(PR_CAPBSET_DROP, CAP_SYS_ADMIN);
    // Process 0 means the calling thread. The present rights are fetched first, so that clearing
    // one bit leaves the others alone. Dropping the right from the bounding set above is what
    // keeps started programs from regaining it.
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct rights[_LINUX_CAPABILITY_U32S_3] = {};
    ::syscall(SYS_capget, &header, rights);
    rights[0].effective &= ~(1u << CAP_SYS_ADMIN);
    ::syscall(SYS_capset, &header, rights);
}

TEST_F(VersionReading, ShowsSnapshotsWithoutTheRightToMount)
{
    // Must come before the folder is made, which then lies in memory and not on the machine's
    // disk. The copy has to end up there.
    const TestVariable otherDisk("TMPDIR", "/dev/shm");
    const TestFolder temporary;
    // Rights belong to a thread, so a thread of its own keeps the loss away from later tests.
    // Getting the result waits for it and passes on an exception.
    std::async(std::launch::async, [&] {
        giveUpMounting();
        VersionReader reader(
            VersionCache::startSession(temporary / "cache", VersionCache::linksParent()), machine.eventStoreUUID);
        const std::string copy =
            reader.read(request("Documents/a.txt", VersionSource::localSnapshot(snapshot)), never, [](Stage) {});
        EXPECT_EQ(files::read(copy), "one");
        EXPECT_TRUE(paths::isInside(copy, temporary.path())) << "the user's disk may be full";
        // An open reader has one entry among the links, and closing must take it away along with
        // the session's folder.
        EXPECT_EQ(files::contents(VersionCache::linksParent()).size(), 1u);
        reader.close();
        EXPECT_TRUE(files::contents(VersionCache::linksParent()).empty());
        EXPECT_TRUE(files::contents(temporary / "cache").empty());
    }).get();
}

TEST_F(VersionReading, KeepsTheHolesOfASparseFile)
{
    machine.write("Documents/disk.img", "start");
    // Extends five bytes of data to 50 MiB without writing the rest, before the snapshot is taken.
    ASSERT_EQ(::truncate(machine.path("Documents/disk.img").c_str(), 50 << 20), 0);
    const std::string newest = timemachine::makeLocalSnapshot(Time::now()).name;
    const auto reader = makeReader();
    const std::string copy =
        reader->read(request("Documents/disk.img", VersionSource::localSnapshot(newest)), never, [](Stage) {});
    EXPECT_EQ(files::read(copy), machine.read("Documents/disk.img"));
    struct stat status;
    ASSERT_EQ(::stat(copy.c_str(), &status), 0);
    // Blocks are counted in units of 512 bytes, whatever the file system uses. Less than 1 MiB in
    // use for a file of 50 MiB shows that the holes weren't filled with written zeros.
    EXPECT_LT(status.st_blocks * 512, 1 << 20);
}

TEST_F(VersionReading, KeepsABackupFromBeingDeletedWhileItReads)
{
    std::string refusal;
    // Tries the deletion from inside the read, at the moment when the backup is open. The same
    // command must succeed once the read has returned, so the hold ends with it.
    const auto tryToDelete = [&](Stage stage) {
        if (stage == Stage::copying)
            refusal = machine.tmutil({"delete", backup.name}).errors;
    };
    const auto reader = makeReader();
    const std::string copy =
        reader->read(request("Documents/a.txt", VersionSource::backup(backup.name)), never, tryToDelete);
    EXPECT_EQ(files::read(copy), "one");
    EXPECT_NE(refusal.find("in use"), std::string::npos) << refusal;
    EXPECT_EQ(machine.tmutil({"delete", backup.name}).exitCode, 0);
}

TEST_F(VersionReading, ReadsNoMoreThanWasAskedFor)
{
    // The file has 3 bytes, just what may be read without a click. With a limit of 2 the error
    // carries the size 3, so that it can be shown. For a backup the same request comes back
    // without a size.
    const auto reader = makeReader({.maxBytes = 5, .automaticLimit = 3});
    VersionReader::Request asked = request("Documents/a.txt", VersionSource::localSnapshot(snapshot));
    asked.userClicked = false;
    EXPECT_EQ(files::read(reader->read(asked, never, [](Stage) {})), "one") << "exactly the limit";
    // The copy just made would otherwise answer the next request, and no limit would be tested.
    reader->discardCopies(Time::now() + 10);
    asked.sizeLimit = 2;
    EXPECT_EQ(errorOf(*reader, asked), ReadError::needsClick(3));
    asked.source = VersionSource::backup(backup.name);
    EXPECT_EQ(errorOf(*reader, asked), ReadError::needsClick());
    // The package counts as the 11 bytes of "first slide", over the maximum of 5. A click doesn't
    // lift this limit.
    EXPECT_EQ(
        errorOf(*reader, request("Documents/Talk.key", VersionSource::backup(backup.name))), ReadError::tooLarge(11));
    EXPECT_EQ(
        errorOf(*reader, request("Documents/a.txt", VersionSource::unavailable({}))), ReadError::failed("no source"));

    // A negative deadline has passed before the copy starts, so the timeout needs no large file or
    // waiting.
    const auto slow = makeReader({.copyDeadline = -1});
    EXPECT_EQ(errorOf(*slow, request("Documents/a.txt", VersionSource::localSnapshot(snapshot))),
        ReadError::failed("copy failed: timed out"));
    EXPECT_THROW(
        slow->read(
            request("Documents/a.txt", VersionSource::localSnapshot(snapshot)), [] { return true; }, [](Stage) {}),
        ReadError);
    // Looks where the copy would have been. Neither the timeout nor the cancelling may leave a
    // part there that a later read could take for the whole.
    const std::string copy = slow->cache().copyURL(machine.path("Documents/a.txt"), backup.key());
    EXPECT_TRUE(files::contents(paths::parent(copy)).empty()) << "nothing half-copied stays";
}

TEST_F(VersionReading, LooksManyPathsUpInASnapshot)
{
    const auto reader = makeReader();
    const std::string file = machine.path("Documents/a.txt");
    const std::string cloud = machine.path("Documents/cloud.txt");
    const std::string folder = machine.path("Documents");
    const std::string missing = machine.path("Documents/b.txt");
    // A path that isn't in the snapshot has an entry without a value, so the size is 5 for five
    // paths. A result without a value altogether means something else: the reader was busy, as a
    // later test shows.
    const auto stats = reader->statInLocalSnapshot(
        {file, cloud, folder, missing, "/"}, VersionSource::localSnapshot(snapshot), {}, never);
    ASSERT_TRUE(stats);
    ASSERT_EQ(stats->size(), 5u);
    EXPECT_EQ(stats->at(file)->size, 3);
    EXPECT_TRUE(stats->at(cloud)->isDataless);
    EXPECT_EQ(stats->at(folder)->state, ItemState::directory);
    EXPECT_EQ(stats->at("/")->state, ItemState::directory);
    EXPECT_EQ(stats->at(missing), std::nullopt);
    // A source of the wrong sort and a snapshot that doesn't exist are errors, not a list of
    // missing files.
    EXPECT_THROW(reader->statInLocalSnapshot({file}, VersionSource::backup(backup.name), {}, never), ReadError);
    EXPECT_THROW(reader->statInLocalSnapshot(
                     {file}, VersionSource::localSnapshot("com.apple.TimeMachine.2001-01-01-000000.local"), {}, never),
        ReadError);
}

TEST_F(VersionReading, WaitsForItsTurnAndCanBeCancelled)
{
    const auto reader = makeReader();
    const auto body = [](const VersionReader::OpenItem& item) { return files::read(item.path); };
    VersionReader::Access access{machine.path("Documents/a.txt"), VersionSource::backup(backup.name)};
    std::atomic<bool> isCancelled = false;
    access.isCancelled = [&] { return isCancelled.load(); };
    access.progress = [](Stage) {};

    // The first promise makes sure that the thread is inside before anything else is tried, and
    // the second keeps it there. Only expectations that go on after a failure are used until the
    // join, since leaving early would destroy a running thread and end the program.
    std::promise<void> entered;
    std::promise<void> mayLeave;
    std::thread first([&] {
        reader->withItem(access, [&](const VersionReader::OpenItem&) {
            entered.set_value();
            mayLeave.get_future().wait();
            return 0;
        });
    });
    entered.get_future().wait();
    // With no time to wait, a busy reader gives no answer instead of an error, so the caller can
    // try later.
    EXPECT_EQ(reader->statInLocalSnapshot({"/a"}, VersionSource::localSnapshot(snapshot), {.lockWait = 0}, never),
        std::nullopt)
        << "the reader is busy";
    VersionReader::Access second = access;
    // Cancelled while the first access still holds the reader, so it must give up waiting for its
    // turn.
    second.isCancelled = [] { return true; };
    EXPECT_THROW(reader->withItem(second, body), ReadError);
    mayLeave.set_value();
    first.join();
    EXPECT_EQ(reader->withItem(access, body), "one");
}

TEST_F(VersionReading, ClosesThoughAReadHangs)
{
    const auto reader = makeReader({.closeWait = 0.1});
    const VersionReader::Access access{.path = machine.path("Documents/a.txt"),
        .source = VersionSource::backup(backup.name),
        .isCancelled = never,
        .progress = [](Stage) {}};
    std::promise<void> entered;
    std::promise<void> closed;
    std::thread hanging([&] {
        const auto body = [&](const VersionReader::OpenItem&) {
            entered.set_value();
            // The read ends only after close has returned. If close waited for the read instead,
            // this wait would run out after 60 seconds with a timeout, and the test would fail
            // rather than hang.
            return closed.get_future().wait_for(std::chrono::seconds(60));
        };
        EXPECT_EQ(reader->withItem(access, body), std::future_status::ready);
    });
    entered.get_future().wait();
    reader->close();
    closed.set_value();
    hanging.join();
}

TEST_F(VersionReading, ASnapshotDeletedUnderItsMountIsGoneAndNotEmpty)
{
    const auto reader = makeReader();
    const std::string tree = machine.localSnapshots().back().tree;
    const auto talk = request("Documents/Talk.key", VersionSource::localSnapshot(snapshot));
    try {
        reader->read(talk, never, [&](Stage stage) {
            if (stage != Stage::copying)
                return;
            // Asking properly is refused while the reader uses the snapshot. Renaming the folder
            // afterwards goes round that check and makes the contents vanish in the middle of the
            // copy.
            EXPECT_FALSE(disks::deleteSnapshot(tree)) << "thinning passes it over";
            files::move(tree, tree + ".deleting"); // as somebody who doesn't ask
        });
        ADD_FAILURE() << "it was read";
    } catch (const ReadError& error) {
        EXPECT_EQ(error.kind(), Kind::snapshotGone);
    }
    // What was copied before the snapshot vanished could pass for a package with few files or
    // none, so it must not be kept in the cache.
    EXPECT_EQ(reader->cache().cachedCopy(talk.path, talk.backupKey), std::nullopt);
}

TEST_F(VersionReading, MountsABackupForOneRead)
{
    const auto reader = makeReader();
    const VersionSource source = VersionSource::backup(backup.name);
    const auto turns = std::make_shared<BackupDiskTurns>(Time::now, 0.2);
    reader->setDiskTurns(turns);
    // Without the existing mount the reader has to mount the backup itself. That adds the opening
    // stage, and the mount and its folder must be gone after the read.
    endTimeMachinesMounts();
    ASSERT_FALSE(reader->mountedSnapshot(source));

    std::vector<Stage> stages;
    const auto note = [&](Stage stage) { stages.push_back(stage); };
    EXPECT_EQ(files::read(reader->read(request("Documents/a.txt", source), never, note)), "one");
    EXPECT_EQ(stages, (std::vector{Stage::opening, Stage::copying}));
    EXPECT_FALSE(reader->mountedSnapshot(source));
    EXPECT_TRUE(files::contents(reader->cache().mountRoot()).empty());
    // The read took the user's turn at the disk, and the turn outlasts the read itself.
    EXPECT_TRUE(turns->userHoldsDisk());
    EXPECT_EQ(errorOf(*reader, request("Documents/a.txt2", VersionSource::backup("2001-01-01-000000"))),
        ReadError(Kind::backupNotOnDestination));

    std::optional<DestinationRoute> route = DestinationRoute{{"no such disk"}, "Green", false, true};
    // The route is captured by reference, so the changes below take effect without setting it
    // again. The package is asked for because a.txt is in the cache by now and would be returned
    // whatever the route says.
    reader->setRoute([&](const VersionSource&) { return route; });
    EXPECT_EQ(
        errorOf(*reader, request("Documents/Talk.key", source)), ReadError::otherDiskNotConnected("Green", false));
    route->isListed = false;
    EXPECT_EQ(errorOf(*reader, request("Documents/Talk.key", source)), ReadError(Kind::backupNotOnDestination));
    // Without a route the usual destination counts again, and its disk is detached now.
    route.reset();
    machine.detach("Blue");
    EXPECT_EQ(errorOf(*reader, request("Documents/Talk.key", source)), ReadError::destinationNotConnected());
}

TEST_F(VersionReading, FindsABackupThatWasNamedInAnotherTimeZone)
{
    const auto reader = makeReader();
    const TestVariable zone("TZ", "Asia/Kolkata");
    // The folder's name is formed from the date in the zone just set, so it differs from the name
    // on the disk although both mean the same moment.
    const VersionSource source = VersionSource::backup(MountedBackups::folderName(backup.date));
    ASSERT_NE(source.name, backup.name);
    for (const bool isMounted : {true, false}) {
        if (!isMounted)
            endTimeMachinesMounts();
        EXPECT_EQ(reader->mountedSnapshot(source).has_value(), isMounted);
        EXPECT_EQ(files::read(reader->read(request("Documents/a.txt", source), never, [](Stage) {})), "one");
        // The next request has the same path and key, so the copy would hide that its name is no
        // longer found.
        reader->discardCopies(Time::now() + 10);
        EXPECT_EQ(errorOf(*reader, request("Documents/a.txt", VersionSource::backup(backup.name))),
            ReadError(Kind::backupNotOnDestination))
            << "here that name means another date";
    }
}

TEST_F(VersionReading, DoesNotTakeAVanishedMountForADeletedFile)
{
    const auto reader = makeReader();
    VersionReader::Access access{machine.path("Documents/a.txt"), VersionSource::backup(backup.name)};
    access.isCancelled = never;
    access.progress = [](Stage) {};
    const auto errorWith = [&](const auto& body) {
        try {
            reader->withItem(access, body);
        } catch (const ReadError& error) {
            return error;
        }
        return ReadError::failed("it went well");
    };
    // The return type has to be stated, since a body that only throws would otherwise return
    // nothing. The error passes through unchanged while the mount is intact.
    const auto missing = [](const auto&...) -> int { throw ReadError(Kind::fileNotInBackup); };
    EXPECT_EQ(errorWith(missing), ReadError(Kind::fileNotInBackup));
    // From here the caller draws conclusions from what it doesn't find. Both bodies below return
    // normally, yet the access must fail because the mount went away meanwhile: an emptied mount
    // point looks like a folder whose files were deleted.
    access.provesAbsence = true;
    const auto pulling = [&](const auto&...) {
        machine.detach("Blue");
        return 0;
    };
    EXPECT_EQ(errorWith(pulling), ReadError::destinationNotConnected());
    // The disk has to be back, or the last case would fail for the same reason as the one before.
    machine.attach("Blue");
    const auto listing = [](const auto&...) {
        endTimeMachinesMounts();
        return 0;
    };
    EXPECT_EQ(errorWith(listing), ReadError(Kind::snapshotGone));
}

/// A tool that takes too long: the snapshot is mounted after the caller gave up.
struct LateMounter final : SnapshotMounting {
    explicit LateMounter(std::shared_ptr<SnapshotMounting> real) : real_(std::move(real)) {}
    std::vector<MountedSnapshot> mountedSnapshots() override { return real_->mountedSnapshots(); }
    void mount(const std::string& name, const std::string& device, const std::string& point) override
    {
        // The names are copied into the function, since the references are gone by the time the
        // test calls it. The object itself is captured by pointer and must still exist then.
        late = [=, this] { real_->mount(name, device, point); };
        throw SnapshotMountError(SnapshotMountError::Kind::timedOut);
    }
    // Leaves the given time limit aside, so both ways of mounting fail alike.
    void mount(const std::string& name, const std::string& device, const std::string& point, double) override
    {
        mount(name, device, point);
    }
    void unmount(const std::string& point) override { real_->unmount(point); }

    std::function<void()> late;

private:
    // Listing and unmounting go to this mounter, so the late mount shows up in the list and can
    // really be undone.
    std::shared_ptr<SnapshotMounting> real_;
};

TEST_F(VersionReading, CleansUpAMountThatCameTooLate)
{
    auto cache = VersionCache::startSession(machine.path("cache"));
    const std::string mounts = cache->mountRoot();
    const auto mounter =
        std::make_shared<LateMounter>(std::make_shared<LiveSnapshotMounter>(mounts, machine.path("cache"), 60));
    VersionReader::Services services;
    services.mounter = mounter;
    services.dataVolumeDevice = [] { return LiveSnapshotMounter::volumeSource(machine::dataVolume); };
    // The recheck has to leave time for the assertion that sees the late mount, and come well
    // within the 20 that the loop allows.
    VersionReader reader(std::move(cache), services, {}, {.lateMountRecheck = 1});
    const VersionReader::Request asked = request("Documents/a.txt", VersionSource::localSnapshot(snapshot));
    EXPECT_EQ(errorOf(reader, asked), ReadError::failed("mounting timed out"));
    // The caller already has its error by now, so no read will end and clean this mount up.
    mounter->late();
    ASSERT_TRUE(reader.mountedSnapshot(asked.source));
    const Deadline deadline = Deadline::after(20);
    // The reader unmounts by itself in the background, so the test polls until the folder of
    // mounts is empty or the time is up. The expectations after the loop decide.
    while (!files::contents(mounts).empty() && !deadline.hasPassed())
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_FALSE(reader.mountedSnapshot(asked.source));
    EXPECT_TRUE(files::contents(mounts).empty());
}

} // namespace
