#pragma once

#include "Sources/Indexer/ChangeIndexer.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Sources/Retention/JournalRetention.h"
#include "Tests/Sources/Indexer/FakeMac.h"

#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <vector>

namespace corvane {

/// Weeks of files that change and of backups on two disks, which thin them out. Time stands still between calls.
class SimulatedMac {
public:
    static constexpr const char* scope = "/home";

    explicit SimulatedMac(std::uint32_t seed);

    /// Six hours: changes, and backups whose position among the events may stay unknown.
    void liveOn();
    /// The volume gets a new event store, which numbers its events below those of the one before.
    void replaceEventStore();

    struct Backup {
        BackupPoint point;
        std::optional<std::uint64_t> hiddenEventID; // known once the disk is attached again
    };
    platform::Time now() const { return now_; }
    const std::string& storeUUID() const { return storeUUID_; }
    std::uint64_t liveHead() const { return eventID_; }
    const std::shared_ptr<FakeFiles>& files() const { return files_; }
    const std::vector<Backup>& backups() const { return backups_; }
    const std::shared_ptr<BackupContents>& contents() const { return contents_; }
    MergedBackupList list(const std::optional<DestinationTags>& tags) const;

    /// The event service forgets what is older than two days.
    std::uint64_t historyStart() const { return historyStart_; }
    std::vector<ChangeEvent> history(std::uint64_t since) const;

private:
    bool chance(double probability) { return std::bernoulli_distribution(probability)(random_); }
    std::size_t choice(std::size_t count) { return std::uniform_int_distribution<std::size_t>(0, count - 1)(random_); }
    void changeSomething();
    void record(const std::string& path, ChangeEvent::Kind kind, std::uint64_t fileID);
    void backUp(const std::string& disk);
    void thin();

    std::mt19937 random_;
    platform::Time now_{1'700'000'000};
    std::string storeUUID_ = "A";
    std::uint64_t eventID_ = 1'000'000;
    std::uint64_t fileID_ = 0;
    const std::shared_ptr<FakeFiles> files_ = std::make_shared<FakeFiles>();
    std::vector<Backup> backups_;                                      // in the order of time
    std::map<std::int64_t, std::map<std::string, FileStat>> backedUp_; // also of backups that are gone
    const std::shared_ptr<BackupContents> contents_;
    std::vector<ChangeEvent> history_;
    std::uint64_t historyStart_ = eventID_;
};

/// A journal and a change index that follow such a Mac, in one store file.
class SimulatedStore {
public:
    SimulatedStore(const SimulatedMac& mac, const std::string& path);

    /// Brings the journal up to the present.
    void record();
    void switchEventStore();
    std::vector<ChangeSetRecord> index();
    JournalRetention::Report prune(bool dryRun);

    /// Does the work as a process that is killed in the middle: so many steps are done, the rest is not. Answers
    /// whether it came to that.
    bool dieWhile(const std::function<void()>& work, std::size_t steps);

    std::vector<ChangeSetRecord> sets() const { return index_->checkedChangeSets(SimulatedMac::scope); }
    std::vector<ChangeEntry> entries(const ChangeSetRecord& set) const { return index_->checkedEntries(*set.id); }
    JournalStore& journal() const { return *journal_; }
    ChangeIndexStore& store() const { return *index_; }

private:
    struct Killed {};
    bool isLastStep();
    void step();

    const SimulatedMac& mac_;
    const std::shared_ptr<JournalStore> journal_;
    const std::shared_ptr<ChangeIndexStore> index_;
    std::uint64_t recorded_;
    std::optional<std::size_t> stepsToLive_;
};

} // namespace corvane
