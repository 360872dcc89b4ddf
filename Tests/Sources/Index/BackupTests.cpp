/*
 * Checks that backups, the history of the oldest ones and what was read inside them come back from
 * the index as they were saved. The tests save through ChangeIndexStore and, to see how odd values
 * are read, change columns of the same database through raw(). Rows last through a test, so later
 * checks build on earlier saves.
 */
#include "Tests/Sources/Index/IndexTest.h"

namespace corvane {

using platform::Time;
using testing::ElementsAre;

struct BackupTest : IndexTest {
    ChangeIndexStore store{file};

    static BackupPoint point(double date, std::uint64_t lastEventID = 100)
    {
        BackupPoint made;
        made.name = "backup";
        // The byte 0xFF is not valid UTF-8; a path has to come back byte for byte.
        made.root = "/Volumes/b\xff";
        made.date = Time{date};
        made.lastEventID = lastEventID;
        made.fsEventStoreUUID = "store";
        return made;
    }
    static BackupObservation observation(
        std::int64_t key, BackupObservation::State state, std::optional<VersionSignature> signature = std::nullopt)
    {
        // This event ID is above the highest signed 64-bit integer, the largest that SQLite stores
        // as an integer, and must still come back unchanged.
        return BackupObservation("/now", key, "/then", state, signature, 0xFFFF'FFFF'FFFF'FFFE,
            BackupObservation::Source::mountedBackup, {7.5});
    }
};

TEST_F(BackupTest, AnExactBoundaryIsNeverReplacedByAnEstimate)
{
    // 10.9, 10.1 and 10.2 all have the key 10, so these saves compete for one row. An exact
    // boundary replaces an estimate or another exact one; an estimate doesn't replace an exact
    // one.
    BackupPoint estimated = point(10.9, 0xFFFF'FFFF'FFFF'FFF0);
    estimated.boundaryEstimate = ClosedEventRange{50, *estimated.lastEventID};
    estimated.snapshotDate = Time{9.5};
    store.saveBackup(estimated);
    EXPECT_THAT(store.readBackups(), ElementsAre(estimated));
    EXPECT_THAT(store.backupKeys(), ElementsAre(10));

    const BackupPoint exact = point(10.1);
    store.saveBackup(exact);
    EXPECT_THAT(store.readBackups(), ElementsAre(exact));
    store.saveBackup(estimated);
    EXPECT_THAT(store.readBackups(), ElementsAre(exact));
    store.saveBackup(point(10.2, 7));
    EXPECT_EQ(store.readBackups().at(0).lastEventID, 7u);
    EXPECT_EQ(raw().integer("SELECT estimate_low FROM backups"), std::nullopt);
    EXPECT_EQ(ChangeIndexStore::peekBackups(file), store.readBackups());
}

TEST_F(BackupTest, AnEstimateIsReadAsFarAsItMakesSense)
{
    store.saveBackup(point(10, 100));
    // The values go into the statement as text, so that NULL can be passed as well.
    const auto estimate = [&](const char* low, const char* last) {
        raw().execute(std::string("UPDATE backups SET boundary_source = 'estimate', estimate_low = ") + low +
                      ", last_event_id = " + last);
        return store.checkedBackups().at(0).boundaryEstimate;
    };
    EXPECT_EQ(estimate("90", "100"), (ClosedEventRange{90, 100}));
    EXPECT_EQ(estimate("NULL", "100"), (ClosedEventRange{100, 100}));
    // Read as unsigned, -1 is 2^64 - 1 and lies above the end of the range. Like a missing low end
    // it leaves the single ID 100.
    EXPECT_EQ(estimate("-1", "100"), (ClosedEventRange{100, 100})); // the highest of all IDs
    EXPECT_EQ(estimate("90", "NULL"), std::nullopt);
}

TEST_F(BackupTest, ABackupNeedsADate)
{
    BackupPoint undated = point(0);
    undated.date.reset();
    undated.lastEventID.reset();
    try {
        store.saveBackup(undated);
        FAIL();
    } catch (const ChangeIndexStore::StoreError& error) {
        // The second "backup" is the name that point() gives.
        EXPECT_EQ(error.message(), "backup backup has no date");
    }
    EXPECT_THROW(store.upsertBackups(3, undated), ChangeIndexStore::StoreError);
    // Saving it raises no error, yet it is not among the backups read.
    BackupPoint withoutEvent = point(5);
    withoutEvent.lastEventID.reset();
    store.saveBackup(withoutEvent);
    EXPECT_THAT(store.readBackups(), ElementsAre());
}

TEST_F(BackupTest, BackupsThatNothingNeedsAreFound)
{
    for (const int key : {1, 2, 3, 4, 5, 6, 7})
        store.saveBackup(point(key, static_cast<std::uint64_t>(key) * 100));
    raw().execute(
        "UPDATE backups SET store_uuid = 'other' WHERE key = 6; UPDATE backups SET store_uuid = NULL WHERE key = 5;"
        "UPDATE backups SET estimate_low = 150 WHERE key = 4");
    store.replaceSet(set(1, 2), {});
    // 5 and 6 are found by both calls, as their store is another one or missing. 4 is found with
    // the limit of 300 but not without a limit. 1 and 2 belong to the saved set and are spared
    // without being named.
    EXPECT_THAT(store.unusedBackupRows({3}, "store", 300, 7), ElementsAre(4, 5, 6));
    EXPECT_THAT(store.unusedBackupRows({}, "store", std::nullopt, 7), ElementsAre(5, 6));
    // The rows that were really deleted are counted, and 99 has none.
    EXPECT_EQ(store.deleteBackupRows({4, 5, 99}), 2);
    EXPECT_THAT(store.backupKeys(), ElementsAre(1, 2, 3, 6, 7));
}

TEST_F(BackupTest, OldestBackupsKeepTheirHistory)
{
    const BackupSpan::Move first({100}, "disk", {50.5}, std::nullopt, std::nullopt, 3, {{50.5}, {60}}, {});
    const BackupSpan::Move second({200}, "disk", {60}, Time{50.5}, Time{150}, 2, {{-0.5}}, {{50}});
    const BackupSpan::Known known({60}, Time{200}, {{60.9}});
    // "other" was never checked at a known time, so it is missing from the checks read below.
    store.recordOldestBackup({first, second}, {{"disk", known}, {"other", BackupSpan::Known({1}, std::nullopt, {})}});
    EXPECT_THAT(store.oldestBackups({100}), ElementsAre(first, second));
    EXPECT_THAT(store.oldestBackups({100.1}), ElementsAre(second));
    EXPECT_THAT(store.oldestBackupChecks(), ElementsAre(testing::Pair("disk", known)));
    // Dates are rounded down, not towards zero, and already when the move is made, before it is
    // stored.
    EXPECT_EQ(second.oldestDates.at(0).seconds, -1);

    // Parts of the list that are empty or not a number are skipped.
    raw().execute("UPDATE oldest_backups SET oldest_dates = '5,,x,-7,', previous_dates = ''");
    EXPECT_THAT(store.oldestBackups({200}).at(0).oldestDates, ElementsAre(Time{5}, Time{-7}));
}

TEST_F(BackupTest, WhatWasReadInABackupComesBack)
{
    using State = BackupObservation::State;
    const VersionSignature link{VersionSignature::Kind::symlink, 5, -6};
    const VersionSignature plain{VersionSignature::Kind::file, 5, 6};
    const std::vector<BackupObservation> reads = {observation(1, State::absent), observation(2, State::present, link),
        observation(3, State::notComparable), observation(4, State::dataless, plain), observation(5, State::dataless)};
    // Key 1 is saved again in the next line, and the later read replaces this one.
    store.saveBackupReads({observation(1, State::present, plain)});
    store.saveBackupReads(reads);
    EXPECT_EQ(store.backupReads("/now"), reads);

    // There, but nothing is known to compare it by.
    store.saveBackupReads({observation(6, State::present)});
    EXPECT_EQ(store.backupReads("/now").back().state, State::notComparable);
    // Without a size there is no signature, and a backup that is present but has none can't be
    // compared. A source with an unknown name is read as backupDisk.
    raw().execute("UPDATE backup_reads SET size = NULL, source = 'new' WHERE backup_key = 2;"
                  "UPDATE backup_reads SET state = 'present' WHERE backup_key = 1");
    for (const std::size_t index : {0, 1}) {
        EXPECT_EQ(store.backupReads("/now").at(index).state, State::notComparable);
        EXPECT_EQ(store.backupReads("/now").at(index).signature, std::nullopt);
    }
    EXPECT_EQ(store.backupReads("/now").at(1).source, BackupObservation::Source::backupDisk);

    // The argument names the keys to keep, but an empty one deletes nothing instead of everything.
    // Keeping 1 and 2 removes the four reads with keys 3 to 6.
    EXPECT_EQ(store.pruneBackupReads({}), 0);
    EXPECT_EQ(store.pruneBackupReads({1, 2, 99}), 4);
    EXPECT_THAT(store.backupReadKeys(), ElementsAre(1, 2));
}

} // namespace corvane
