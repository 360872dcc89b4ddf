#pragma once

#include "Platform/Database/Database.h"
#include "Sources/Backups/ChangeEvent.h"
#include "Sources/Backups/Ports/JournalSource.h"
#include "Sources/Base/EventRange.h"
#include "Sources/Base/JournalCoverage.h"
#include "Sources/Base/PathTree.h"
#include "Sources/Journal/PathSummary.h"
#include "Sources/Journal/SelfExclusion.h"
#include "Sources/Journal/Store/IncrementalVacuumMigration.h"
#include "Sources/Journal/Store/RecordingState.h"
#include "Sources/Journal/Store/RetiredStorePurge.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace corvane {

/// The journal of recorded changes: a connection to its tables in the store file.
///
/// Thread-safe: each operation takes the store's mutex. Overloads with a `Guard` expect the mutex held, so that several
/// can be combined. The mutex is not recursive, so the holder of a guard may call only those overloads. Failures throw
/// `JournalStore::StoreError`. Operations documented to return an empty result on failure are for display only; their
/// `Guard` overloads throw.
///
/// Event IDs are unsigned; SQLite stores their bit patterns.
class JournalStore final : public JournalSource {
public:
    using EventRange = corvane::EventRange;
    using Coverage = JournalCoverage;
    using PathSummary = corvane::PathSummary;
    using RecordingState = corvane::RecordingState;
    using RetiredStorePurge = corvane::RetiredStorePurge;
    using IncrementalVacuumMigration = corvane::IncrementalVacuumMigration;

    /// `what` is "journal store: " followed, usually, by SQLite's message.
    class StoreError : public platform::DatabaseError {
    public:
        StoreError(int code, const std::string& problem);
        const std::string message; // the problem alone
    };

    /// Holds the store's mutex and gives access to the connection.
    class Guard {
    public:
        platform::Database& database() const { return store_->database_; }
        PathTree& tree() const { return store_->tree_; }

    private:
        friend class JournalStore;
        explicit Guard(JournalStore& store) : store_(&store), lock_(store.mutex_) {}

        JournalStore* store_;
        std::unique_lock<std::mutex> lock_;
    };
    Guard lock() { return Guard(*this); }

    // MARK: Opening

    /// Opens the store for writing, brings an older layout up to date and keeps the file out of backups. The file and
    /// its folder are created where they are missing. Without an exclusion the store leaves out the application's own
    /// files. A folder that can't be created is a `platform::SystemError`.
    explicit JournalStore(const std::string& path, std::optional<SelfExclusion> selfExclusion = std::nullopt);
    /// Opens for writing a file whose folder exists, without excluding it from backups.
    static std::unique_ptr<JournalStore> open(const std::string& path, SelfExclusion selfExclusion);
    static std::unique_ptr<JournalStore> openInMemory(SelfExclusion selfExclusion = {});
    /// Never writes, not even to migrate an older layout.
    static std::unique_ptr<JournalStore> openReadOnly(const std::string& path);
    /// Writes a resume point that is still pending.
    ~JournalStore() override;

    // MARK: Recording

    /// Stores a batch atomically and moves the resume point to its highest ID. Events of the application's own files
    /// are left out; duplicates are ignored.
    void append(const std::vector<ChangeEvent>& events);

    /// The highest event ID that the journal was given.
    std::optional<std::uint64_t> lastEventID();
    /// Writes the resume point of batches that held nothing to store.
    void flushResumePoint();

    /// Records a range that was delivered without loss (`fromID` below `toID`) as coverage. Holes, retired event stores
    /// and ranges pruned after `sincePruneGeneration` (if absent: at any time) are cut out.
    void extendCoverage(const Coverage& row, std::optional<std::int64_t> sincePruneGeneration = std::nullopt);
    /// Read it before a delivery begins, and pass it to `extendCoverage` afterwards.
    std::int64_t pruneGeneration();

    /// Records permanently lost events. Without `to` the hole is open-ended until `closeOpenHoles`.
    void recordHole(std::uint64_t from, std::optional<std::uint64_t> to, const std::optional<std::string>& storeUUID);
    /// Ends every open hole at `id`, or just above its start. Returns how many there were.
    std::int64_t closeOpenHoles(std::uint64_t id);

    // MARK: Reading

    std::int64_t eventCount(const EventRange& window);
    struct Count {
        std::int64_t count;
        bool reachedLimit;
        friend bool operator==(const Count&, const Count&) = default;
    };
    Count countEvents(const EventRange& window, std::int64_t limit);
    std::optional<std::uint64_t> newestEventID();

    std::vector<ChangeEvent> events(
        const std::string& path, std::uint64_t lowerExclusive, std::uint64_t upperInclusive) override;
    std::optional<CoveredEvents> coveredEvents(
        const std::string& path, std::uint64_t lowerExclusive, const std::optional<std::string>& storeUUID) override;
    std::optional<std::uint64_t> readCoveredEvents(const std::string& path, std::uint64_t lowerExclusive,
        const std::optional<std::string>& storeUUID, const TakeEvents& take) override;

    enum class Plan { choose, subtreeWalk, windowScan }; // they differ in speed alone
    /// The events of a folder and all below it, by ID and path. Those of "/" itself are left out. The caller has a read
    /// transaction open.
    static std::vector<ChangeEvent> eventsUnder(
        const Guard& guard, const std::string& folder, const EventRange& window, Plan plan = Plan::choose);
    /// Like `eventsUnder`, in batches as for `readCoveredEvents`.
    static void readEventsUnder(const Guard& guard, const std::string& folder, const EventRange& window,
        const TakeEvents& take, Plan plan = Plan::choose);

    /// One path's events, oldest first. After a failure, the events read so far.
    std::vector<ChangeEvent> eventsOfPath(const std::string& path, const EventRange& window);

    struct EventLookup {
        std::string path;
        EventRange window;
        friend bool operator==(const EventLookup&, const EventLookup&) = default;
    };
    struct EventLookupHash {
        std::size_t operator()(const EventLookup& lookup) const noexcept
        {
            return std::hash<std::string>()(lookup.path) ^ std::hash<EventRange>()(lookup.window);
        }
    };
    using LastEvents = std::unordered_map<EventLookup, ChangeEvent, EventLookupHash>;
    /// The last event of each path in its window; lookups without one are left out.
    LastEvents lastEvents(const std::vector<EventLookup>& lookups);

    using PathSummaries = std::unordered_map<std::string, PathSummary>;
    struct FolderSummaries {
        PathSummaries paths;
        bool isTruncated = false; // `stops` ended the reading
    };
    /// One summary for each path below a folder with events in the window, read in chunks of `chunk` event IDs (0: all
    /// at once). `keeps` (may be null) filters each chunk's summaries; `stops` is called after each chunk with the
    /// number of paths so far. Both are called under the store's lock.
    FolderSummaries pathSummaries(const std::string& folder, const EventRange& window, std::uint64_t chunk,
        const std::function<bool(const PathSummary&)>& keeps, const std::function<bool(std::size_t)>& stops);
    PathSummaries summariesForPaths(const std::vector<std::string>& paths, const std::vector<EventRange>& windows);

    struct RenamePartner {
        std::uint64_t eventID;
        std::string path;
        friend bool operator==(const RenamePartner&, const RenamePartner&) = default;
    };
    /// The nearest other rename of the same file, at most `radius` event IDs away.
    std::optional<RenamePartner> renamePartner(std::uint64_t eventID, std::uint64_t fileID, std::uint64_t radius);

    RecordingState recordingState();
    static RecordingState recordingState(const Guard& guard);

    // MARK: Coverage and holes

    /// Every row; none on failure.
    std::vector<Coverage> coverageRows() override;
    static std::vector<Coverage> coverageRows(const Guard& guard);
    /// The holes of an event store and those of no store (without a store: all), by their lower ends; an open one ends
    /// at `EventRange::open`. None on failure.
    std::vector<EventRange> holes(const std::optional<std::string>& storeUUID) override;
    std::vector<EventRange> checkedHoles(const std::optional<std::string>& storeUUID) override;
    static std::vector<EventRange> holesInWindow(
        const Guard& guard, const std::optional<std::string>& storeUUID, const EventRange& window);

    struct CoverageCut {
        std::int64_t rowsDeleted = 0;
        std::int64_t rowsTrimmed = 0;
    };
    /// Cuts the range out of the rows of an event store and those of no store (without a store: of all), within the
    /// caller's transaction.
    static CoverageCut removeFromCoverage(
        const Guard& guard, const EventRange& range, const std::optional<std::string>& storeUUID);

    bool covers(const std::string& path, const EventRange& window);
    std::optional<std::uint64_t> coveredHead(const std::string& path, std::uint64_t lowerExclusive);

    // MARK: Event stores

    struct RetiredStore {
        std::string uuid;
        std::optional<EventRange> span; // IDs that may hold its leftovers
        friend bool operator==(const RetiredStore&, const RetiredStore&) = default;
    };
    struct StoreSwitch {
        std::vector<RetiredStore> retired;
        std::optional<std::string> invalidHead; // why nothing was retired
        friend bool operator==(const StoreSwitch&, const StoreSwitch&) = default;
    };
    /// Notes which event store the volume has now and retires its earlier ones. `liveHead` is that store's newest ID.
    StoreSwitch switchStore(const std::string& currentUUID, std::uint64_t liveHead);
    std::vector<RetiredStore> retiredStores();

    // MARK: Deletion

    /// Long work is split into batches, each in its own transaction, so that other connections can write in between. A
    /// failure doesn't undo earlier batches. A pause of 0.1 s is enough for every waiting connection.
    struct Batches {
        std::int64_t size = 1; // in events, nodes or pages; at least 1
        double pause = 0;      // seconds

        void rest() const; // sleeps between two batches
    };

    struct DeleteResult {
        std::int64_t events = 0;
        std::int64_t coverageRowsDeleted = 0;
        std::int64_t coverageRowsTrimmed = 0;
        std::int64_t transactions = 0;
        friend bool operator==(const DeleteResult&, const DeleteResult&) = default;
    };
    /// Deletes the range's events and its coverage, and notes it in the prune log, so that a delivery which began
    /// before does not claim it again. The range is one of `storeUUID`, if given: once the journal records another
    /// event store, whose events may have the same IDs, the deletion fails.
    DeleteResult deleteRange(
        const EventRange& range, const Batches& batches, const std::optional<std::string>& storeUUID = std::nullopt);
    /// The prune log's ranges that overlap the window, by their lower ends. None on failure.
    std::vector<EventRange> prunedRanges(const EventRange& window);

    struct PruneEstimate {
        std::int64_t events = 0;
        std::int64_t nodes = 0; // that no event would need any more
        friend bool operator==(const PruneEstimate&, const PruneEstimate&) = default;
    };
    /// What deleting these ranges would remove. The read is long, but doesn't block recording.
    PruneEstimate pruneEstimate(const std::vector<EventRange>& ranges);

    /// What a purge would remove now, optionally with counts.
    RetiredStorePurge planRetiredStorePurge(const std::string& currentUUID, std::uint64_t liveHead, bool withCounts);
    /// The caller has a read transaction open.
    static RetiredStorePurge planRetiredStorePurge(
        const Guard& guard, const std::string& currentUUID, std::uint64_t liveHead, bool withCounts);
    /// Deletes what retired event stores left above the current one's newest event. `liveHead` returns that event's ID.
    /// It is called again, under the store's lock, before each step, and the purge stops if the ID is implausible.
    RetiredStorePurge purge(
        const std::string& currentUUID, const std::function<std::uint64_t()>& liveHead, const Batches& batches);

    // MARK: Storage

    /// Deletes the path nodes that no event refers to, and returns their number.
    std::int64_t deleteUnusedNodes(const Batches& batches);

    struct StorageStats {
        std::int64_t pageSize = 0;
        std::int64_t pageCount = 0;
        std::int64_t freePages = 0;
        friend bool operator==(const StorageStats&, const StorageStats&) = default;
    };
    StorageStats storageStats();
    /// Bytes by table and index; nothing where this SQLite can't tell. It reads the whole file, but doesn't block
    /// recording.
    std::optional<std::map<std::string, std::int64_t>> tableSizes();
    std::int64_t totalEvents(); // 0 on failure, like the next
    std::int64_t totalNodes();

    /// Releases free pages to the file system and returns the bytes freed. Needs incremental auto-vacuum, else does
    /// nothing.
    std::int64_t incrementalVacuum(const Batches& batches);
    bool isIncrementalVacuum();

    struct VacuumMigrationOptions {
        std::function<std::optional<std::int64_t>(const std::string& path)> freeCapacity; // the volume's, if missing
        int busyMilliseconds = 5'000;
        double retryInterval = 86'400; // seconds after an unsuccessful attempt
    };
    /// Converts an older file to incremental auto-vacuum, once. `path` identifies the volume. The store is locked
    /// throughout, and twice the file's size is needed.
    IncrementalVacuumMigration migrateToIncrementalVacuum(
        const std::string& path, platform::Time now, const VacuumMigrationOptions& options);
    IncrementalVacuumMigration migrateToIncrementalVacuum(const std::string& path, platform::Time now)
    {
        return migrateToIncrementalVacuum(path, now, VacuumMigrationOptions());
    }

    /// Rebuilds the file without its free pages.
    void vacuum();
    /// Checkpoints the write-ahead log without waiting; false if another connection still needs the log.
    bool checkpoint();

    // MARK: Settings

    /// A value of the `meta` table. Nothing if it is missing, and on failure.
    std::optional<std::string> metaValue(std::string_view key);
    static std::optional<std::string> metaValue(const Guard& guard, std::string_view key);
    void setMetaValue(std::string_view key, std::string_view value);
    static void setMetaValue(const Guard& guard, std::string_view key, std::string_view value);

private:
    enum class Access { writable, readOnly };
    JournalStore(Access access, const std::string& path, SelfExclusion selfExclusion);

    /// Within the caller's transaction.
    void advanceLastEventID(const Guard& guard, std::uint64_t point);

    /// The upper bound of the next batch of `size` events.
    static std::uint64_t batchEnd(const Guard& guard, const EventRange& range, std::int64_t size);
    /// Deletes the range's events and coverage, within the caller's transaction.
    static DeleteResult deleteEvents(const Guard& guard, const EventRange& range);

    /// For long reads: `read` gets a connection of its own, so that recording goes on. A store in memory has only one.
    template <class Read>
    auto readBeside(Read read)
    {
        const std::string path = filePath();
        return path.empty() ? read(lock()) : read(openReadOnly(path)->lock());
    }
    std::string filePath(); // "" in memory
    std::int64_t rowCount(const char* query);

    std::mutex mutex_;
    platform::Database database_;
    PathTree tree_;
    std::optional<std::uint64_t> pendingResumePoint_; // of batches that held nothing to store
    const SelfExclusion selfExclusion_;
    std::optional<vacuum::NotDue> skippedVacuum_; // in case the file could not keep it
};

} // namespace corvane
