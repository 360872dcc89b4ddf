/*
 * Tests two kinds of bookkeeping about a backup disk: when its oldest backup changes, and which
 * unfinished backup folders are left on it. Both read the disks through a function that the
 * fixture controls, store what they find and report it in the log. The tests therefore compare the
 * log lines, the stored records and the number of listings. Time moves only when a test changes
 * `now` or advances the executor.
 */
#include "Platform/Threads/ManualExecutor.h"
#include "Sources/Pipeline/LeftoverChecks.h"
#include "Sources/Pipeline/OldestBackupTracker.h"
#include "Tests/Sources/Pipeline/FakeActivity.h"
#include "Tests/Sources/Pipeline/StoreTest.h"
#include "Tests/Support/LogLines.h"

#include <gmock/gmock.h>

namespace corvane {
namespace {

using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

/// One disk with backups of the days 1 to 4.
struct BackupDiskTest : StoreTest {
    std::vector<TMDestination> disks{disk({1, 2, 3, 4})};
    bool isReadable = true;
    Time now{10.0 * day};
    LogLines lines;

    BackupDiskTest() { disks.front().volumeUUIDs = {"V"}; }
    // The function refers to the fixture and not to a copy of the disks, so a test can change
    // `disks` or `isReadable` after the object under test was built.
    std::function<std::vector<TMDestination>()> readDisks()
    {
        return [this] {
            if (!isReadable)
                throw std::runtime_error("not permitted");
            return disks;
        };
    }
    // Renames the table through a second connection, so that statements which use it fail while
    // the file itself stays intact. There is one spare name, so only one table can be broken at a
    // time.
    void breakStore(const std::string& table) const
    {
        platform::Database(file, platform::Database::Access::readWrite, 5000)
            .execute(("ALTER TABLE " + table + " RENAME TO hidden").c_str());
    }
    // Needs the same name that was given to `breakStore`; the rows are still there afterwards.
    void mendStore(const std::string& table) const
    {
        platform::Database(file, platform::Database::Access::readWrite, 5000)
            .execute(("ALTER TABLE hidden RENAME TO " + table).c_str());
    }
};

// MARK: Oldest backups

struct OldestBackupTest : BackupDiskTest {
    // Optional, so that `launch` can replace it.
    std::optional<OldestBackupTracker> tracker;

    OldestBackupTest() { launch(); }
    // Stands for a new start of the program: the tracker forgets what it held in memory, while the
    // index keeps its records.
    void launch()
    {
        tracker.emplace(
            readDisks(), index, [this] { return now; }, lines.log());
    }
    // Throws if the disk was never recorded, which fails the test.
    Time confirmed() const { return index->oldestBackupChecks().at("disk").seenAt.value(); }
};

TEST_F(OldestBackupTest, RecordsEachChangeOnceAndConfirmsItHourly)
{
    EXPECT_EQ(tracker->track(), disks);
    EXPECT_THAT(
        lines.take(), ElementsAre("notice: backups: disk's oldest backup is 1970-01-02T00:00:00Z (first seen), 4 "
                                  "backups"));
    const Time first = now;
    // One second short of an hour, and with a new tracker: the confirmation stays as it was, so
    // its age is taken from the store and not from the tracker's memory.
    now = now + 3599;
    launch();
    tracker->track();
    EXPECT_EQ(confirmed(), first);
    now = now + 1;
    tracker->track();
    EXPECT_EQ(confirmed(), now);

    // Days 1 and 2 are gone, so the oldest backup moves from January 2 to January 4. The
    // confirmation in the log is day 10 plus the 3600 seconds that have passed.
    disks = {disk({3, 4})};
    tracker->track();
    EXPECT_THAT(lines.take(), ElementsAre("notice: backups: disk's oldest backup is 1970-01-04T00:00:00Z (was "
                                          "1970-01-02T00:00:00Z, confirmed 1970-01-11T01:00:00Z), 2 backups"));
    // Four calls of `track` leave two records, the first sight and the change.
    EXPECT_THAT(index->oldestBackups({}), SizeIs(2));
}

TEST_F(OldestBackupTest, AChangeThatCouldNotBeStoredIsRecordedLater)
{
    tracker->track();
    disks = {disk({3, 4})};
    lines.take();
    breakStore("oldest_backups");
    // The disks are returned even though storing failed, so callers don't depend on the store.
    EXPECT_EQ(tracker->track(), disks);
    // Fails again but adds no second line to the log.
    tracker->track();
    EXPECT_THAT(lines.take(),
        ElementsAre(testing::StartsWith("error: backups: storing the oldest backup failed: change index store: ")));
    mendStore("oldest_backups");
    // The change is still waiting to be recorded, so it is stored now although the disks are the
    // same as at the last call.
    tracker->track();
    EXPECT_THAT(index->oldestBackups({}), SizeIs(2));
    isReadable = false;
    // An unreadable list of disks gives no value, which is different from an empty list.
    EXPECT_FALSE(tracker->track());
}

// MARK: Leftovers

struct LeftoverChecksTest : BackupDiskTest {
    // Starts at the fixture's `now` and is declared before `checks`, which takes its clock and its
    // scheduler from it.
    platform::ManualExecutor executor{now};
    const std::shared_ptr<FakeActivity> activity = std::make_shared<FakeActivity>();
    bool isMounted = true;
    std::vector<std::string> folders{"1970-01-01-120000.previous", "Data", "1970-01-01-130000.interrupted"};
    std::string listingError;
    int listed = 0;
    const std::shared_ptr<LeftoverChecks> checks = std::make_shared<LeftoverChecks>(LeftoverChecks::Services{
        .sources = {
            .mounted =
                [this](const std::vector<std::string>& uuids) {
                    return isMounted ? std::optional(MountTable::Volume{"/Volumes/B", uuids.front()}) : std::nullopt;
                },
            .list =
                [this](const std::string&) {
                    // Counted before the error is thrown, so a failed listing is counted as well.
                    ++listed;
                    if (!listingError.empty())
                        throw std::runtime_error(listingError);
                    return folders;
                }},
        .destinations = readDisks(),
        .journal = journal,
        .activity = activity,
        .schedule = std::make_shared<DispatchSamplingScheduler>(executor),
        .now = executor.clock(),
        .log = lines.log()});

    // The request only schedules work; nothing is looked at until the executor runs.
    void checkWithIndex()
    {
        checks->checkWithIndex(disks);
        executor.runPending();
    }
    // Decodes what is stored in the journal, so the tests see what would outlast the checks
    // object.
    std::vector<BackupLeftovers::Result> results() const
    {
        return BackupLeftovers::decodeResults(journal->metaValue(BackupLeftovers::metaKey));
    }
    // Adds a backup one day after the newest, which makes a new check due.
    void addBackup() { disks.front().backupDates.push_back(disks.front().backupDates.back() + day); }
};

TEST_F(LeftoverChecksTest, LooksAtADiskOnceForEachBackup)
{
    // Ten requests before the executor runs lead to a single listing. "Data" is in that listing
    // too but isn't reported as stuck.
    for (int steps = 0; steps < 10; ++steps)
        checks->checkWithIndex(disks);
    executor.runPending();
    EXPECT_THAT(lines.take(), ElementsAre("notice: backup leftovers: disk: 2 stuck (1970-01-01-120000.previous to "
                                          "1970-01-01-130000.interrupted)"));
    EXPECT_THAT(results(), SizeIs(1));
    checkWithIndex();
    EXPECT_EQ(listed, 1);
    addBackup();
    checkWithIndex();
    EXPECT_EQ(listed, 2);
    EXPECT_THAT(lines.take(), IsEmpty()) << "the same folders";

    // With another volume the old result no longer applies, and it goes even though the new volume
    // isn't mounted and can't be listed.
    disks.front().volumeUUIDs = {"another"};
    isMounted = false;
    checkWithIndex();
    EXPECT_THAT(results(), IsEmpty());
}

TEST_F(LeftoverChecksTest, ChecksTwiceAfterEveryBackup)
{
    isMounted = false;
    // Two backups end at once, yet each time below logs one line: the checks of the second backup
    // wait until those of the first, at 2 and 30 seconds, are done.
    checks->backupEnded();
    checks->backupEnded();
    executor.advance(2);
    const std::string missing = "notice: backup leftovers: disk: the backup volume isn't mounted ";
    const std::string later = "; not checked now (tried again at the index checks while it is mounted)";
    EXPECT_THAT(lines.take(), ElementsAre(missing + "2 s after the backup ended" + later));
    executor.advance(28);
    EXPECT_THAT(lines.take(), ElementsAre(missing + "30 s after the backup ended" + later));
    isMounted = true;
    executor.advance(2);
    // The earlier checks found no volume and listed nothing, so this is the first listing.
    EXPECT_EQ(listed, 1) << "the second backup has its turn";
    isMounted = false;
    addBackup();
    executor.advance(100);
    EXPECT_THAT(lines.take(PipelineLogLevel::notice),
        testing::Contains(missing + "at a check after a backup ended, delayed behind earlier checks" + later));

    // The volume is still not mounted, so a check that ran after `stop` would leave a line in the
    // log.
    checks->backupEnded();
    checks->stop();
    executor.advance(100);
    EXPECT_THAT(lines.take(), IsEmpty());
}

TEST_F(LeftoverChecksTest, KeepsTheLastResultWhereADiskCanNotBeRead)
{
    checkWithIndex();
    const auto before = results();
    // Makes a check due; otherwise the disk would be passed over in any case and the running
    // backup would prove nothing.
    addBackup();
    activity->isRunning = true;
    checkWithIndex();
    EXPECT_EQ(listed, 1) << "a backup uses the disk";
    activity->isRunning = false;
    listingError = "not permitted";
    lines.take();
    // Both attempts fail with the same error, which is logged once, and the result from before the
    // new backup is kept.
    checkWithIndex();
    checkWithIndex();
    EXPECT_THAT(lines.take(), ElementsAre("notice: backup leftovers: disk: listing the backup volume: not permitted; "
                                          "the last result stays"));
    EXPECT_EQ(results(), before);
}

} // namespace
} // namespace corvane
