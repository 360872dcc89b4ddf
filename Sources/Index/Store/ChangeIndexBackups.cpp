/*
 * Stores and reads the backups known to the index, the history of each destination's oldest
 * backup, and what was found for single paths inside backups. Helpers at the top turn rows into
 * values by column position, so a SELECT and its decoder must change together. Reads hold lock_
 * while they step through their rows; changes of several rows go through one Writing and end with
 * its commit. Pruning takes two calls: unusedBackupRows names the keys that can go, and
 * deleteBackupRows removes them.
 */
#include "Sources/Index/Store/ChangeIndexStore.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Index/Store/ChangeIndexWriting.h"

#include <algorithm>
#include <sqlite3.h>

namespace corvane {

using platform::concat;
using platform::Query;
using platform::Time;

namespace {

constexpr std::string_view exactBoundary = "xattr"; // the backup's own record of its last event
constexpr std::string_view estimatedBoundary = "estimate";

// SQLite's integers are signed 64-bit, so the cast brings back the upper half of the unsigned
// range: a stored -1 reads as 18446744073709551615. Null is tested first, to keep "no number"
// apart from 0.
std::optional<std::uint64_t> unsignedNumber(const Query& row, int column)
{
    return row.isNull(column) ? std::nullopt : std::optional(static_cast<std::uint64_t>(row.integer(column)));
}

// Expects the columns in the order that readBackupsInto selects them.
BackupPoint backupPoint(const Query& row)
{
    BackupPoint point;
    point.name = row.string(0);
    point.root = row.string(1);
    point.date = row.optionalTime(2);
    point.snapshotDate = row.optionalTime(3);
    point.volumeFolder = row.optionalText(4);
    point.lastEventID = unsignedNumber(row, 5);
    point.fsEventStoreUUID = row.optionalText(6);
    if (row.text(7) == estimatedBoundary && point.lastEventID) {
        const std::uint64_t upper = *point.lastEventID;
        // The lower end is held at or below the upper one, and a missing one collapses the range.
        // With a last event of 100, a stored low of 80 gives 80 to 100, while 120 or null gives
        // 100 to 100.
        point.boundaryEstimate = ClosedEventRange{std::min(unsignedNumber(row, 8).value_or(upper), upper), upper};
    }
    return point;
}

// Keeps whole seconds only: dates at 100.7 and 200 become "100,200", and decodeDateList reads the
// first back as 100.
std::string encodeDateList(const std::vector<Time>& dates)
{
    std::vector<std::string> seconds;
    for (const Time date : dates)
        seconds.push_back(concat(date.floorSeconds()));
    return platform::join(seconds, ",");
}

std::vector<Time> decodeDateList(std::string_view text)
{
    std::vector<Time> dates;
    for (const std::string& piece : platform::split(text, ',')) {
        std::int64_t seconds = 0;
        // A piece that is no number is left out, and the rest of the list is still read.
        if (platform::parseNumber(piece, seconds))
            dates.push_back({static_cast<double>(seconds)});
    }
    return dates;
}

// What was found in a backup is stored as one word: the kind of what is there, or why there is no kind.

std::string_view stateWord(const BackupObservation& observation)
{
    using State = BackupObservation::State;
    if (observation.state != State::present)
        return caseName(observation.state);
    // A present item without a signature is stored as not comparable, since there is no kind to
    // name it by.
    return observation.signature ? caseName(observation.signature->kind) : caseName(State::notComparable);
}

// The reverse of stateWord, for the columns that backupReads selects. A kind's word alone doesn't
// make an item present: with size 10 and a modification time it does, but if either is null there
// is no signature and the state is notComparable.
BackupObservation backupObservation(const std::string& path, const Query& row)
{
    using State = BackupObservation::State;
    const std::string_view word = row.text(2);
    const auto kind = caseNamed<VersionSignature::Kind>(word);
    std::optional<VersionSignature> signature;
    if (!row.isNull(3) && !row.isNull(4))
        signature = VersionSignature{kind.value_or(VersionSignature::Kind::file), row.integer(3), row.integer(4)};
    // The default for what the branches below don't recognise, such as an unknown word. The
    // dereference there holds because the word has just been compared with the names of two
    // states.
    State state = State::notComparable;
    if (kind && signature)
        state = State::present;
    else if (word == caseName(State::absent) || word == caseName(State::dataless))
        state = *caseNamed<State>(word);
    // An unknown source is read as the backup disk and a missing time as the distant past, so an
    // incomplete row still yields an observation.
    return BackupObservation(path, row.integer(0), row.optionalText(1), state, signature, unsignedNumber(row, 5),
        caseNamed<BackupObservation::Source>(row.text(6)).value_or(BackupObservation::Source::backupDisk),
        row.optionalTime(7).value_or(Time::distantPast()));
}

} // namespace

// MARK: Backups

void ChangeIndexStore::upsertBackups(std::int64_t key, const BackupPoint& point)
{
    // Thrown as a StoreError, so callers handle it like a failure of the database; nothing has
    // been written by then.
    if (!point.date)
        throw StoreError(SQLITE_CONSTRAINT, concat("backup ", point.name, " has no date"));
    const std::optional<ClosedEventRange>& estimate = point.boundaryEstimate;
    const std::lock_guard guard(lock_);
    // The last WHERE decides whether a stored row gives way: an estimate yields to anything, an
    // exact boundary only to another exact one. A row estimated at 80 to 100 becomes exact at 95
    // with no estimate_low; a later estimate then leaves the whole row as it is, name and root
    // included. The quoted words must stay equal to the two constants at the top.
    database_
        .query("INSERT INTO backups(key, name, root, date, snapshot_date, volume_folder, last_event_id, store_uuid, "
               "boundary_source, estimate_low) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10) "
               "ON CONFLICT(key) DO UPDATE SET name = excluded.name, root = excluded.root, date = excluded.date, "
               "snapshot_date = excluded.snapshot_date, volume_folder = excluded.volume_folder, "
               "last_event_id = excluded.last_event_id, store_uuid = excluded.store_uuid, "
               "boundary_source = excluded.boundary_source, estimate_low = excluded.estimate_low "
               "WHERE boundary_source = 'estimate' OR excluded.boundary_source = 'xattr'")
        .with(key, point.name, point.root, point.date, point.snapshotDate, point.volumeFolder, point.lastEventID,
            point.fsEventStoreUUID, estimate ? estimatedBoundary : exactBoundary,
            estimate ? std::optional(estimate->lower) : std::nullopt)
        .run();
}

void ChangeIndexStore::saveBackup(const BackupPoint& point)
{
    // A dated backup without a last event is skipped silently, so an existing row keeps its
    // boundary. A point without a date goes on, and upsertBackups throws for it.
    if (point.date && !point.lastEventID)
        return;
    upsertBackups(point.indexKey().value_or(0), point);
}

// Appends row by row to the caller's vector, so what was read before an error stays there.
// readBackups relies on this to show a partial list.
void ChangeIndexStore::readBackupsInto(std::vector<BackupPoint>& points)
{
    const std::lock_guard guard(lock_);
    Query rows = database_.query("SELECT name, root, date, snapshot_date, volume_folder, last_event_id, store_uuid, "
                                 "boundary_source, estimate_low FROM backups ORDER BY key");
    while (rows.step())
        points.push_back(backupPoint(rows));
}

std::vector<BackupPoint> ChangeIndexStore::readBackups()
{
    std::vector<BackupPoint> points;
    try {
        readBackupsInto(points);
    } catch (const StoreError&) {
        // What was read is shown.
    }
    return points;
}

// Lets a StoreError through, for callers that must not take a partial list for the whole one.
std::vector<BackupPoint> ChangeIndexStore::checkedBackups()
{
    std::vector<BackupPoint> points;
    readBackupsInto(points);
    return points;
}

std::vector<std::int64_t> ChangeIndexStore::backupKeys()
{
    const std::lock_guard guard(lock_);
    std::vector<std::int64_t> keys;
    for (Query rows = database_.query("SELECT key FROM backups ORDER BY key"); rows.step();)
        keys.push_back(rows.integer(0));
    return keys;
}

std::optional<std::vector<BackupPoint>> ChangeIndexStore::peekBackups(const std::string& path)
{
    try {
        ChangeIndexStore store(path, ReadOnly());
        // Version 0 counts as no index and answers nothing, which differs from an index without
        // backups: that one answers an empty list.
        if (store.storedVersion() > 0)
            return store.readBackups();
    } catch (const StoreError&) {
        // No index that can be read.
    }
    return std::nullopt;
}

// A row is unused if its key is below the given one, no change set has it at either end and the
// caller doesn't keep it, and if it also belongs to another event store or starts in the pruned
// part of the journal. An estimate counts by its lower end: with the journal pruned through 90, an
// estimate of 80 to 100 is listed, an exact 100 is not.
std::vector<std::int64_t> ChangeIndexStore::unusedBackupRows(const std::set<std::int64_t>& keep,
    const std::string& storeUUID, std::optional<std::uint64_t> prunedThrough, std::int64_t below)
{
    const std::lock_guard guard(lock_);
    std::vector<std::int64_t> keys;
    Query rows = database_.query(
        "SELECT key, store_uuid, coalesce(estimate_low, last_event_id) FROM backups WHERE key < ?1 "
        "AND key NOT IN (SELECT older_key FROM change_sets) AND key NOT IN (SELECT newer_key FROM change_sets) "
        "ORDER BY key");
    for (rows.with(below); rows.step();) {
        const std::int64_t key = rows.integer(0);
        const std::optional<std::uint64_t> lowest = unsignedNumber(rows, 2);
        const bool isForeign = rows.isNull(1) || rows.text(1) != storeUUID;
        const bool isPruned = prunedThrough && lowest && *lowest <= *prunedThrough;
        if (!keep.contains(key) && (isForeign || isPruned))
            keys.push_back(key);
    }
    return keys;
}

std::int64_t ChangeIndexStore::deleteBackupRows(const std::vector<std::int64_t>& keys)
{
    if (keys.empty())
        return 0;
    Writing writing(*this);
    std::int64_t deleted = 0;
    for (const std::int64_t key : keys) {
        database_.query("DELETE FROM backups WHERE key = ?1").with(key).run();
        // Added up per statement, so a key that has no row, or comes twice, doesn't raise the
        // count again.
        deleted += database_.changes();
    }
    writing.commit();
    return deleted;
}

// MARK: Oldest backups

ChangeIndexStore::OldestBackupChecks ChangeIndexStore::oldestBackupChecks()
{
    const std::lock_guard guard(lock_);
    OldestBackupChecks checks;
    Query rows = database_.query("SELECT destination, confirmed_at, oldest, oldest_dates FROM oldest_backup_checks");
    while (rows.step()) {
        // A check needs its destination, its time and its oldest date; a row that lacks one is
        // passed over. The date list may be empty.
        if (!rows.isNull(0) && !rows.isNull(1) && !rows.isNull(2))
            checks[rows.string(0)] = BackupSpan::Known(rows.time(2), rows.time(1), decodeDateList(rows.text(3)));
    }
    return checks;
}

// Moves are added as history, while a destination's check replaces the one before it. Both share
// one commit, so that the history and the latest check advance together.
void ChangeIndexStore::recordOldestBackup(const std::vector<BackupSpan::Move>& moves, const OldestBackupChecks& checks)
{
    if (moves.empty() && checks.empty())
        return;
    Writing writing(*this);
    for (const BackupSpan::Move& move : moves) {
        database_
            .query("INSERT INTO oldest_backups(observed_at, destination, oldest, previous, previous_seen_at, "
                   "backup_count, oldest_dates, previous_dates) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8)")
            .with(move.observedAt, move.destinationID, move.oldest, move.previous, move.previousSeenAt,
                move.backupCount, encodeDateList(move.oldestDates), encodeDateList(move.previousDates))
            .run();
    }
    for (const auto& [destination, known] : checks) {
        // A destination that was not seen has no time to confirm, and its stored check stays as it
        // was.
        if (known.seenAt)
            database_
                .query("INSERT OR REPLACE INTO oldest_backup_checks(destination, confirmed_at, oldest, oldest_dates) "
                       "VALUES (?1, ?2, ?3, ?4)")
                .with(destination, known.seenAt, known.oldest, encodeDateList(known.dates))
                .run();
    }
    writing.commit();
}

std::vector<BackupSpan::Move> ChangeIndexStore::oldestBackups(Time since)
{
    const std::lock_guard guard(lock_);
    std::vector<BackupSpan::Move> moves;
    // The given time is included. The rowid orders moves observed at the same moment, such as
    // several recorded by one call.
    Query rows = database_.query(
        "SELECT observed_at, destination, oldest, previous, previous_seen_at, backup_count, oldest_dates, "
        "previous_dates FROM oldest_backups WHERE observed_at >= ?1 ORDER BY observed_at, rowid");
    for (rows.with(since); rows.step();) {
        if (auto move = decodeOldestBackupRow(rows))
            moves.push_back(*std::move(move));
    }
    return moves;
}

std::optional<BackupSpan::Move> ChangeIndexStore::decodeOldestBackupRow(const Query& row)
{
    // Only these three are required; the previous oldest date and its time may be missing.
    if (row.isNull(0) || row.isNull(1) || row.isNull(2))
        return std::nullopt;
    return BackupSpan::Move(row.time(0), row.string(1), row.time(2), row.optionalTime(3), row.optionalTime(4),
        row.integer(5), decodeDateList(row.text(6)), decodeDateList(row.text(7)));
}

// MARK: Items read in backups

void ChangeIndexStore::saveBackupReads(const std::vector<BackupObservation>& observations)
{
    if (observations.empty())
        return;
    Writing writing(*this);
    for (const BackupObservation& observation : observations) {
        // Without a signature, size and modification time are stored as null, which
        // backupObservation reads back as no signature.
        const std::optional<VersionSignature>& signature = observation.signature;
        database_
            .query("INSERT OR REPLACE INTO backup_reads(path, backup_key, read_path, state, size, mtime_ns, ino, "
                   "source, read_at) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9)")
            .with(observation.path, observation.backupKey, observation.readPath, stateWord(observation),
                signature ? std::optional(signature->size) : std::nullopt,
                signature ? std::optional(signature->mtimeNs) : std::nullopt, observation.inode,
                caseName(observation.source), observation.readAt)
            .run();
    }
    writing.commit();
}

std::vector<BackupObservation> ChangeIndexStore::backupReads(const std::string& path)
{
    const std::lock_guard guard(lock_);
    std::vector<BackupObservation> observations;
    Query rows = database_.query("SELECT backup_key, read_path, state, size, mtime_ns, ino, source, read_at "
                                 "FROM backup_reads WHERE path = ?1 ORDER BY backup_key");
    for (rows.with(path); rows.step();)
        observations.push_back(backupObservation(path, rows));
    return observations;
}

std::set<std::int64_t> ChangeIndexStore::backupReadKeys()
{
    const std::lock_guard guard(lock_);
    std::set<std::int64_t> keys;
    for (Query rows = database_.query("SELECT DISTINCT backup_key FROM backup_reads"); rows.step();)
        keys.insert(rows.integer(0));
    return keys;
}

std::int64_t ChangeIndexStore::pruneBackupReads(const std::set<std::int64_t>& keep)
{
    // An empty set deletes nothing, although taken literally it would mean to delete all reads.
    if (keep.empty())
        return 0;
    Writing writing(*this);
    std::int64_t deleted = 0;
    // The keys are gathered in a set first, so no SELECT on the table is still stepping while its
    // rows are deleted. With reads for 1, 2 and 3 and only 2 kept, the rows of 1 and 3 go.
    for (const std::int64_t key : backupReadKeys()) {
        if (keep.contains(key))
            continue;
        database_.query("DELETE FROM backup_reads WHERE backup_key = ?1").with(key).run();
        deleted += database_.changes();
    }
    writing.commit();
    return deleted;
}

} // namespace corvane
