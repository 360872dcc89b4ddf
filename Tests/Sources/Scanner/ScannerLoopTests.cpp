/*
 * Drives the scanner loop over backups that are trees in memory, with a clock, power state, disk
 * and backup list that each test sets by hand. work() lets the loop run until it names a waiting
 * time and returns that time; the tests then look at the phase, the stored pairs and the sets in
 * the index. A pair of neighbouring backups waits in the store with its unfinished walk and its
 * failures, and leaves it once a set is saved or the pair is given up. Changes to the
 * configuration or to services are followed by restart() when a loop already exists. Numbers such
 * as 11 name a backup, whose key is that number times day.
 */
#include "Sources/Base/StoreLocation.h"
#include "Tests/Sources/Scanner/ScannerTest.h"

using namespace corvane;
using testing::ElementsAre;
using testing::IsEmpty;
using Progress = BackfillPlan::Progress;

namespace {

class ScannerLoopTest : public ScannerTest {};

TEST_F(ScannerLoopTest, ScansOlderBackupsIntoTheIndex)
{
    index();
    backUpThrice();
    // The idle waiting time is returned only when no pair is left to work on, so it stands for a
    // finished scan throughout these tests.
    EXPECT_EQ(work(), configuration.idleRecheck);
    EXPECT_EQ(status().phase(), Phase::idle);
    EXPECT_EQ(status().progress, (Progress{2, 2}));
    EXPECT_THAT(changes(11), ElementsAre("added /home/new"));
    EXPECT_THAT(changes(12), ElementsAre("removed /home/old"));
    EXPECT_EQ(index().changeSetByNewerKey(scope, 12 * day)->note, "backup scan: 5 items compared, 0 folders skipped");
    // A finished pair lives on as a set in the index alone. The store keeps only the progress and
    // the destination it belongs to.
    EXPECT_THAT(services.store->pairs(), IsEmpty());
    EXPECT_EQ(services.store->metaValue("progress"), "2/2");
    EXPECT_EQ(services.store->metaValue("destination"), "disk");
}

TEST_F(ScannerLoopTest, LeavesWhatItMustAndGoesOnFromThere)
{
    index();
    MemoryTree& older = backUp(10);
    MemoryTree& newer = backUp(11);
    for (const char* name : {"/home/a", "/home/b", "/home/c"}) {
        // The seventh character tells the folders apart: a gives 97 in the older backup and 597 in
        // the newer one. The numbers have to differ between the backups, because a folder with the
        // same number in both is skipped as unchanged.
        older.folder(name, static_cast<std::uint64_t>(name[6]));
        newer.folder(name, 500 + static_cast<std::uint64_t>(name[6])).file(std::string(name) + "/new", 1);
    }
    // With batches of one folder, the loop can leave between /home/a, /home/b and /home/c instead
    // of after all three.
    configuration.batchFolders = 1;
    const auto leaveAt = [&](const char* path, const std::function<void()>& reason) {
        // The reason strikes in the middle of a walk, while the given folder of the newer backup
        // is being listed.
        newer.onList = [=](const std::string& listed) {
            if (listed == path)
                reason();
        };
    };

    leaveAt("/home/a", [&] { isOnMains = false; });
    EXPECT_EQ(work(), configuration.gatedRecheck);
    EXPECT_EQ(status().phase(), Phase::pausedOnBattery);
    EXPECT_EQ(opened, released) << "the disk is free";
    // Folder a was finished before the loop left, so only b and c remain to be walked.
    EXPECT_EQ(services.store->frontier({10 * day, 11 * day}).size(), 2u);

    isOnMains = true;
    // A new loop has to go on from what the store holds, since the memory of the old one is gone.
    restart();
    leaveAt("/home/b", [&] { now = now + 40, isWanted = false; });
    EXPECT_EQ(work(), configuration.diskRecheck);
    EXPECT_EQ(status().phase(), Phase::waitingForDisk);

    isWanted = true;
    leaveAt("/home/c", [&] { newer.isGone = true; });
    // The backup is still listed although its tree is gone, so the pair is kept and tried again.
    // Compare DropsAPairWhoseBackupWasThinned, where the list has lost it too.
    EXPECT_EQ(work(), configuration.gatedRecheck);
    EXPECT_EQ(services.store->pairs().at(0).lastError, "a backup went away during the diff");
    // Each start of the walk counts: the one on battery, the one that was no longer wanted and
    // this one.
    EXPECT_EQ(services.store->pairs().at(0).attempts, 3);

    newer.isGone = false;
    newer.onList = nullptr;
    EXPECT_EQ(work(), configuration.idleRecheck);
    // The changes from all the partial walks end up in one set, each of them once.
    EXPECT_THAT(changes(11), ElementsAre("added /home/a/new", "added /home/b/new", "added /home/c/new"));
}

TEST_F(ScannerLoopTest, WalksOnInTheNextSliceWithTheSameMounts)
{
    index();
    backUp(10).folder("/home/a", 1);
    MemoryTree& newer = backUp(11).folder("/home/a", 2).file("/home/a/new", 3);
    // Listing a single folder uses up the whole time slice, so the walk can't finish within one
    // step.
    newer.onList = [&](const std::string&) { now = now + configuration.sliceSeconds; };
    EXPECT_EQ(loop().step(), ScannerOutcome::again());
    // Going on in the next slice is not a new attempt, unlike going on after a pause.
    EXPECT_EQ(services.store->pairs().at(0).attempts, 1);
    work();
    // Each of the two backups is opened once, however many slices the walk takes.
    EXPECT_EQ(opened, 2);
    EXPECT_THAT(changes(11), ElementsAre("added /home/a/new"));
}

TEST_F(ScannerLoopTest, NeverTakesAScopeForScannedThatItHasNotListed)
{
    index();
    configuration.scopes = {"/home", "/work"};
    backUp(10).folder("/work", 1).file("/home/old", 3);
    MemoryTree& newer = backUp(11).folder("/work", 2).file("/work/new", 4);
    // The tree is gone just while /work is looked up; a look at another path brings it back. So
    // /home can be walked, and the loss strikes between the two scopes.
    newer.onItem = [&](const std::string& path) { newer.isGone = path == "/work"; };
    EXPECT_EQ(work(), configuration.gatedRecheck);
    newer.onItem = nullptr;
    newer.isGone = false;
    EXPECT_EQ(work(), configuration.idleRecheck);
    EXPECT_THAT(changes(11, "/home"), ElementsAre("removed /home/old"));
    // If /work had been marked as done without being listed, its new file would be missing here.
    EXPECT_THAT(changes(11, "/work"), ElementsAre("added /work/new"));
}

TEST_F(ScannerLoopTest, DropsAPairWhoseBackupWasThinned)
{
    index();
    backUpThrice();
    MemoryTree& newest = *backups.at("b12");
    newest.onList = [&](const std::string&) {
        newest.isGone = true;
        // Each call takes one more date off the list, so a second listing would remove b11 as
        // well. Setting isGone first ends the walk before that.
        list.dates.pop_back();
    };
    // No retry is planned: a backup that is no longer listed won't come back, so the loop goes
    // idle and records no set for the pair.
    EXPECT_EQ(work(), configuration.idleRecheck);
    EXPECT_TRUE(hasLogged("went during its diff (thinned)"));
    EXPECT_THAT(changes(11), ElementsAre("added /home/new"));
    EXPECT_THAT(changes(12), ElementsAre("no set"));
}

TEST_F(ScannerLoopTest, KeepsAScanUntilTheIndexTakesIt)
{
    index();
    backUp(10);
    backUp(11).file("/home/new", 1);
    // Holding the lock of the index stands in for an indexer at work. The scan can then finish but
    // not save its result.
    FileLock indexing(StoreLocation::indexLockURL(indexFile));
    ASSERT_TRUE(indexing.lock());
    EXPECT_EQ(work(), configuration.saveRetry);
    EXPECT_EQ(status().phase(), Phase::waitingToSave);
    EXPECT_THAT(changes(11), ElementsAre("no set"));
    indexing.unlock();
    EXPECT_EQ(work(), configuration.idleRecheck);
    EXPECT_THAT(changes(11), ElementsAre("added /home/new"));
    // Two openings are one for each backup. A further one would mean that the result was thrown
    // away while waiting.
    EXPECT_EQ(opened, 2) << "it was scanned once";
}

TEST_F(ScannerLoopTest, NamesFoldersThatCannotBeRead)
{
    index();
    backUp(10).folder("/home/a", 1).folder("/home/b", 2);
    // Only the newer backup refuses the folder. The set is still saved with what could be read,
    // but it is marked as truncated and names the folder in its note.
    backUp(11).folder("/home/a", 3).folder("/home/b", 4).file("/home/b/new", 5).unreadable = "/home/a";
    EXPECT_EQ(work(), configuration.idleRecheck);
    const std::optional<ChangeSetRecord> set = index().changeSetByNewerKey(scope, 11 * day);
    EXPECT_EQ(set->rescan, ChangeSetRecord::Rescan::truncated);
    EXPECT_THAT(*set->note, testing::EndsWith("; 1 unreadable folders: /home/a"));
    EXPECT_THAT(changes(11), ElementsAre("added /home/b/new"));
}

// MARK: Failures

TEST_F(ScannerLoopTest, GivesUpPairsThatKeepFailing)
{
    struct Case {
        ScanMountError error;
        std::vector<int> minutes; // until it is tried again, after each failure
        int failures;
    };
    // The wait doubles from 10 minutes up to a cap of 240. A failed mount is given up at the 20th
    // failure, a missing backup at the 5th, so the second list has all four of its waits and the
    // first only the beginning.
    const Case cases[] = {
        {ScanMountError(ScanMountError::Kind::failed, "busy"), {10, 20, 40, 80, 160, 240, 240}, 20},
        {ScanMountError(ScanMountError::Kind::noSuchBackup), {10, 20, 40, 80}, 5},
    };
    index();
    backUp(10);
    backUp(11);
    for (const Case& example : cases) {
        const std::string what = example.error.what();
        opened = 0;
        // The older backup is opened first and throws at once, so opened grows by one for each
        // attempt.
        onOpen = [&](const ScanBackupRef&) { throw example.error; };
        for (const int minutes : example.minutes) {
            EXPECT_EQ(work(), minutes * 60) << what;
            EXPECT_EQ(status().phase(), Phase::waitingForNeighbour);
            EXPECT_TRUE(hasLogged(platform::concat("(b10: ", what, "); tried again in ", minutes, " minutes")));
            now = now + minutes * 60;
        }
        // The remaining attempts are made here, each as soon as it is due. The idle waiting time
        // shows that the pair was given up.
        for (double wait = work(); wait != configuration.idleRecheck; wait = work())
            now = now + wait;
        EXPECT_EQ(opened, example.failures) << what;
        // Giving up leaves a failed set with the reason in the index, and the pair goes from the
        // store.
        EXPECT_EQ(index().changeSetByNewerKey(scope, 11 * day)->status, Status::failed);
        EXPECT_EQ(index().changeSetByNewerKey(scope, 11 * day)->note, "backup scan failed: b10: " + what);
        EXPECT_THAT(services.store->pairs(), IsEmpty());
        // A failed set bars the pair only for a time. Without this day the next case would never
        // open a backup.
        now = now + day; // then it is tried again
    }
    // With the wait staying at 240 minutes, the 19 waits of the first case add up to 3670 minutes,
    // over two days. Those of the second add up to 150, too short for the message.
    EXPECT_EQ(countLogged("backfill: stuck since "), 1) << "the passing failures lasted for days";

    onOpen = nullptr;
    EXPECT_EQ(work(), configuration.idleRecheck);
    // A later success replaces the failed set under the same key.
    EXPECT_EQ(index().changeSetByNewerKey(scope, 11 * day)->status, Status::complete);
}

TEST_F(ScannerLoopTest, ChargesAScopeThatCannotBeReadToItsBackup)
{
    index();
    backUp(10).unreadable = scope;
    backUp(11);
    // These 600 seconds are the first wait of the usual 10 minutes. An unreadable scope fails the
    // whole pair, whereas an unreadable folder inside it only truncates the set.
    EXPECT_EQ(work(), 600);
    EXPECT_EQ(services.store->pairs().at(0).permanentFailures, 1);
    EXPECT_THAT(*services.store->pairs().at(0).lastError,
        testing::StartsWith("b10 holds no readable /home (/home: Permission denied"));
}

TEST_F(ScannerLoopTest, WaitsForTheDiskWithoutBlamingAnybody)
{
    index();
    backUpThrice();
    lookup = BackupDiskLookup();
    // A disk that isn't attached is no failure of a backup: the store stays without pairs below,
    // so no attempt is charged to any of them.
    onOpen = [](const ScanBackupRef&) { throw ScanMountError(ScanMountError::Kind::notAttached); };
    for (int time = 0; time < 2; ++time) {
        EXPECT_EQ(work(), configuration.diskRecheck);
        EXPECT_EQ(status().phase(), Phase::waitingForDisk);
        EXPECT_EQ(status().diskLookup, lookup);
    }
    // The message is logged on the first round and not repeated while the reason stays the same.
    EXPECT_EQ(countLogged("waiting for the backup disk: tmutil destinationinfo lists no destination"), 1);
    EXPECT_THAT(services.store->pairs(), IsEmpty());
    onOpen = nullptr;
    EXPECT_EQ(work(), configuration.idleRecheck);
    // The old lookup is cleared once the disk is there, so that the status no longer shows a
    // reason for waiting.
    EXPECT_EQ(status().diskLookup, std::nullopt);
    EXPECT_TRUE(hasLogged("the backup disk was found"));
}

// MARK: Reasons to keep still

TEST_F(ScannerLoopTest, KeepsStillForOthers)
{
    index();
    backUpThrice();
    // An unknown backup state holds the scanner back as long as a running backup does, but under a
    // phase of its own.
    backsUp = std::nullopt;
    EXPECT_EQ(work(), 120);
    EXPECT_EQ(status().phase(), Phase::waitingForBackupStatus);
    backsUp = true;
    EXPECT_EQ(work(), 120);
    EXPECT_EQ(status().phase(), Phase::pausedForBackup);
    backsUp = false;

    services.diskTurns = std::make_shared<BackupDiskTurns>(services.now);
    restart();
    // The loop runs inside the user's read, so the read still has its turn on the disk when the
    // scanner asks for one.
    services.diskTurns->withUserRead(
        std::nullopt, [] { return false; },
        [&] {
            EXPECT_EQ(work(), 15);
            EXPECT_EQ(status().phase(), Phase::pausedForReads);
        });
    now = now + 90;

    services.fileLock = std::make_shared<FileLock>(folder / "scan.lock");
    restart();
    // A second lock object on the same file plays the other process.
    FileLock other(folder / "scan.lock");
    ASSERT_TRUE(other.lock());
    EXPECT_EQ(work(), 300);
    EXPECT_EQ(status().phase(), Phase::otherProcess);
    other.unlock();

    loop().context().isIndexReady = [] { return false; };
    EXPECT_EQ(work(), 120);
    EXPECT_EQ(status().phase(), Phase::waitingForIndex);
    // What there is to do is shown even though the index can't take a result yet.
    EXPECT_EQ(status().progress, (Progress{0, 2}));
    loop().context().isIndexReady = [] { return true; };

    // None of these reasons may cost a disk access, so each has to be found before a backup is
    // opened.
    EXPECT_EQ(opened, 0);
    EXPECT_EQ(work(), configuration.idleRecheck);
}

TEST_F(ScannerLoopTest, WorksForOneDestinationAtATime)
{
    index();
    backUpThrice();
    // The store starts out with work for another destination, which must not be mixed with the
    // pairs of the current one.
    services.store->setMeta("destination", "old");
    services.store->insertPending({1, 2}, "x", "y", {0});

    listError = "unreadable";
    EXPECT_EQ(work(), configuration.indexRecheck);
    EXPECT_EQ(status().phase(), Phase::noBackupList);
    listError = "";

    EXPECT_EQ(work(), configuration.idleRecheck);
    EXPECT_EQ(status().phase(), Phase::otherDestination);
    // The pair of the old destination is kept for now, as that one may still be in use.
    EXPECT_EQ(services.store->pairs().size(), 1u);

    list.destinationsWithBackups = 2;
    // Three rounds with the same state show that its message is logged once only.
    for (int time = 0; time < 3; ++time)
        EXPECT_EQ(work(), configuration.idleRecheck);
    EXPECT_EQ(status().phase(), Phase::severalDestinations);
    EXPECT_TRUE(status().olderBackupsNote()->severalDestinations);
    EXPECT_EQ(countLogged("more than one Time Machine destination"), 1);

    list.destinationsWithBackups = 1;
    // The list of known destinations no longer contains the old one. That allows the scanner to
    // take over the store for this disk.
    list.knownDestinations = {"disk"};
    EXPECT_EQ(work(), configuration.idleRecheck);
    EXPECT_EQ(status().phase(), Phase::idle);
    EXPECT_EQ(status().destination->id, "disk");
    EXPECT_EQ(services.store->metaValue("destination"), "disk");
}

TEST_F(ScannerLoopTest, ShowsBeforeItsStartWhatThereIsToDo)
{
    index();
    backUpThrice();
    // Status and progress are worked out without a step, so a user sees them before the loop has
    // begun.
    loop().refreshBeforeStart();
    EXPECT_EQ(status().phase(), Phase::starting);
    EXPECT_EQ(status().progress, (Progress{0, 2}));
    list.isNetwork = true;
    // A network disk without mounted backups turns the phase into waiting, and only then is the
    // network scan offered.
    mountsBackups = false;
    loop().refreshBeforeStart();
    EXPECT_EQ(status().phase(), Phase::waitingForDisk);
    EXPECT_TRUE(status().offersNetworkScan());
    EXPECT_EQ(services.store->metaValue("destination"), std::nullopt) << "nothing is written yet";
}

// MARK: Checks

TEST_F(ScannerLoopTest, StopsForGoodWhenASkippedFolderDiffers)
{
    index();
    backUp(10).folder("/home/same", 7).file("/home/same/a", 8, 1);
    // The folder has the same number 7 in both backups and is skipped, but the last value of its
    // file differs, 1 against 2. The self-check looks into skipped folders and finds it.
    backUp(11).folder("/home/same", 7).file("/home/same/a", 8, 2);
    EXPECT_EQ(work(), configuration.idleRecheck);
    EXPECT_EQ(status().phase(), Phase::suspended);
    EXPECT_EQ(status().mismatches, 1);
    // After a mismatch, skipping can't be relied on, so the result is not saved and the pending
    // work is dropped.
    EXPECT_THAT(changes(11), ElementsAre("no set"));
    EXPECT_THAT(services.store->pairs(), IsEmpty());
    restart();
    // The suspension is stored, so a restart alone doesn't end it.
    EXPECT_EQ(work(), configuration.idleRecheck);
    EXPECT_EQ(status().phase(), Phase::suspended);

    // Another build lifts the suspension. The file is made equal as well, or the next check would
    // suspend the scanner again.
    configuration.build = "2";
    restart();
    backups.at("b11")->file("/home/same/a", 8, 1);
    work();
    EXPECT_EQ(status().phase(), Phase::idle);
    EXPECT_EQ(countLogged("the suspension after a failed self-check is lifted"), 1);
}

TEST_F(ScannerLoopTest, ChecksSetsOfTheJournal)
{
    backUpThrice();
    ChangeSetRecord set;
    set.scope = scope;
    set.olderKey = 11 * day;
    set.newerKey = 12 * day;
    set.method = Method::journal;
    set.status = Status::complete;
    // The set is captured by reference, so later changes to its keys apply to the next call.
    const auto journal = [&](const std::string& path, ChangeEntry::Change change) {
        index().replaceSet(set, {ChangeEntry(path, change, false, false, {}, {}, {}, {})});
    };
    const auto check = [&] {
        EXPECT_EQ(loop().step(), ScannerOutcome::again());
        return services.store->checks().back();
    };

    // This agrees with the backups: /home/old is in b11 and missing from b12. The check therefore
    // finds the change on both sides.
    journal("/home/old", ChangeEntry::Change::removed);
    const BackupScanStore::Check good = check();
    EXPECT_EQ(good.outcome, "ok");
    EXPECT_EQ(good.orientation, "forward");
    EXPECT_EQ(good.counts.at("both"), 1);

    set.olderKey = 10 * day;
    set.newerKey = 11 * day;
    // The journal claims the opposite of what happened, since /home/new was added between b10 and
    // b11. Both sides know the path but disagree on the change, hence bothOpposite.
    journal("/home/new", ChangeEntry::Change::removed);
    backUp(13);
    EXPECT_THAT(services.store->checks(), testing::SizeIs(1)) << "the next one is due in an hour";
    now = now + 3600;
    const BackupScanStore::Check bad = check();
    EXPECT_EQ(bad.outcome, "mismatch");
    // The second check compares the pair in the other direction, which must not turn a wrong entry
    // into a match.
    EXPECT_EQ(bad.orientation, "backward");
    EXPECT_EQ(status().checks, 2);
    EXPECT_EQ(status().mismatches, 1);
    EXPECT_TRUE(hasLogged("the scan DISAGREES with changes the backups show, e.g. /home/new (bothOpposite)"));
}

TEST_F(ScannerTest, APassingFailureOfTheDiskIsNoUnreadableFolder)
{
    for (const int number : {ENOTCONN, EMFILE, EIO}) {
        // The trees of earlier rounds stay, so the numbers move on: 10 and 11, then 14 and 15,
        // then 18 and 19. Clearing the dates leaves just the new two as neighbours.
        const std::int64_t first = 10 + 2 * static_cast<std::int64_t>(backups.size());
        list.dates.clear();
        backUp(first).folder("/home/a", 7);
        MemoryTree& newer = backUp(first + 1).folder("/home/a", 8).file("/home/a/new", 9);
        newer.onList = [number](const std::string& path) {
            // These errors concern the connection, the process or the device and not the folder.
            // The walk has to be repeated; a truncated set would lose /home/a/new for good.
            if (path == "/home/a")
                throw BackupTreeError::unreadable(path, number);
        };
        // The clock moves on by the returned wait, so that the retry below is due.
        now = now + work();
        EXPECT_THAT(changes(first + 1), testing::ElementsAre("no set")) << number;
        newer.onList = nullptr;
        work();
        EXPECT_THAT(changes(first + 1), testing::ElementsAre("added /home/a/new")) << number;
    }
}

TEST_F(ScannerTest, AScopeAddedDuringAWalkIsWalkedToo)
{
    backUp(10).folder("/home/a", 7).folder("/work", 20);
    MemoryTree& newer = backUp(11).folder("/home/a", 8).folder("/work", 21).file("/work/new", 22);
    // Power goes at the first listing, so the pair is stored half walked, with /home as its only
    // scope.
    newer.onList = [this](const std::string&) { isOnMains = false; };
    work();
    ASSERT_THAT(changes(11), testing::ElementsAre("no set"));

    newer.onList = nullptr;
    isOnMains = true;
    configuration.scopes.push_back("/work");
    restart();
    work();
    // The stored walk knew nothing of /work. The scope has to join it on resuming, or its changes
    // would be missing from the finished set.
    EXPECT_THAT(changes(11, "/work"), testing::ElementsAre("added /work/new"));
}

TEST(ScannerServices, CopiesOfTheRandomSourceDoNotRepeatEachOther)
{
    const ScannerServices services;
    // Copies that each carried their own generator state would return the same first number. With
    // a range up to INT64_MAX, two independent draws practically never coincide.
    const ReservoirPick::Random first = services.random;
    const ReservoirPick::Random second = services.random;
    EXPECT_NE(first(INT64_MAX), second(INT64_MAX));
}

} // namespace
