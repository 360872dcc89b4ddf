/*
 * Runs the live scanner services against a practice machine with its own files, disks and backups,
 * and compares what reaches the change index with what was written between the backups. The
 * fixture makes the backups and builds the services; a test then steps a ScannerLoop by hand,
 * opens backups through the mounter, or starts a whole scanner with makeLiveBackupScanner. Scanner
 * and fixture use the same index file, so changes() reads what a scan has stored. A disk or server
 * has to be added before backUpThrice(), and onStop() comes last for services that a test took
 * itself.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Backups/Disks/LiveSnapshotMounter.h"
#include "Sources/Index/Sampling/BackupStatusMonitor.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Scanner/LiveBackupScanner.h"
#include "Sources/Scanner/ScannerLoop.h"
#include "Sources/Versions/VersionCache.h"
#include "Tests/Support/LogLines.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <iostream>
#include <thread>

using namespace corvane;
using testing::ElementsAre;
using testing::IsEmpty;
using Phase = BackupScannerStatus::Phase;

namespace {

class LiveScannerTest : public testing::Test {
protected:
    /// Three backups of a week ago, of which only the disk knows what changed.
    void backUpThrice()
    {
        machine.write("Documents/old.txt", "one");
        machine.write("Documents/kept.txt", "one");
        made.push_back(machine.backUp());
        // The second backup adds one file and changes another, the third only loses one. So each
        // of the two pairs of neighbours has its own expected set of changes.
        machine.write("Documents/new.txt", "two");
        machine.write("Documents/kept.txt", "changed");
        made.push_back(machine.backUp());
        machine.remove("Documents/old.txt");
        made.push_back(machine.backUp());
    }

    ScannerServices services()
    {
        // The last callback reads the field connected on each call, so a test can change the list
        // while the loop is running.
        ScannerServices live =
            liveScannerServices(indexFile, configuration, activity, lines.log(), [this] { return connected; });
        // Fixed answers for mains power and backup activity keep the state of the Mac that runs
        // the tests from pausing the scan.
        live.conditions = std::make_shared<Conditions>();
        return live;
    }

    std::vector<std::string> changes(const PracticeBackup& backup)
    {
        // A set is found by the key of the newer backup of its pair, so the first backup has none.
        // Without a set, value() throws and the test fails.
        const std::optional<ChangeSetRecord> set = index.changeSetByNewerKey(machine.home(), backup.key());
        std::vector<std::string> changes;
        for (const ChangeEntry& entry : index.readEntries(set.value().id.value())) {
            // Folders are left out, and the home folder with its slash is cut off, which leaves
            // texts such as "added Documents/new.txt".
            if (!entry.isDirectory)
                changes.push_back(
                    platform::concat(caseName(entry.change), " ", entry.path.substr(machine.home().size() + 1)));
        }
        return changes;
    }

    /// Backups that this process has mounted for itself.
    static std::vector<std::string> ownMounts()
    {
        std::vector<std::string> mounts;
        for (const MountedSnapshot& mount : LiveSnapshotMounter("/", "/", 60).mountedSnapshots()) {
            // Other mounts on the same Mac are passed over; only those below the parent folder of
            // the version cache count.
            if (mount.mountPoint.starts_with(VersionCache::defaultParent()))
                mounts.push_back(mount.mountPoint);
        }
        return mounts;
    }

    struct Conditions : ScanConditions {
        bool isOnACPower() override { return true; }
        std::optional<bool> backupActivity() override { return false; }
    };

    // Members are built in this order: index needs indexFile, which needs folder, and
    // configuration needs the home folder of machine.
    PracticeMachine machine;
    TestFolder folder;
    const std::string indexFile = folder / "change-index.sqlite";
    ChangeIndexStore index{indexFile};
    const BackupScannerConfiguration configuration = BackupScannerConfiguration::standard({machine.home()});
    const std::shared_ptr<BackupStatusMonitor> activity =
        std::make_shared<BackupStatusMonitor>([] { return TMUtil::status(); }, platform::Time::now);
    std::vector<std::string> connected;
    std::vector<PracticeBackup> made;
    LogLines lines;
};

TEST_F(LiveScannerTest, FindsOutWhatOlderBackupsChanged)
{
    machine.addDisk("Backups");
    backUpThrice();
    const ScannerServices live = services();
    ScannerLoop loop(configuration, live);
    // A step without seconds wants to go on at once. The first one that names a waiting time ends
    // the loop.
    while (!loop.step().seconds) {
    }
    EXPECT_EQ(loop.context().state.status().phase(), Phase::idle) << testing::PrintToString(lines.texts());
    EXPECT_THAT(changes(made[1]), ElementsAre("modified Documents/kept.txt", "added Documents/new.txt"));
    EXPECT_THAT(changes(made[2]), ElementsAre("removed Documents/old.txt"));
    // The mounts are counted only after onStop(), since the scanner may keep its backups mounted
    // between steps.
    live.onStop();
    EXPECT_THAT(ownMounts(), IsEmpty());
}

TEST_F(LiveScannerTest, OpensOnlyTheBackupsThatAreListed)
{
    machine.addDisk("Backups");
    backUpThrice();
    const std::string device = LiveSnapshotMounter::volumeSource(machine.diskFolder("Backups")).value();
    const ScannerServices live = services();
    const PracticeBackup& backup = made[0];
    {
        // A key that is 2 too high still opens the backup of that name, while 3 too high is
        // refused below as the wrong backup.
        const OpenedBackup opened = live.mounter->open({backup.key() + 2, backup.name});
        EXPECT_TRUE(opened.tree->item(machine.path("Documents/old.txt")));
        EXPECT_TRUE(opened.stillWanted());
        EXPECT_EQ(live.mounter->scannerMounts(device), opened.mountedByScanner);
        opened.release();
    }
    const auto failure = [&](std::int64_t key, const std::string& name) {
        try {
            live.mounter->open({key, name});
        } catch (const ScanMountError& error) {
            return error;
        }
        // No expectation below asks for Kind::failed, so a backup that opens against expectation
        // makes the comparison fail.
        return ScanMountError(ScanMountError::Kind::failed, "it was opened");
    };
    EXPECT_EQ(failure(backup.key() + 3, backup.name).kind(), ScanMountError::Kind::wrongBackup);
    EXPECT_EQ(failure(5, "1999-01-01-000000").kind(), ScanMountError::Kind::noSuchBackup);
    EXPECT_THAT(ownMounts(), IsEmpty());

    machine.detach("Backups");
    // Key and name are both right here, so only the detached disk can be the reason.
    EXPECT_EQ(failure(backup.key(), backup.name).kind(), ScanMountError::Kind::notAttached);
    EXPECT_EQ(live.mounter->lastNotAttached()->reasonText(), "no destination reports a mount point");
    live.onStop();
}

TEST_F(LiveScannerTest, ConnectsADiskImageForTheUserAndEjectsIt)
{
    machine.addServer("nas");
    backUpThrice();
    machine.detach("nas");
    ScannerServices live = services();
    // The action runs on the calling thread, so its effects and log lines are there when the step
    // returns.
    live.spawn = [](const platform::Action& action) { action(); };
    ScannerLoop loop(configuration, live);
    const auto work = [&] {
        while (!loop.step().seconds) {
        }
    };
    work();
    EXPECT_TRUE(loop.context().state.status().offersNetworkScan()) << testing::PrintToString(lines.texts());
    EXPECT_TRUE(loop.userScans().start()) << testing::PrintToString(lines.texts());
    // The devices of the scan session are handed back through connected, which the services read
    // as the current list. Clearing it later leads to the ejection that the log shows.
    connected = loop.context().state.read([](const auto& fields) { return fields.session.value().devices; });
    work();
    EXPECT_EQ(loop.context().state.status().phase(), Phase::idle) << testing::PrintToString(lines.texts());
    EXPECT_THAT(changes(made[2]), ElementsAre("removed Documents/old.txt"));
    connected.clear();
    work();
    EXPECT_THAT(lines.texts(), testing::Contains(testing::HasSubstr("backfill: ejected ")));
    live.onStop();
}

TEST_F(LiveScannerTest, ShowsSoonAfterItsStartWhatThereIsToDo)
{
    machine.addDisk("Backups");
    backUpThrice();
    const std::shared_ptr<BackupScanner> scanner =
        makeLiveBackupScanner(indexFile, {machine.home()}, activity, false, [](PipelineLogLevel, const LogText&) {});
    scanner->start();
    const platform::Deadline deadline = platform::Deadline::after(60);
    // The scanner works on its own once started, so the test polls its status, for 60 seconds at
    // most.
    while (!scanner->status().progress && !deadline.hasPassed())
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    // Three backups make two pairs of neighbours, and none of them has been scanned yet.
    EXPECT_EQ(scanner->status().progress, (BackfillPlan::Progress{0, 2}));
    EXPECT_EQ(scanner->status().destination->name, "Backups");
    scanner->stop(60);
    EXPECT_EQ(scanner->status().phase(), Phase::stopped);
}

} // namespace
