#pragma once

#include "Platform/Database/Database.h"
#include "Platform/Foundation/Time.h"
#include "Sources/Base/CaseNames.h"
#include "Sources/Scan/BackupTreeError.h"
#include "Sources/Scan/ScanRow.h"

#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

namespace corvane {

/// A failure of the scan store; `what` begins with "backup scan store: ".
class BackupScanStoreError : public platform::DatabaseError {
public:
    BackupScanStoreError(int code, const std::string& message)
        : DatabaseError(code, "backup scan store: " + message), message_(message)
    {}

    const std::string& message() const { return message_; }

private:
    std::string message_;
};

/// What the scanner of older backups keeps between launches, in a file of its own beside the change index: the pairs of
/// backups that it compares, how far each has come, what it found, and its self-checks.
///
/// Thread-safe, but only the scanner writes. Each operation holds the store's recursive mutex and is atomic; failures
/// throw `StoreError`.
class BackupScanStore {
public:
    using StoreError = BackupScanStoreError;

    static constexpr std::int64_t currentSchemaVersion = 2;
    static constexpr std::int64_t noLimit = std::numeric_limits<std::int64_t>::max();

    // MARK: Opening

    /// The scan store that belongs to an index file.
    static std::string storeURL(const std::string& indexFile);
    /// The lock file on which the scanning process holds a `FileLock`.
    static std::string lockURL(const std::string& store);

    /// For the scanner. The file and its folder are created where they are missing; a file in an obsolete format is
    /// replaced.
    static std::unique_ptr<BackupScanStore> openForScanning(const std::string& store);
    /// Opens a file that is there, and never writes.
    static std::unique_ptr<BackupScanStore> openExisting(const std::string& store);
    static std::unique_ptr<BackupScanStore> openInMemory();

    BackupScanStore(const std::string& path, bool readOnly);
    BackupScanStore(const BackupScanStore&) = delete;
    BackupScanStore& operator=(const BackupScanStore&) = delete;

    /// Nothing where there is no such file, or it can't be read.
    static std::optional<std::int64_t> userVersion(const std::string& store);

    /// Locks out other threads, for several reads that must be consistent.
    [[nodiscard]] std::unique_lock<std::recursive_mutex> hold() { return std::unique_lock(lock_); }

    /// Checkpoints the write-ahead log; false if that is not possible now.
    bool checkpoint();
    /// Returns free pages to the file system, as far as that is possible now.
    void vacuum();

    // MARK: Pairs

    /// Two neighbouring backups, by their completion in whole seconds since 1970.
    struct PairKeys {
        std::int64_t older = 0;
        std::int64_t newer = 0;

        friend bool operator==(const PairKeys&, const PairKeys&) = default;
    };

    enum class State { pending, walking, built };
    friend constexpr auto caseNames(State) { return std::to_array<std::string_view>({"pending", "walking", "built"}); }

    struct PairScan {
        std::int64_t olderKey = 0;
        std::int64_t newerKey = 0;
        std::string olderName;
        std::string newerName;
        State state = State::pending;
        std::int64_t entries = 0; // these four count for the current walk
        std::int64_t visited = 0;
        std::int64_t skipped = 0;
        std::int64_t errors = 0;
        std::int64_t attempts = 0;
        std::int64_t openFailures = 0;
        std::int64_t permanentFailures = 0;
        std::optional<platform::Time> failedAt;
        std::optional<platform::Time> failingSince;
        std::optional<platform::Time> startedAt;
        std::optional<platform::Time> finishedAt;
        double activeSeconds = 0;
        std::optional<std::string> lastError;
        std::optional<platform::Time> updatedAt;

        PairKeys keys() const { return {olderKey, newerKey}; }

        friend bool operator==(const PairScan&, const PairScan&) = default;
    };

    /// Newest first.
    std::vector<PairScan> pairs();
    std::optional<PairScan> pair(PairKeys keys);

    /// Does nothing where the pair is known.
    void insertPending(PairKeys keys, const std::string& olderName, const std::string& newerName, platform::Time now);
    /// Begins the pair's walk anew; what an earlier one found is forgotten.
    void beginWalk(PairKeys keys, const std::string& olderName, const std::string& newerName, platform::Time now);
    void countAttempt(PairKeys keys, platform::Time now);
    void markBuilt(PairKeys keys, platform::Time now);
    void resetToPending(PairKeys keys, platform::Time now);
    void deletePair(PairKeys keys);

    /// Records a failure and returns the pair's count of such failures. A permanent failure is one that a retry won't
    /// fix.
    std::int64_t recordFailure(PairKeys keys, const std::string& message, bool isPermanent, platform::Time now);
    /// After the pair's backups could be opened.
    void clearOpenFailures(PairKeys keys);
    void setLastError(PairKeys keys, const std::string& message, platform::Time now);

    // MARK: Walks

    /// A job in the walk's frontier, that is one still to be done. The walk numbers the jobs.
    struct FrontierEntry {
        std::int64_t seq = 0;
        ScanJob job;

        friend bool operator==(const FrontierEntry&, const FrontierEntry&) = default;
    };

    /// What a stretch of a walk has done.
    struct Batch {
        std::int64_t olderKey = 0;
        std::int64_t newerKey = 0;
        std::vector<ScanRow> rows;
        std::vector<std::int64_t> popped; // jobs done
        std::vector<FrontierEntry> pushed;
        std::int64_t visited = 0;
        std::int64_t skipped = 0;
        std::vector<BackupTreeError> errors;
        double activeSeconds = 0;

        bool isEmpty() const;
    };

    static constexpr std::int64_t maxErrors = 500; // kept of each pair

    void save(const Batch& batch, platform::Time now);

    /// In the order of the numbers.
    std::vector<FrontierEntry> frontier(PairKeys keys);

    /// The rows at and below `folder` (nothing: all), in the order of their paths' bytes, behind `after`.
    std::vector<ScanRow> rowsPage(PairKeys keys, const std::optional<std::string>& folder,
        const std::optional<std::string>& after, std::int64_t limit);
    std::vector<ScanRow> allRows(PairKeys keys) { return rowsPage(keys, std::nullopt, std::nullopt, noLimit); }
    std::map<ScanChange, std::int64_t> changeCounts(PairKeys keys);
    std::vector<BackupTreeError> scanErrors(PairKeys keys, std::int64_t limit);
    /// Of all pairs; 0 where it can't be told.
    std::int64_t rowCount();

    // MARK: Moves

    /// Pairs up the removed and added items at and below `folder` that are one moved item. The result is kept in a
    /// temporary table of this connection until the next call or `dropMoves`.
    void buildMoves(PairKeys keys, const std::string& folder);
    struct Move {
        std::string other;       // the move's other end
        bool isByItself = false; // from a folder that the newer backup still has

        friend bool operator==(const Move&, const Move&) = default;
    };
    /// The moves with an end in (`after`, `last`], by that end.
    std::unordered_map<std::string, Move> moves(const std::optional<std::string>& after, const std::string& last);
    void dropMoves() noexcept;

    // MARK: Checks

    /// A comparison of the scanner's work with the index, or with the backups themselves.
    struct Check {
        enum class Kind { pair, skipped };
        friend constexpr auto caseNames(Kind) { return std::to_array<std::string_view>({"pair", "skipped"}); }

        std::optional<std::int64_t> id; // absent until the check is stored
        Kind kind = Kind::pair;
        std::string scope;
        std::int64_t olderKey = 0;
        std::int64_t newerKey = 0;
        std::optional<std::string> path; // the folder of a check of a skipped folder
        platform::Time checkedAt;
        std::string outcome; // "ok", "mismatch", "partial" or "failed"
        std::map<std::string, std::int64_t> counts;
        std::int64_t visited = 0;
        double seconds = 0;
        std::optional<std::string> note;
        std::optional<std::string> orientation; // "forward": the newer backup was walked; "backward"

        friend bool operator==(const Check&, const Check&) = default;
    };
    struct Sample {
        std::string category;
        std::string path;
        std::string detail;

        friend bool operator==(const Sample&, const Sample&) = default;
    };

    /// The new check's ID.
    std::int64_t recordCheck(const Check& check, const std::vector<Sample>& samples);
    /// Oldest first.
    std::vector<Check> checks(std::optional<Check::Kind> kind = std::nullopt);
    std::vector<Sample> samples(std::int64_t checkID);

    static constexpr double checkRetention = 90 * 86'400; // seconds

    struct OldChecks {
        std::vector<std::int64_t> ids; // newest first
        std::int64_t pairChecks = 0;   // how many of them are checks of pairs
    };
    /// The checks before `cutoff` that can be deleted. Kept are mismatches, checks whose backups are both in `live`,
    /// and the newest pair checks until `keep` of them did not fail.
    OldChecks oldChecks(platform::Time cutoff, const std::set<std::int64_t>& live, std::int64_t keep);
    std::int64_t countOldChecks(platform::Time cutoff, const std::set<std::int64_t>& live, std::int64_t keep);
    /// Returns the number deleted. The note "deletedPairChecks" counts the pair checks among them.
    std::int64_t deleteOldChecks(platform::Time cutoff, const std::set<std::int64_t>& live, std::int64_t keep);

    // MARK: The scanner's own notes, by key

    std::optional<std::string> metaValue(const std::string& key);
    void setMeta(const std::string& key, const std::string& value);
    void deleteMeta(const std::string& key);

private:
    class Writing;

    void deletePairData(const Writing&, PairKeys keys);
    void saveRows(const Writing&, const Batch& batch);
    void saveFrontier(const Writing&, const Batch& batch);
    void saveErrors(const Writing&, const Batch& batch);

    std::recursive_mutex lock_;
    platform::Database database_;
};

} // namespace corvane
