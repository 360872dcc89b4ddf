/*
 * Keeps one record for each pair of backups, with its state, counters and failures. insertPending
 * adds a pair, beginWalk sets it walking and markBuilt finishes it; resetToPending sends it back.
 * Steps that need several statements run in a Writing and take effect with its commit, while
 * single statements just hold the lock. Whatever discards a scan goes through deletePairData, so
 * that rows, open jobs and errors go together.
 */
#include "Sources/Scan/ScanStoreWriting.h"

namespace corvane {

using platform::Query;

namespace {

// Takes ?1 and ?2 for the keys, so statements that append it number their other values from ?3.
constexpr const char* isThisPair = " WHERE older_key = ?1 AND newer_key = ?2";
// readPair reads these columns by position; a new one has to be added in both places.
constexpr const char* selectPairs = "SELECT older_key, newer_key, older_name, newer_name, state, entries, visited, "
                                    "skipped, errors, attempts, open_failures, permanent_failures, failed_at, "
                                    "failing_since, started_at, finished_at, active_seconds, last_error, updated_at "
                                    "FROM pairs";

BackupScanStore::PairScan readPair(const Query& row)
{
    using State = BackupScanStore::State;
    BackupScanStore::PairScan pair;
    pair.olderKey = row.integer(0);
    pair.newerKey = row.integer(1);
    pair.olderName = row.string(2);
    pair.newerName = row.string(3);
    // A state that no case is named after is read as pending.
    pair.state = caseNamed<State>(row.text(4)).value_or(State::pending);
    pair.entries = row.integer(5);
    pair.visited = row.integer(6);
    pair.skipped = row.integer(7);
    pair.errors = row.integer(8);
    pair.attempts = row.integer(9);
    pair.openFailures = row.integer(10);
    pair.permanentFailures = row.integer(11);
    pair.failedAt = row.optionalTime(12);
    pair.failingSince = row.optionalTime(13);
    pair.startedAt = row.optionalTime(14);
    pair.finishedAt = row.optionalTime(15);
    pair.activeSeconds = row.real(16);
    pair.lastError = row.optionalText(17);
    pair.updatedAt = row.optionalTime(18);
    return pair;
}

} // namespace

std::vector<BackupScanStore::PairScan> BackupScanStore::pairs()
{
    const std::lock_guard guard(lock_);
    Query rows = database_.query(std::string(selectPairs) + " ORDER BY newer_key DESC, older_key DESC");
    std::vector<PairScan> pairs;
    while (rows.step())
        pairs.push_back(readPair(rows));
    return pairs;
}

std::optional<BackupScanStore::PairScan> BackupScanStore::pair(PairKeys keys)
{
    const std::lock_guard guard(lock_);
    Query rows = database_.query(std::string(selectPairs) + isThisPair);
    rows.with(keys.older, keys.newer);
    // The two keys are unique together, as the conflict clause in beginWalk requires, so one step
    // is enough.
    return rows.step() ? std::optional(readPair(rows)) : std::nullopt;
}

void BackupScanStore::insertPending(
    PairKeys keys, const std::string& olderName, const std::string& newerName, platform::Time now)
{
    const std::lock_guard guard(lock_);
    // A pair that is already there is left as it is, so calling this again cannot set a built pair
    // back.
    database_
        .query("INSERT OR IGNORE INTO pairs(older_key, newer_key, older_name, newer_name, state, updated_at) "
               "VALUES (?1, ?2, ?3, ?4, 'pending', ?5)")
        .with(keys.older, keys.newer, olderName, newerName, now)
        .run();
}

void BackupScanStore::beginWalk(
    PairKeys keys, const std::string& olderName, const std::string& newerName, platform::Time now)
{
    Writing writing(*this);
    // What an earlier walk left has to go first, or its rows and open jobs would mix with the new
    // ones.
    deletePairData(writing, keys);
    // For a known pair the counters of the walk start over while attempts go on, from 2 to 3 for
    // example. The failure counters and failing_since stay, because starting is no progress yet;
    // save clears them once a job is done.
    database_
        .query(
            "INSERT INTO pairs(older_key, newer_key, older_name, newer_name, state, attempts, started_at, updated_at) "
            "VALUES (?1, ?2, ?3, ?4, 'walking', 1, ?5, ?5) "
            "ON CONFLICT(older_key, newer_key) DO UPDATE SET older_name = ?3, newer_name = ?4, state = 'walking', "
            "entries = 0, visited = 0, skipped = 0, errors = 0, attempts = attempts + 1, started_at = ?5, "
            "finished_at = NULL, active_seconds = 0, last_error = NULL, updated_at = ?5")
        .with(keys.older, keys.newer, olderName, newerName, now)
        .run();
    writing.commit();
}

// Counts an attempt without touching rows, open jobs or progress, unlike beginWalk, which starts
// over.
void BackupScanStore::countAttempt(PairKeys keys, platform::Time now)
{
    const std::lock_guard guard(lock_);
    database_.query(std::string("UPDATE pairs SET attempts = attempts + 1, updated_at = ?3") + isThisPair)
        .with(keys.older, keys.newer, now)
        .run();
}

void BackupScanStore::markBuilt(PairKeys keys, platform::Time now)
{
    Writing writing(*this);
    database_
        .query(std::string("UPDATE pairs SET state = 'built', open_failures = 0, permanent_failures = 0, "
                           "failing_since = NULL, finished_at = ?3, updated_at = ?3") +
               isThisPair)
        .with(keys.older, keys.newer, now)
        .run();
    // A built pair has no folders left to look at. Its rows and scan errors stay, as they are the
    // result.
    database_.query(std::string("DELETE FROM frontier") + isThisPair).with(keys.older, keys.newer).run();
    writing.commit();
}

void BackupScanStore::resetToPending(PairKeys keys, platform::Time now)
{
    Writing writing(*this);
    deletePairData(writing, keys);
    // Attempts, failure counters and the last error are left in place, so the pair's record of
    // trouble survives the reset.
    database_
        .query(std::string("UPDATE pairs SET state = 'pending', entries = 0, visited = 0, skipped = 0, errors = 0, "
                           "started_at = NULL, finished_at = NULL, active_seconds = 0, updated_at = ?3") +
               isThisPair)
        .with(keys.older, keys.newer, now)
        .run();
    writing.commit();
}

void BackupScanStore::deletePair(PairKeys keys)
{
    Writing writing(*this);
    deletePairData(writing, keys);
    database_.query(std::string("DELETE FROM pairs") + isThisPair).with(keys.older, keys.newer).run();
    writing.commit();
}

// The unused parameter makes callers hold a Writing; committing is left to them. Table names
// cannot be bound as values, so they come from the fixed list.
void BackupScanStore::deletePairData(const Writing&, PairKeys keys)
{
    for (const char* table : {"rows", "frontier", "scan_errors"})
        database_.query(std::string("DELETE FROM ") + table + isThisPair).with(keys.older, keys.newer).run();
}

std::int64_t BackupScanStore::recordFailure(
    PairKeys keys, const std::string& message, bool isPermanent, platform::Time now)
{
    // A column name cannot be bound either; it is one of these two literals, while the message is
    // bound.
    const std::string counter = isPermanent ? "permanent_failures" : "open_failures";
    const std::lock_guard guard(lock_);
    // failing_since keeps the time of the first failure in a series and failed_at takes the
    // latest: failures at 10 and 20 leave 10 and 20. RETURNING gives the counter after the
    // increment.
    Query counted = database_.query("UPDATE pairs SET " + counter + " = " + counter +
                                    " + 1, last_error = ?3, updated_at = ?4, failed_at = ?4, "
                                    "failing_since = COALESCE(failing_since, ?4)" +
                                    isThisPair + " RETURNING " + counter);
    counted.with(keys.older, keys.newer, message, now);
    // No row comes back where the pair does not exist, and the result is 0.
    if (!counted.step())
        return 0;
    const std::int64_t count = counted.integer(0);
    // Runs the statement to its end, after which the row can no longer be read; hence the count is
    // taken before.
    counted.run();
    return count;
}

void BackupScanStore::clearOpenFailures(PairKeys keys)
{
    const std::lock_guard guard(lock_);
    // The extra condition spares a write where there is nothing to clear. Permanent failures are
    // kept.
    database_
        .query(std::string("UPDATE pairs SET open_failures = 0, failing_since = NULL") + isThisPair +
               " AND (open_failures > 0 OR failing_since IS NOT NULL)")
        .with(keys.older, keys.newer)
        .run();
}

// Notes a message without counting a failure or changing the state.
void BackupScanStore::setLastError(PairKeys keys, const std::string& message, platform::Time now)
{
    const std::lock_guard guard(lock_);
    database_.query(std::string("UPDATE pairs SET last_error = ?3, updated_at = ?4") + isThisPair)
        .with(keys.older, keys.newer, message, now)
        .run();
}

} // namespace corvane
