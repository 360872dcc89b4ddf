/*
 * Prunes a journal and a change index that share one SQLite file, then checks which events went,
 * what was noted and how a broken pass ends. The fixture fills the store with known events,
 * backups and change sets, so the expected counts can be worked out by hand. A pass reads the
 * index, deletes in batches and only then writes last_prune_at; the fault tests step in between
 * through a second connection that renames tables or adds triggers. Further tests cover when a
 * pass is due, which backup rows can go, and the keys and summary text.
 */
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Sources/Retention/JournalRetention.h"
#include "Tests/Sources/Indexer/FakeMac.h"
#include "Tests/Support/TestFolder.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace corvane {
namespace {

using Report = JournalRetention::Report;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Optional;

constexpr std::int64_t day = 86'400;
constexpr std::string_view keptEstimated =
    "journal pruned: kept with estimated boundaries, can't be rebuilt if exact ones are read later";

/// Four backups at the events 100 to 400, the second one's boundary estimated, and the sets between them. The journal
/// has an event for each ID up to 500, every one in a file of its own.
struct RetentionRunTest : testing::Test {
    const TestFolder folder;
    const std::string file = folder / "store.sqlite";
    const std::unique_ptr<JournalStore> journal = JournalStore::open(file, {});
    ChangeIndexStore index{file};
    // The half second lets the tests see that last_prune_at holds whole seconds. The listed keys
    // start empty and are filled by the constructor.
    JournalRetention::Rules rules{
        .now = {100.0 * day + 0.5}, .listedKeys = JournalRetention::Keys(), .destinations = 1};

    RetentionRunTest()
    {
        journal->switchStore("A", 500);
        std::vector<ChangeEvent> events;
        for (std::uint64_t id = 1; id <= 500; ++id)
            events.push_back(testEvent(id, "/home/" + std::to_string(id)));
        journal->append(events);
        journal->extendCoverage({"/home", 0, 500, "A"});

        // This is empty in the first round, so four backups give three sets: 100 to 200, 200 to
        // 300 and 300 to 400.
        std::optional<BackupPoint> older;
        for (std::int64_t number = 1; number <= 4; ++number) {
            BackupPoint backup = testBackup(number * day, static_cast<std::uint64_t>(number) * 100);
            if (number == 2)
                backup.boundaryEstimate = ClosedEventRange{180, 200};
            index.saveBackup(backup);
            rules.listedKeys->insert(number * day);
            if (older)
                index.replaceSet(set(*older, backup), {});
            older = backup;
        }
    }
    // One estimated end is enough to make a set estimated. The second backup's range of 180 to 200
    // therefore marks the first two sets and leaves the third exact.
    static ChangeSetRecord set(const BackupPoint& older, const BackupPoint& newer)
    {
        ChangeSetRecord record = ChangeSetRecord::between("/home", older, newer);
        record.lowerID = older.lastEventID;
        record.upperID = newer.lastEventID;
        const bool isExact = !older.boundaryEstimate && !newer.boundaryEstimate;
        record.boundary = isExact ? ChangeSetRecord::Boundary::exact : ChangeSetRecord::Boundary::estimated;
        record.method = ChangeSetRecord::Method::journal;
        record.status = ChangeSetRecord::Status::complete;
        return record;
    }

    Report prune(bool dryRun = false)
    {
        return JournalRetention::prune(
            *journal, index, rules, {.liveHead = [] { return 500; }, .dryRun = dryRun, .pause = 0, .deleteBatch = 50});
    }
    // Opens a connection of its own, past both stores. Triggers and renamed tables become part of
    // the file's schema, so the stores' own connections meet them too.
    platform::Database raw() const { return {file, platform::Database::Access::readWrite, 5000}; }
    std::vector<std::string> notes()
    {
        std::vector<std::string> notes;
        for (const ChangeSetRecord& each : index.checkedChangeSets("/home"))
            notes.push_back(each.note.value_or(""));
        return notes;
    }
    std::optional<std::string> lastPrune() { return journal->metaValue("last_prune_at"); }
};

TEST_F(RetentionRunTest, ARehearsalTellsWhatARunDoes)
{
    const Report rehearsal = prune(true);
    EXPECT_TRUE(rehearsal.dryRun);
    // A range leaves out its lower end and includes its upper one: 1 to 180 and 201 to 300 make
    // 180 + 100 = 280 events. Events 181 to 200 stay, since the second backup's boundary may lie
    // anywhere among them.
    EXPECT_THAT(rehearsal.plan.ranges, ElementsAre(EventRange{0, 180}, EventRange{200, 300}));
    EXPECT_EQ(rehearsal.events, 280);
    EXPECT_EQ(rehearsal.nodes, 280);
    EXPECT_EQ(rehearsal.coverageRows, 1);
    EXPECT_THAT(rehearsal.bytes, Optional(testing::Gt(280 * 20)));
    EXPECT_EQ(journal->totalEvents(), 500);
    EXPECT_EQ(lastPrune(), std::nullopt);
    EXPECT_THAT(notes(), ElementsAre("", "", ""));

    const Report report = prune();
    EXPECT_EQ(report.plan, rehearsal.plan);
    EXPECT_EQ(report.events, 280);
    EXPECT_EQ(report.nodes, 280);
    EXPECT_EQ(report.coverageRows, 1);
    EXPECT_EQ(report.estimatedSetsNoted, 2);
    EXPECT_EQ(report.bytes, report.vacuumedBytes);
    EXPECT_GT(report.vacuumedBytes, 0);
    EXPECT_EQ(journal->totalEvents(), 220);
    EXPECT_EQ(lastPrune(), "8640000");
    EXPECT_THAT(notes(), ElementsAre(keptEstimated, keptEstimated, ""));
    EXPECT_EQ(std::filesystem::file_size(file + "-wal"), 0u);

    // Nothing is left to do, and nothing is noted twice.
    for (const bool dryRun : {true, false}) {
        const Report again = prune(dryRun);
        EXPECT_EQ(again.events + again.nodes + again.coverageRows + again.estimatedSetsNoted, 0);
        EXPECT_EQ(again.bytes, 0);
    }
}

TEST_F(RetentionRunTest, WhatRetiredEventStoresLeftGoesFirst)
{
    // The new event store's head is 450, so events 451 to 500 can only come from the old one. They
    // are counted in storePurge and not in events, while their 50 file nodes appear in nodes.
    journal->switchStore("A'", 450);
    const Report rehearsal =
        JournalRetention::prune(*journal, index, rules, {.liveHead = [] { return 450; }, .dryRun = true});
    EXPECT_EQ(rehearsal.events, 0); // the sets are those of the old event store
    EXPECT_EQ(rehearsal.nodes, 50);
    EXPECT_EQ(rehearsal.storePurge->events, 50);
    const Report report = JournalRetention::prune(*journal, index, rules, {.liveHead = [] { return 450; }, .pause = 0});
    EXPECT_EQ(report.events, 0);
    EXPECT_EQ(report.nodes, 50);
    EXPECT_EQ(report.storePurge->events, 50);
    EXPECT_EQ(journal->newestEventID(), 450u);
}

TEST_F(RetentionRunTest, NothingGoesWhereTheIndexCannotBeRead)
{
    raw().execute("ALTER TABLE backups RENAME TO lost");
    EXPECT_THROW(prune(), ChangeIndexStore::StoreError);
    // Undoes the first rename before the next, so the two calls fail on different tables. Both
    // have to fail before the first delete, as the plan depends on what the index holds.
    raw().execute("ALTER TABLE lost RENAME TO backups; ALTER TABLE change_sets RENAME TO lost");
    EXPECT_THROW(prune(), ChangeIndexStore::StoreError);
    EXPECT_EQ(journal->totalEvents(), 500);
    EXPECT_EQ(lastPrune(), std::nullopt);
}

TEST_F(RetentionRunTest, ARunThatBreaksOffIsDueAgain)
{
    // With batches of 50, events 1 to 100 go in two commits. The abort at 120 rolls back the whole
    // third batch, 101 to 150.
    raw().execute("CREATE TRIGGER fault BEFORE DELETE ON events WHEN old.event_id = 120 "
                  "BEGIN SELECT raise(ABORT, 'no more'); END");
    EXPECT_THROW(prune(), JournalStore::StoreError);
    EXPECT_EQ(journal->totalEvents(), 400); // whole batches
    EXPECT_THAT(journal->prunedRanges({0, 500}), ElementsAre(EventRange{0, 100}));
    EXPECT_EQ(lastPrune(), std::nullopt);

    raw().execute("DROP TRIGGER fault");
    EXPECT_EQ(prune().events, 180);
    // The 220 events left have a file node each, and two more nodes belong to no event's file.
    // Nodes left behind by the broken run would raise the number.
    EXPECT_EQ(journal->totalNodes(), 220 + 2); // also those of the first run
}

TEST_F(RetentionRunTest, EventsOfANewEventStoreAreNotTakenForThePlannedOnes)
{
    // The recorder meets another event store while the pass works; its events begin low again.
    raw().execute("CREATE TRIGGER change AFTER DELETE ON events WHEN old.event_id = 50 "
                  "BEGIN UPDATE meta SET value = 'B' WHERE key = 'fsevents_store_uuid'; END");
    // The new identifier is committed together with the first batch, so 50 events are gone. The
    // next batch has to notice it and stop, or it would delete by numbers that now mean other
    // events.
    EXPECT_THROW(prune(), JournalStore::StoreError);
    EXPECT_EQ(journal->totalEvents(), 450);
    EXPECT_EQ(lastPrune(), std::nullopt);
}

TEST_F(RetentionRunTest, IsDueOnceADayAndForRetiredEventStores)
{
    const auto isDue = [&](double now, std::uint64_t head = 0) {
        const JournalRetention::LiveHead liveHead = [head] { return head; };
        return JournalRetention::isDue(*journal, {now}, head > 0 ? liveHead : nullptr);
    };
    EXPECT_TRUE(isDue(1000, 500));
    journal->setMetaValue("last_prune_at", "1000");
    // A last pass that lies after now, as when the clock was set back, counts as due.
    EXPECT_TRUE(isDue(999));
    EXPECT_FALSE(isDue(1000));
    EXPECT_FALSE(isDue(1000 + day - 1, 500));
    EXPECT_TRUE(isDue(1000 + day));

    journal->switchStore("A'", 450);
    // Less than a day has passed, so only the old events above the new head make a pass due.
    // Without a live head to compare with, they don't count.
    EXPECT_TRUE(isDue(1000, 450));
    EXPECT_FALSE(isDue(1000));
    journal->setMetaValue("last_prune_at", "yesterday");
    EXPECT_TRUE(isDue(1000));
}

TEST_F(RetentionRunTest, BackupsThatNothingNeedsAreForgotten)
{
    index.saveBackup(testBackup(10 * day, 50));       // pruned soon
    index.saveBackup(testBackup(11 * day, 450));      // its events are there
    index.saveBackup(testBackup(12 * day, 450, "B")); // of another event store
    index.saveBackup(testBackup(13 * day, 60));       // to keep
    index.saveBackup(testBackup(90 * day, 60));       // young
    const JournalRetention::Keys keep{13 * day};
    const auto stale = [&] { return JournalRetention::staleBackupRows(*journal, index, keep, rules.now); };
    EXPECT_THAT(stale(), Optional(ElementsAre(12 * day)));
    prune();
    // Event 50 now lies in the pruned range up to 180. Day 13 is in keep, day 90 is only ten days
    // old, and the fixture's four backups are still ends of change sets.
    EXPECT_THAT(stale(), Optional(ElementsAre(10 * day, 12 * day)));

    const auto forget = [&](const std::optional<JournalRetention::Keys>& kept) {
        return JournalRetention::pruneBackupRows(*journal, index, kept, rules.now);
    };
    // A missing or empty list of backups to keep must not be read as leave to forget them all.
    EXPECT_EQ(forget(std::nullopt), 0);
    EXPECT_EQ(forget(JournalRetention::Keys()), 0);
    EXPECT_EQ(forget(keep), 2);
    EXPECT_EQ(index.backupKeys().size(), 7u);

    raw().execute("DELETE FROM meta WHERE key = 'fsevents_store_uuid'");
    EXPECT_EQ(stale(), std::nullopt);
}

TEST(Retention, KeysOfDates)
{
    EXPECT_EQ(JournalRetention::backupKeys({}), std::nullopt);
    // Keys are rounded down, below zero too, and two dates within one second share a key.
    EXPECT_THAT(JournalRetention::backupKeys({{10.2}, {10.9}, {-0.5}}), Optional(ElementsAre(-1, 10)));
}

TEST(Retention, SummaryOfAPurge)
{
    RetiredStorePurge purge;
    EXPECT_EQ(JournalRetention::purgeSummary(purge), std::nullopt);
    // A purge that removed nothing still gets a summary once there is a reason in kept. With no
    // store to name, a blank is left before the colon.
    purge.kept = "left";
    EXPECT_EQ(JournalRetention::purgeSummary(purge),
        "retired FSEvents store(s) : 0 events, 0 coverage row(s), 0 hole(s), 0 prune-log row(s); left");
    purge = {.stores = {"S1", "S2"},
        .range = EventRange{100, 220},
        .events = 120,
        .coverageRows = 3,
        .holes = 1,
        .prunedLogRows = 2};
    EXPECT_EQ(JournalRetention::purgeSummary(purge), "retired FSEvents store(s) S1, S2: 120 events, 3 coverage row(s), "
                                                     "1 hole(s), 2 prune-log row(s) in (100, 220]");
}

} // namespace
} // namespace corvane
