/*
 * Gives tests a journal and a change index in one SQLite file inside a temporary folder. The
 * constructor fills the journal under the event store "A", and the helpers make backups, sets and
 * Time Machine lists from plain day numbers whose boundaries fit those events. A derived fixture
 * adds the sets it needs before it runs the code under test.
 */
#pragma once

#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Tests/Sources/Indexer/FakeMac.h"
#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

namespace corvane {

/// A store file with a journal that has an event for each ID up to 500. The backup of day n has its boundary at event
/// 100 n.
class StoreTest : public testing::Test {
protected:
    static constexpr std::int64_t day = 86'400;
    static constexpr const char* scope = "/home";

    StoreTest()
    {
        journal->switchStore("A", 500);
        std::vector<ChangeEvent> events;
        for (std::uint64_t id = 1; id <= 500; ++id)
            events.push_back(testEvent(id, "/home/" + std::to_string(id)));
        journal->append(events);
        // Covers the same IDs as the events above, for the same scope and event store, so the
        // journal has no gap up to 500.
        journal->extendCoverage({scope, 0, 500, "A"});
    }

    static BackupPoint backup(std::int64_t number)
    {
        return testBackup(number * day, static_cast<std::uint64_t>(number) * 100);
    }
    // Stores a finished set between two days, without change entries: addSet(2, 3) stands for the
    // events 201 to 300. Neighbouring calls save their shared backup twice, which leaves one row
    // for it.
    ChangeSetRecord addSet(
        std::int64_t older, std::int64_t newer, ChangeSetRecord::Status status = ChangeSetRecord::Status::complete)
    {
        ChangeSetRecord record = ChangeSetRecord::between(scope, backup(older), backup(newer));
        record.lowerID = backup(older).lastEventID;
        record.upperID = backup(newer).lastEventID;
        record.boundary = ChangeSetRecord::Boundary::exact;
        record.method = ChangeSetRecord::Method::journal;
        record.status = status;
        index->saveBackup(backup(older));
        index->saveBackup(backup(newer));
        return index->replaceSet(record, {});
    }
    /// Time Machine's list of one disk with the backups of these days.
    static TMDestination disk(const std::vector<std::int64_t>& days, const std::string& id = "disk")
    {
        TMDestination destination{.id = id};
        for (const std::int64_t number : days)
            destination.backupDates.push_back({static_cast<double>(number * day)});
        return destination;
    }
    static MergedBackupList list(const std::vector<std::int64_t>& days, platform::Time now)
    {
        return MergedBackupList::build({disk(days)}, std::nullopt, now);
    }

    // The order matters: the path needs the folder, and both stores need the path. Destruction
    // runs backwards, so the stores are let go before the folder.
    const TestFolder folder;
    const std::string file = folder / "store.sqlite";
    const std::shared_ptr<JournalStore> journal = JournalStore::open(file, {});
    const std::shared_ptr<ChangeIndexStore> index = std::make_shared<ChangeIndexStore>(file);
};

} // namespace corvane
