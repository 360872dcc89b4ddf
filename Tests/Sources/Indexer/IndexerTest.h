/*
 * Runs a ChangeIndexer with fakes around it, so that a test decides what the journal, the files
 * and the clock say. The fixture keeps shared pointers to the same fake files and journal that it
 * gives the indexer, and a test changes them between calls. Sets get into the index either through
 * update(), which runs the indexer, or through store(), which writes a finished set directly.
 * stored() then turns the sets into short lines that a test can compare.
 */
#pragma once

#include "Sources/Indexer/ChangeIndexer.h"
#include "Tests/Sources/Indexer/FakeMac.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

namespace corvane {

struct FakeJournal : JournalSource {
    std::vector<ChangeEvent> all;
    std::vector<JournalCoverage> coverage;
    std::vector<EventRange> lost;
    bool holesFail = false;

    // The lower end is left out and the upper end is included, so neighbouring ranges share no
    // event: from 100 to 200 gives the events 101 to 200. The path is ignored.
    std::vector<ChangeEvent> events(const std::string&, std::uint64_t lower, std::uint64_t upper) override
    {
        std::vector<ChangeEvent> found;
        std::ranges::copy_if(all, std::back_inserter(found),
            [&](const ChangeEvent& event) { return lower < event.eventID && event.eventID <= upper; });
        return found;
    }
    std::vector<JournalCoverage> coverageRows() override { return coverage; }
    std::vector<EventRange> holes(const std::optional<std::string>&) override { return lost; }
    // Throws if holesFail is set, while holes() goes on returning the same list. A test can thus
    // make the checked reading fail alone.
    std::vector<EventRange> checkedHoles(const std::optional<std::string>&) override
    {
        if (holesFail)
            throw std::runtime_error("unreadable");
        return lost;
    }
};

struct FakeReplayer : HistoryReplayer {
    std::vector<std::uint64_t> asked;
    std::optional<std::uint64_t> answer;

    // Keeps each position it was asked for, in order, and gives the same answer until the test
    // changes it.
    std::optional<std::uint64_t> replay(const std::string&, std::uint64_t since) override
    {
        asked.push_back(since);
        return answer;
    }
};

/// An indexer over an index in memory. Backups are an hour apart; the one of hour n has its boundary at event 100 n.
class IndexerTest : public testing::Test {
protected:
    using Status = ChangeSetRecord::Status;
    using Method = ChangeSetRecord::Method;

    static constexpr std::int64_t hour = 3600;
    static std::int64_t key(std::int64_t number) { return 1'000'000 + number * hour; }
    // Hour 3 has the key 1'010'800 and the event 300. The number must not be negative, since the
    // cast to unsigned would wrap it.
    static BackupPoint backup(std::int64_t number)
    {
        return testBackup(key(number), static_cast<std::uint64_t>(100 * number));
    }
    static std::vector<BackupPoint> backups(const std::vector<std::int64_t>& numbers)
    {
        std::vector<BackupPoint> made;
        for (const std::int64_t number : numbers)
            made.push_back(backup(number));
        return made;
    }

    IndexerTest()
    {
        indexer.store = ChangeIndexStore::inMemory();
        indexer.journal = journal;
        indexer.builder.fs = files;
        indexer.currentStoreUUID = "A";
        indexer.now = [] { return platform::Time{2e9}; };
        // The row bears the same "A" as the current store and reaches to event 100'000, so the
        // boundaries of hours 0 to 1000 lie within it.
        journal->coverage = {{"/", 0, 100'000, "A"}};
    }

    std::vector<ChangeSetRecord> update(
        const std::vector<BackupPoint>& listed, const ChangeIndexer::UpdateOptions& options = {})
    {
        return indexer.update("/Users", listed, options);
    }

    /// A complete set of the journal between two backups, with one changed file.
    ChangeSetRecord store(std::int64_t older, std::int64_t newer, const std::string& path = "/Users/file")
    {
        // The IDs come from the same two backups as the keys, so store(1, 3) covers the events
        // from 100 to 300.
        ChangeSetRecord set = ChangeSetRecord::between("/Users", backup(older), backup(newer));
        set.lowerID = backup(older).lastEventID;
        set.upperID = backup(newer).lastEventID;
        set.boundary = ChangeSetRecord::Boundary::exact;
        set.method = Method::journal;
        set.status = Status::complete;
        const ChangeEntry entry(path, ChangeEntry::Change::modified, false, false, ItemState::file, ItemState::file,
            StateBasis::memory, StateBasis::live, std::nullopt, ChangeEntry::Evidence::journal);
        return indexer.store->replaceSet(set, {entry});
    }

    /// "1-2 complete 3": the backups, the status and the number of entries of each set.
    std::vector<std::string> stored() const
    {
        // Taking off key(0) and dividing by the hour turns keys back into the numbers that
        // backup() was given.
        std::vector<std::string> lines;
        for (const ChangeSetRecord& set : indexer.store->checkedChangeSets("/Users"))
            lines.push_back(platform::concat((set.olderKey - key(0)) / hour, "-", (set.newerKey - key(0)) / hour, " ",
                caseName(set.status), " ", set.entryCount));
        return lines;
    }

    const std::shared_ptr<FakeFiles> files = std::make_shared<FakeFiles>();
    const std::shared_ptr<FakeJournal> journal = std::make_shared<FakeJournal>();
    ChangeIndexer indexer;
};

} // namespace corvane
