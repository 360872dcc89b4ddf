/*
 * Checks how a provider chooses between a local snapshot and the backup on disk, how long it
 * remembers the snapshots it was told of, and what it does once a source is gone. The fixture
 * feeds it through callbacks and a fake snapshot list, which a test changes between calls. As
 * answers are remembered, the order of calls and clock steps within a test matters.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Sources/Backups/Disks/MountedBackups.h"
#include "Sources/Versions/LiveVersionProvider.h"
#include "Tests/Support/FakeSnapshots.h"

#include <gtest/gtest.h>

using namespace corvane;
using platform::Time;

namespace {

class VersionProvider : public testing::Test {
protected:
    VersionProvider()
    {
        // All members are initialised before this body runs. The callbacks capture `this` and read
        // them at each call, so a test can change them later.
        LiveVersionProvider::Inputs inputs;
        inputs.localSnapshots = snapshots;
        // Answers that the list is unknown. The backup then still counts as being on the disk, and
        // not as thinned.
        inputs.listedBackups = [this] {
            ++questions;
            return std::optional<std::vector<Time>>();
        };
        inputs.storedBackups = [this] { return stored; };
        inputs.now = [this] { return now; };
        provider = std::make_unique<LiveVersionProvider>(reader, inputs);
    }

    PracticeMachine machine;
    std::shared_ptr<VersionReader> reader =
        std::make_shared<VersionReader>(VersionCache::startSession(machine.path("cache")), std::nullopt);
    // Taken ten seconds before the backup with key 1000, and so offered as its source.
    std::shared_ptr<FakeSnapshots> snapshots =
        std::make_shared<FakeSnapshots>(std::vector<LocalSnapshot>{{"snapshot", {990}}});
    std::vector<BackupPoint> stored;
    Time now{5000};
    int questions = 0;
    std::unique_ptr<LiveVersionProvider> provider;
    const BrowseBackup backup = BrowseBackup::forKey(1000);
};

TEST_F(VersionProvider, AsksForSnapshotsTwiceAMinute)
{
    EXPECT_EQ(provider->source(backup, true).whyNot, VersionSource::Unavailable::folder);
    EXPECT_EQ(questions + snapshots->calls, 0);
    const VersionSource local = VersionSource::localSnapshot("snapshot");
    EXPECT_EQ(provider->source(backup, false), local);
    now = now + 29;
    snapshots->fails = true;
    EXPECT_EQ(provider->source(backup, false), local);
    EXPECT_EQ(snapshots->calls, 1);
    // At 5029 the answer from 5000 still holds; at 5030 it is thirty seconds old and the snapshots
    // are asked for again. That fails, so the disk is the source.
    now = now + 1;
    EXPECT_EQ(provider->source(backup, false).kind, VersionSource::Kind::backup);
    snapshots->fails = false;
    EXPECT_EQ(provider->source(backup, false).kind, VersionSource::Kind::backup) << "that, too, is remembered";
    provider->forgetLocalSnapshots();
    EXPECT_EQ(provider->source(backup, false), local);
    // From 5030 back to 1430: the remembered answer now lies in the future and must not count as
    // fresh.
    now = now - 3600;
    provider->source(backup, false);
    EXPECT_EQ(snapshots->calls, 4) << "the clock was set back";
}

TEST_F(VersionProvider, KnowsWhenTheSnapshotBehindABackupWasTaken)
{
    const auto point = [](double date, std::optional<Time> snapshot) {
        BackupPoint made;
        made.date = Time{date};
        made.snapshotDate = snapshot;
        made.lastEventID = 7;
        return made;
    };
    const auto dateWith = [&](const std::vector<BackupPoint>& points) {
        stored = points;
        now = now + 60;
        return provider->snapshotDate(backup);
    };
    EXPECT_EQ(dateWith({}), std::nullopt);
    // 1001.9 is less than two seconds from key 1000 and gives the date; 998 is exactly two away
    // and does not count.
    EXPECT_EQ(dateWith({point(998, Time{1}), point(1001.9, Time{2})}), (SnapshotDate{{2}, true}));
    // Both points fit, but one has no snapshot date, so none is reported.
    EXPECT_EQ(dateWith({point(1000, {}), point(1000, Time{2})}), std::nullopt);
    BackupPoint estimated = point(1000, Time{3});
    estimated.boundaryEstimate = ClosedEventRange{1, 2};
    EXPECT_EQ(dateWith({estimated}), (SnapshotDate{{3}, false}));
    EXPECT_EQ(VersionSourcing::exactDate(SnapshotDate{{3}, false}), std::nullopt);
}

TEST_F(VersionProvider, ASnapshotThatTurnsOutToBeGoneIsNotOfferedAgain)
{
    // 990 seconds are 16 minutes and 30 seconds, hence 001630 in the name.
    snapshots->known[0].name = "com.apple.TimeMachine.1970-01-01-001630.local"; // the machine has no such snapshot
    VersionReader::Request request;
    request.path = machine.path("a");
    request.backupKey = backup.id;
    request.source = provider->source(backup, false);
    const auto never = [] { return false; };
    EXPECT_THROW(provider->read(request, never, [](VersionReader::Stage) {}), ReadError);
    // The failed read made the provider forget its snapshots, so this call asks a second time. The
    // restore below has the same effect: a remembered snapshot would still be offered after
    // `fails` is set.
    provider->source(backup, false);
    EXPECT_EQ(snapshots->calls, 2);

    EXPECT_THROW(provider->restore(request.path, backup, machine.home(), "a", never, [](const Restorer::Stage&) {}),
        RestoreError);
    snapshots->fails = true;
    EXPECT_EQ(provider->source(backup, false).kind, VersionSource::Kind::backup);
}

TEST_F(VersionProvider, RestoresNothingFromABackupThatIsGone)
{
    snapshots->fails = true;
    BrowseBackup thinned = backup;
    thinned.isThinned = true;
    try {
        provider->restore(
            "/a", thinned, machine.home(), "a", [] { return false; }, [](const Restorer::Stage&) {});
        ADD_FAILURE();
    } catch (const RestoreError& error) {
        EXPECT_EQ(error, RestoreError(RestoreError::Kind::thinned));
    }
    EXPECT_EQ(provider->boundaryStates({"/a"}, thinned), std::nullopt);
}

TEST_F(VersionProvider, LooksIntoAMountedBackupThatHasNoSnapshot)
{
    machine.addDisk("Backups");
    machine.write("a", "one");
    const BrowseBackup newest = BrowseBackup::forKey(machine.backUp().key());
    snapshots->known.clear();
    stored = MountedBackups::scan(MountedBackups::root(), std::nullopt);
    const std::string file = machine.path("a");
    const std::string missing = machine.path("b");
    const auto states = provider->boundaryStates({file, missing}, newest);
    ASSERT_TRUE(states);
    EXPECT_EQ(states->at(file)->size, 3);
    // An entry without a state means that the backup was searched and lacks the file. Once the
    // disk is detached there is no map at all, as nothing could be searched.
    EXPECT_EQ(states->at(missing), std::nullopt);
    machine.detach("Backups");
    EXPECT_EQ(provider->boundaryStates({file, missing}, newest), std::nullopt);
}

} // namespace
