#pragma once

#include "Platform/Database/Database.h"
#include "Platform/Foundation/Time.h"
#include "Sources/Backups/BackupPoint.h"
#include "Sources/Backups/DestinationTags.h"
#include "Sources/Backups/MergedBackupList.h"
#include "Sources/Base/PathTree.h"
#include "Sources/Health/BackupSpan.h"
#include "Sources/Index/BackupObservation.h"
#include "Sources/Index/BoundarySampleSink.h"
#include "Sources/Index/ChangeEntry.h"
#include "Sources/Index/ChangeSetRecord.h"
#include "Sources/Index/DestinationTagChange.h"
#include "Sources/Index/EntryFilter.h"
#include "Sources/Index/ListedBackup.h"
#include "Sources/Index/PathMatch.h"
#include "Sources/Index/Store/ChangeIndexErrors.h"
#include "Sources/Index/Store/IndexMigrationOptions.h"
#include "Sources/Index/Store/IndexSnapshot.h"
#include "Sources/Index/Store/PathSearch.h"

#include <cstdint>
#include <functional>
#include <limits>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace corvane {

class IndexMigration;

/// The change index in the store file: the backups that it knows, what each of them changed (one change set per scope
/// and backup, with an entry for every changed path), and what was learned about backups on the way.
///
/// Thread-safe. Each operation holds the store's recursive mutex and is atomic; a `Reading` puts several reads into one
/// transaction. Failures throw `StoreError` and change nothing.
///
/// Some reads never throw and leave out what can't be read; they are for display only. Code that decides about a
/// deletion or a write must use the forms whose names begin with "checked".
class ChangeIndexStore final : public BoundarySampleSink {
public:
    using StoreError = ChangeIndexError;
    using ReadOnlyOpenError = ChangeIndexReadOnlyError;
    using MigrationOptions = IndexMigrationOptions;

    static constexpr std::int64_t currentSchemaVersion = 7;
    static constexpr std::int64_t noLimit = std::numeric_limits<std::int64_t>::max();

    /// Opens the store file for reading and writing, creates it where it is missing, and brings an older index up to
    /// date, which may take a while. ":memory:" gives a private in-memory index.
    explicit ChangeIndexStore(const std::string& path, MigrationOptions options = {});
    ~ChangeIndexStore() override;

    static std::unique_ptr<ChangeIndexStore> inMemory();
    /// Opens an index of exactly the current version, else throws `ReadOnlyOpenError`. Nothing is written.
    static std::unique_ptr<ChangeIndexStore> openReadOnly(const std::string& path);

    /// A read transaction that also holds the store's mutex: all reads of this thread see one state of the file, and
    /// other threads wait. Scopes may be nested; nothing can be written inside one.
    class Reading;
    [[nodiscard]] Reading read();

    /// Checkpoints and truncates the write-ahead log without waiting; false if another connection still needs the log.
    bool truncateWAL();

    // MARK: Backups

    /// Records a backup under its key. A boundary that is known exactly is never replaced by an estimated one.
    void upsertBackups(std::int64_t key, const BackupPoint& point);
    /// Like `upsertBackups`, under the key of the backup's own date. A backup without an event ID is skipped.
    void saveBackup(const BackupPoint& point);
    /// In the order of their keys.
    std::vector<BackupPoint> readBackups();
    std::vector<BackupPoint> checkedBackups();
    std::vector<std::int64_t> backupKeys();
    /// The backups of a store file of any version; nothing where it has no index.
    static std::optional<std::vector<BackupPoint>> peekBackups(const std::string& path);

    /// Backups below `below` that no change set uses and that aren't in `keep`, as far as they belong to another event
    /// store or their events are pruned.
    std::vector<std::int64_t> unusedBackupRows(const std::set<std::int64_t>& keep, const std::string& storeUUID,
        std::optional<std::uint64_t> prunedThrough, std::int64_t below);
    std::int64_t deleteBackupRows(const std::vector<std::int64_t>& keys);

    // MARK: Oldest backups

    /// By destination.
    using OldestBackupChecks = std::map<std::string, BackupSpan::Known>;
    OldestBackupChecks oldestBackupChecks();
    /// Adds the moves and replaces the checks of their destinations; a check without a time is skipped.
    void recordOldestBackup(const std::vector<BackupSpan::Move>& moves, const OldestBackupChecks& checks);
    /// Observed at `since` or later, in the order of observation.
    std::vector<BackupSpan::Move> oldestBackups(platform::Time since);
    /// For custom queries that select all columns of `oldest_backups` in the table's order.
    static std::optional<BackupSpan::Move> decodeOldestBackupRow(const platform::Query& row);

    // MARK: Items read in backups

    void saveBackupReads(const std::vector<BackupObservation>& observations);
    std::vector<BackupObservation> backupReads(const std::string& path);
    std::set<std::int64_t> backupReadKeys();
    /// Deletes the stored reads of all backups but `keep`. An empty `keep` deletes nothing.
    std::int64_t pruneBackupReads(const std::set<std::int64_t>& keep);

    // MARK: Change sets

    /// In the order of their newer keys.
    std::vector<ChangeSetRecord> changeSets(const std::string& scope);
    std::vector<ChangeSetRecord> checkedChangeSets(const std::string& scope);
    /// Newest first, then by scope.
    std::vector<ChangeSetRecord> allChangeSets();
    std::vector<std::string> scopes();
    std::vector<std::string> checkedScopes();
    std::optional<ChangeSetRecord> changeSetByNewerKey(const std::string& scope, std::int64_t newerKey);
    std::optional<ChangeSetRecord> changeSetByNewerName(const std::string& scope, const std::string& newer);
    /// The backup keys at which change sets begin or end, and the newest at which one ends.
    std::pair<std::set<std::int64_t>, std::optional<std::int64_t>> setEndKeys();

    /// Stores the set in place of the one that its scope has for the same newer backup. The returned records carry the
    /// set's ID and the number of its entries.
    ChangeSetRecord replaceSet(const ChangeSetRecord& record, const std::vector<ChangeEntry>& entries);
    /// Like `replaceSet`, but keeps an existing complete set and then returns nothing.
    std::optional<ChangeSetRecord> replaceSetUnlessComplete(
        const ChangeSetRecord& record, const std::vector<ChangeEntry>& entries);
    using SetWithEntries = std::pair<ChangeSetRecord, std::vector<ChangeEntry>>;
    /// Stores several sets at once in place of the one for `newerKey`.
    std::vector<ChangeSetRecord> writeSet(
        const std::string& scope, std::int64_t newerKey, const std::vector<SetWithEntries>& parts);

    /// Begins a set whose entries come in batches: the new set's ID, or nothing where a complete set covers the backup.
    std::optional<std::int64_t> saveScanSet(const ChangeSetRecord& record);
    /// Fails when the set has been replaced since it was begun.
    void appendEntries(const std::vector<ChangeEntry>& entries, std::int64_t setID);
    /// Completes a set begun by `saveScanSet` with the record's outcome; false if the set has been replaced since.
    bool finishScanSet(std::int64_t setID, const ChangeSetRecord& record);

    /// Deletes the scope's sets for newer backups that aren't in `keep`. Sets deleted before a failure stay deleted.
    std::int64_t deleteSets(const std::string& scope, const std::set<std::int64_t>& keep);
    /// Adds the text to the notes of these sets, except where a note has it, or has the marker, already.
    std::int64_t appendNote(
        const std::string& text, const std::optional<std::string>& marker, const std::vector<std::int64_t>& setIDs);

    // MARK: Entries, in the order of their paths' bytes

    std::vector<ChangeEntry> readEntries(std::int64_t setID);
    std::vector<ChangeEntry> checkedEntries(std::int64_t setID);

    /// How to find a set's entries below a folder.
    enum class EntryPlan { cheapest, walkFolder, scanSet };
    /// The entries at and below `folder`, which must be normalised as in the index; without a folder, all.
    std::vector<ChangeEntry> readEntriesBelow(std::int64_t setID, const EntryFilter& filter,
        const std::optional<std::string>& folder, EntryPlan plan = EntryPlan::cheapest);
    /// The first `limit` entries at and below the folder, whose path needn't be normalised.
    std::vector<ChangeEntry> filteredEntries(std::int64_t setID, const EntryFilter& filter,
        const std::optional<std::string>& folder, std::int64_t limit = noLimit, EntryPlan plan = EntryPlan::cheapest);

    /// The same entries one by one, in no particular order. `visit` runs under the store's lock and may throw to end
    /// the read.
    void forEachEntry(std::int64_t setID, const EntryFilter& filter, const std::optional<std::string>& folder,
        const std::function<void(ChangeEntry&&)>& visit, EntryPlan plan = EntryPlan::cheapest);

    struct SubtreeChange {
        bool certainChange = false;
        bool nearBoundaryChange = false;

        friend bool operator==(const SubtreeChange&, const SubtreeChange&) = default;
    };
    /// The sets that changed something below the folder, by ID; nothing when more than `limit` paths lie below it.
    std::optional<std::map<std::int64_t, SubtreeChange>> subtreeChanges(const std::string& folder, std::int64_t limit);

    struct HistoryEntry {
        ChangeSetRecord set;
        ChangeEntry entry;
    };
    /// What complete sets say of these paths, oldest first, then by scope and path.
    std::vector<HistoryEntry> historyEntries(const std::vector<std::string>& paths);

    struct PathHistoryEntry {
        std::string newer;
        std::string scope;
        ChangeSetRecord::Boundary boundary;
        ChangeEntry entry;
    };
    std::vector<PathHistoryEntry> pathHistory(const std::string& path);

    struct MovedPath {
        std::string from;
        std::string path;
        std::int64_t newerKey;
        bool isFolder = false;

        friend bool operator==(const MovedPath&, const MovedPath&) = default;
    };
    /// Every move in a complete set, in no order.
    std::vector<MovedPath> moves();

    /// The subset of `paths` that has any history in a backup, including packages with changed contents.
    std::set<std::string> pathsWithHistory(const std::vector<std::string>& paths);

    // MARK: Search

    /// Paths whose last component contains one of the texts and that a complete set changed (or packages in which one
    /// changed something), in the order of their bytes, starting after `after`. Matching ignores case only for A to Z.
    std::vector<PathMatch> searchPaths(
        const std::vector<std::string>& forms, const std::optional<std::string>& after, std::int64_t limit);
    std::vector<std::string> searchPathStrings(const std::string& text, std::int64_t limit);

    // MARK: Destinations

    /// Whether destinations are tagged, which begins with the first run that meets several of them.
    bool tagTablesExist();
    bool checkTagTables(platform::Time now);
    /// Makes the next `tagTablesExist` query the file again.
    void forgetTagTablesCheck();
    bool tagTablesSeen() const;

    /// Nothing while destinations aren't tagged.
    std::optional<DestinationTags> loadDestinationTags();
    std::optional<std::vector<ListedBackup>> listedBackups();

    /// Begins to tag destinations, with what the list and the change sets tell of the past. False if tagging had
    /// already begun.
    bool storeDestinationTags(const MergedBackupList& list, platform::Time now);
    void applyDestinationTagChanges(const std::vector<DestinationTagChange>& changes);
    /// Remembers the destinations of backups that their own lists have.
    void tagListed(const std::vector<MergedBackupList::Point>& points);

    struct Forgotten {
        std::int64_t listed = 0;
        std::int64_t destinations = 0;

        friend bool operator==(const Forgotten&, const Forgotten&) = default;
    };
    /// Marks these backups as the accepted ones; forgets listed backups that nothing needs any more, then destinations
    /// that have been missing since `missingCutoff` without any.
    Forgotten acceptRun(const std::vector<MergedBackupList::Point>& points, platform::Time missingCutoff,
        const std::set<std::string>& removedDestinations);

    // MARK: Samples of the event position

    void write(const BoundarySample& sample) override;
    /// Taken at `from`, at `to` or between, in the order of time.
    std::vector<BoundarySample> samples(platform::Time from, platform::Time to);
    std::vector<BoundarySample> checkedSamples(platform::Time from, platform::Time to);
    std::int64_t sampleCount();
    static std::optional<std::int64_t> sampleCountInFile(const std::string& path);

    /// An open interval of time; without a lower end it is unbounded.
    struct TimeGap {
        std::optional<platform::Time> lower;
        platform::Time upper;

        friend bool operator==(const TimeGap&, const TimeGap&) = default;
    };
    using TimeRange = std::pair<platform::Time, platform::Time>;
    /// The time before `cutoff` that no range covers.
    static std::vector<TimeGap> pruneGaps(platform::Time cutoff, std::vector<TimeRange> keep);
    std::int64_t deleteSamples(const std::vector<TimeGap>& gaps);
    std::int64_t pruneSamples(platform::Time cutoff, const std::vector<TimeRange>& keep);

    // MARK: Upkeep

    struct Collection {
        std::int64_t batch = 20'000; // paths looked at in one transaction
        double budget = 0.2;         // seconds per transaction
        double pause = 0.1;          // seconds between transactions, for other writers
        std::function<void(double seconds)> observer;
    };
    /// Garbage-collects the paths that no entry uses, and returns their number. The caller must not hold the store's
    /// lock.
    std::int64_t collectUnusedPaths(const Collection& collection);
    std::int64_t collectUnusedPaths() { return collectUnusedPaths(Collection()); }
    std::int64_t pathCount();

    /// All that the index says of its backups, read at one moment.
    IndexSnapshot invariantsSnapshot();

    /// Whether writing change sets ends with the collection of unused paths.
    bool collectsPathsAfterWrites = true;
    PathSearch::Limits searchLimits;

    /// Fault injection for tests.
    struct Faults {
        std::function<void(std::int64_t position)> replaceSet; // called by `writeSet`: -1, then after each part
        std::function<void()> deleteSets;                      // called at the end
        int tagLookups = 0;                                    // this many look-ups of the tag tables fail
    };
    Faults faults;

private:
    class Writing;
    class CollectionAfterwards;
    struct ReadOnly {};

    ChangeIndexStore(const std::string& path, ReadOnly);

    void tidyAfterConversion(IndexMigration& migration, double pause);
    std::int64_t storedVersion();
    void readBackupsInto(std::vector<BackupPoint>& points);
    void readSetsInto(std::vector<ChangeSetRecord>& sets, const std::string& scope);
    void readSamplesInto(std::vector<BoundarySample>& samples, platform::Time from, platform::Time to);
    bool hasCompleteSet(const Writing&, const std::string& scope, std::int64_t newerKey);
    bool hasHistory(const Reading&, const std::string& path);
    void tagKnownBackups(const Writing&, const MergedBackupList& list, platform::Time now);
    void addDestination(const Writing&, const std::string& id, platform::Time firstSeen);

    mutable std::recursive_mutex lock_;
    platform::Database database_;
    PathTree tree_;
    PathSearch search_;
    bool tagTablesSeen_ = false;
    std::optional<platform::Time> tagTablesCheckedAt_;
};

class ChangeIndexStore::Reading {
public:
    explicit Reading(ChangeIndexStore& store);
    ~Reading();
    Reading(const Reading&) = delete;
    Reading& operator=(const Reading&) = delete;

private:
    std::unique_lock<std::recursive_mutex> lock_;
    std::optional<platform::Transaction> transaction_; // absent in a nested scope
};

inline ChangeIndexStore::Reading ChangeIndexStore::read() { return Reading(*this); }

} // namespace corvane
