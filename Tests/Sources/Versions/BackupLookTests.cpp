/*
 * Reads folders and single items out of practice backups through the live provider, from local
 * snapshots, from the mounted disk and with the disk detached. The fixture makes two backups and
 * connects the provider to them by way of a VersionReader and the turns that a scan and the user
 * take on the disk. Tests steer where an answer comes from by dropping the snapshots, holding the
 * disk's turn or detaching the disk. The last test runs a full history over the same provider.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Machine/LocalSnapshots.h"
#include "Sources/Index/Sampling/TMLocalSnapshots.h"
#include "Sources/Versions/FolderLookup.h"
#include "Sources/Versions/FullHistoryReader.h"
#include "Sources/Versions/LiveBackupFolderLister.h"
#include "Sources/Versions/LiveBackupStatReader.h"

#include <gtest/gtest.h>

using namespace corvane;
using namespace platform;
using Source = BackupObservation::Source;
using State = BackupObservation::State;

namespace {

// Passed wherever a callback may stop a read, and as the answer to whether a backup is running.
const auto never = [] { return false; };

/// Backups whose disk can be detached, seen through the live provider.
class BackupLooks : public testing::Test {
protected:
    BackupLooks()
    {
        machine.addDisk("Blue");
        machine.write("Documents/report.txt", "one");
        // The sizes matter later: report.txt has 3 bytes here and 5 in the second backup, and the
        // package holds 5 bytes.
        machine.write("Documents/Tool.app/code", "12345");
        machine.write("Documents/Project.final/a", "a");
        machine.write("Documents/Project.final/.hidden", "a");
        first = machine.backUp();
        machine.write("Documents/report.txt", "three");
        machine.write("Documents/new.txt", "new");
        second = machine.backUp();
        reader =
            std::make_shared<VersionReader>(VersionCache::startSession(machine.path("cache")), machine.eventStoreUUID);
        // Kept as a member so that a test can take the disk's turn as a scan would.
        turns = std::make_shared<BackupDiskTurns>(Time::now, 0.2);
        reader->setDiskTurns(turns);
        LiveVersionProvider::Inputs inputs;
        inputs.localSnapshots = std::make_shared<TMLocalSnapshots>(false);
        // Reads the members when it is called, so the provider must not be asked after the fixture
        // is gone.
        inputs.listedBackups = [this] { return std::vector<Time>{first.date, second.date}; };
        inputs.storedBackups = [] { return std::vector<BackupPoint>(); };
        provider = std::make_shared<LiveVersionProvider>(reader, inputs);
    }
    // Runs before the members are destroyed, so the reader is closed while the machine with its
    // cache folder still exists.
    ~BackupLooks() override { reader->close(); }

    // The provider isn't told, so it has to notice for itself that a snapshot is gone.
    void dropLocalSnapshots()
    {
        for (const disks::Snapshot& snapshot : machine.localSnapshots())
            timemachine::deleteLocalSnapshot(snapshot.created);
    }
    BackupFolder list(const PracticeBackup& backup, const std::string& folder)
    {
        // The filter accepts every path, so whether a count is missing depends on the item and not
        // on the caller.
        return provider->listFolder(
            machine.path(folder), BrowseBackup::forKey(backup.key()), [](const std::string&) { return true; }, never,
            [](Source) {});
    }
    BackupStat stat(const PracticeBackup& backup, const std::string& file)
    {
        return provider->statItem(machine.path(file), BrowseBackup::forKey(backup.key()), false, never);
    }

    PracticeMachine machine;
    PracticeBackup first;
    PracticeBackup second;
    std::shared_ptr<VersionReader> reader;
    std::shared_ptr<BackupDiskTurns> turns;
    std::shared_ptr<LiveVersionProvider> provider;
};

TEST_F(BackupLooks, ListFoldersAndTellItemsApart)
{
    // The first pass is answered by the local snapshots. Its end deletes them, so the second must
    // get the same answers from the mounted disk.
    for (const Source source : {Source::localSnapshot, Source::mountedBackup}) {
        BackupFolder folder = list(first, "Documents");
        EXPECT_EQ(folder.source, source);
        folder.sortByName();
        std::vector<BackupFolderEntry> entries;
        for (const BackupFolderEntry* entry : folder.visibleEntries(""))
            entries.push_back(*entry);
        // new.txt came with the second backup and must not appear here.
        ASSERT_EQ(entries.size(), 3u);
        EXPECT_EQ(entries[0].name, "Project.final");
        EXPECT_EQ(entries[0].kind, BackupFolderEntry::Kind::folder);
        // Project.final also holds .hidden, which isn't counted.
        EXPECT_EQ(entries[0].itemCount, 1);
        EXPECT_EQ(entries[1].name, "report.txt");
        EXPECT_EQ(entries[1].size, 3);
        EXPECT_EQ(entries[2].kind, BackupFolderEntry::Kind::package);
        EXPECT_EQ(entries[2].itemCount, std::nullopt);
        // A folder gives no observation, since it has no version to compare; a file gives one
        // under the joined path.
        EXPECT_EQ(entries[0].observation("/a", BrowseBackup::forKey(1), source, {}), std::nullopt);
        EXPECT_EQ(entries[1].observation("/a", BrowseBackup::forKey(1), source, {})->path, "/a/report.txt");

        const BackupStat report = stat(first, "Documents/report.txt");
        EXPECT_EQ(report.signature, entries[1].signature);
        EXPECT_EQ(report.source, source);
        // A package is measured by what is inside it, here the 5 bytes of "12345".
        EXPECT_EQ(stat(first, "Documents/Tool.app").signature->size, 5);
        // Absent is an answer and not an error, and it still names the source that was read.
        EXPECT_EQ(stat(first, "Documents/new.txt"), (BackupStat{State::absent, {}, {}, source}));
        dropLocalSnapshots(); // the provider still lists them, and finds out
    }
}

TEST_F(BackupLooks, WaitForTheDiskThatAScanHolds)
{
    dropLocalSnapshots();
    const VersionSource source = provider->source(BrowseBackup::forKey(first.key()), false);
    EXPECT_EQ(source, VersionSource::backup(first.name));
    EXPECT_TRUE(provider->isFreeToRead(source));
    // From here on the turn belongs to the scan, until backfillRelease() below.
    ASSERT_TRUE(turns->backfillTryHold());
    EXPECT_EQ(list(first, "Documents").source, Source::mountedBackup) << "it is mounted already";

    machine.detach("Blue");
    EXPECT_FALSE(provider->isFreeToRead(source));
    const BrowseBackup backup = BrowseBackup::forKey(first.key());
    try {
        // With true the call must not wait for the disk, so it is refused at once with needsClick.
        // The same question through stat() passes false, waits for its turn and fails.
        provider->statItem(machine.path("Documents/report.txt"), backup, true, never);
        ADD_FAILURE();
    } catch (const ReadError& error) {
        EXPECT_EQ(error, ReadError::needsClick());
    }
    try {
        stat(first, "Documents/report.txt");
        ADD_FAILURE();
    } catch (const ReadError& error) {
        EXPECT_EQ(error.kind(), ReadError::Kind::failed) << "the scan doesn't let go";
    }
    EXPECT_TRUE(turns->userHoldsDisk());
    // With the turn free again, the lookup can only fail because the disk is detached, and that is
    // what the outcome must say.
    turns->backfillRelease();
    LiveBackupFolderLister lister(provider);
    const FolderLookup::Outcome outcome = FolderLookup::look(
        machine.path("Documents"), backup, {backup}, lister, [](const std::string&) { return false; }, never,
        [](const BrowseBackup&, Source) {});
    EXPECT_EQ(outcome.kind, FolderLookup::Outcome::Kind::diskNotConnected);
}

TEST_F(BackupLooks, SettleAHistory)
{
    FileHistory history;
    history.path = machine.path("Documents/report.txt");
    // Only the backups are filled in, so the reader has to find out both states itself.
    for (const PracticeBackup& backup : {first, second})
        history.presence.push_back({BrowseBackup::forKey(backup.key())});
    const FullHistoryReader histories(
        {std::make_shared<LiveBackupStatReader>(provider), never, Time::now, [](double) {}});
    std::vector<BackupObservation> found;
    // Appends, because the reader may hand over its observations in several portions.
    const auto record = [&](const std::vector<BackupObservation>& more) {
        found.insert(found.end(), more.begin(), more.end());
    };
    const auto outcome = histories.read(
        history, FullHistoryReader::Mode::full, {never, [](const FullHistoryReader::Progress&) {}, record});
    EXPECT_EQ(outcome, FullHistoryReader::Outcome());
    ASSERT_EQ(found.size(), 2u);
    // 5 bytes are "three" from the second backup, and 3 bytes are "one" from the first.
    EXPECT_EQ(found[0].signature->size, 5) << "the newest first";
    EXPECT_EQ(found[1].signature->size, 3);
}

} // namespace
