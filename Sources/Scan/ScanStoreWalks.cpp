/*
 * Saves the progress of a walk in batches, reads it back, and finds moved items with SQL. save
 * writes rows, open jobs, errors and the pair's counters in one Writing, so that the frontier and
 * the rows agree wherever a walk stops. The reading methods turn stored numbers back into cases
 * and fall back or skip where no case fits. For moves, buildMoves fills a temporary table that
 * `moves` reads by ranges of paths until dropMoves removes it.
 */
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Scan/ScanStoreWriting.h"

namespace corvane {

using platform::Query;

namespace {

/// A condition for `path`, with the folder as ?3: '0' follows '/'. The folder itself is in it. Nothing here may keep
/// SQLite from beginning at the page's first path, hence the "+".
constexpr const char* isBelowFolder = " AND path < ?3 || '0' AND (+path = ?3 OR +path >= ?3 || '/')";

/// What a stored number stands for; nothing for one that no case has.
template <class Case>
std::optional<Case> caseNumbered(std::int64_t number)
{
    // Relies on the cases being numbered from 0 without gaps and having one name each. ScanChange
    // has four names, so 3 is modified and 4 gives nothing.
    const auto count = static_cast<std::int64_t>(caseNames(Case{}).size());
    return number >= 0 && number < count ? std::optional(static_cast<Case>(number)) : std::nullopt;
}

/// From five columns in a row.
ScanItem readItem(const Query& row, const std::string& path, int kind, int size, int mtime, int inode, int otherDevice)
{
    ScanItem item;
    // The name is not stored by itself; it is the last part of the path.
    item.name = platform::paths::lastComponent(path);
    item.kind = caseNumbered<ScanItem::Kind>(row.integer(kind)).value_or(ScanItem::Kind::other);
    item.size = row.integer(size);
    item.mtimeNS = row.integer(mtime);
    // SQLite's integers are signed; the cast maps negative ones to the upper half of the range, -1
    // to 2^64 - 1.
    item.inode = static_cast<std::uint64_t>(row.integer(inode));
    item.isOtherDevice = row.integer(otherDevice) != 0;
    return item;
}

ScanRow readRow(const Query& row)
{
    ScanRow found;
    found.path = row.string(0);
    found.change = caseNumbered<ScanChange>(row.integer(1)).value_or(ScanChange::present);
    // The numbers follow the column order of the query in rowsPage, where `unit` stands between
    // kind and size.
    found.item = readItem(row, found.path, 2, 4, 5, 6, 7);
    found.isUnit = row.integer(3) != 0;
    // A null old kind means that the row has no reference.
    if (!row.isNull(8))
        found.reference = readItem(row, found.path, 8, 9, 10, 11, 12);
    if (!row.isNull(13))
        found.side = caseNumbered<ScanChange>(row.integer(13));
    return found;
}

} // namespace

// MARK: Saving

bool BackupScanStore::Batch::isEmpty() const
{
    return rows.empty() && popped.empty() && pushed.empty() && errors.empty() && visited == 0;
}

void BackupScanStore::save(const Batch& batch, platform::Time now)
{
    // Time spent is worth saving even without any results. Put this way, the test also treats a
    // NaN as no time.
    if (batch.isEmpty() && !(batch.activeSeconds > 0))
        return;
    Writing writing(*this);
    saveRows(writing, batch);
    saveFrontier(writing, batch);
    // Has to run before the update below, because it reads how many errors the pair had before
    // this batch.
    saveErrors(writing, batch);
    // The errors counter grows by the whole batch, including errors that saveErrors does not
    // store.
    database_
        .query("UPDATE pairs SET entries = entries + ?3, visited = visited + ?4, skipped = skipped + ?5, "
               "errors = errors + ?6, active_seconds = active_seconds + ?7, updated_at = ?8 "
               "WHERE older_key = ?1 AND newer_key = ?2")
        .with(batch.olderKey, batch.newerKey, batch.rows.size(), batch.visited, batch.skipped, batch.errors.size(),
            batch.activeSeconds, now)
        .run();
    if (!batch.popped.empty()) { // it makes progress
        database_
            .query("UPDATE pairs SET open_failures = 0, permanent_failures = 0, failing_since = NULL "
                   "WHERE older_key = ?1 AND newer_key = ?2")
            .with(batch.olderKey, batch.newerKey)
            .run();
    }
    writing.commit();
}

void BackupScanStore::saveRows(const Writing&, const Batch& batch)
{
    // A path that is saved again takes its new row instead of failing the batch.
    Query insert = database_.query("INSERT OR REPLACE INTO rows(older_key, newer_key, path, change, kind, unit, size, "
                                   "mtime_ns, ino, other_device, old_kind, old_size, old_mtime_ns, old_ino, "
                                   "old_other_device, side) "
                                   "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12, ?13, ?14, ?15, ?16)");
    for (const ScanRow& row : batch.rows) {
        const ScanItem& item = row.item;
        insert.with(batch.olderKey, batch.newerKey, row.path, row.change, item.kind, row.isUnit, item.size,
            item.mtimeNS, item.inode, item.isOtherDevice);
        // Values 11 to 15 are bound only here; readRow tells by the first of them whether there is
        // a reference.
        if (const std::optional<ScanItem>& old = row.reference)
            insert.bind(11, old->kind)
                .bind(12, old->size)
                .bind(13, old->mtimeNS)
                .bind(14, old->inode)
                .bind(15, old->isOtherDevice);
        insert.bind(16, row.side).run();
        insert.again();
    }
}

void BackupScanStore::saveFrontier(const Writing&, const Batch& batch)
{
    // The number `seq` identifies a job within its pair, and finished jobs are removed by it
    // alone, without their path.
    Query insert = database_.query(
        "INSERT OR REPLACE INTO frontier(older_key, newer_key, seq, path, mode) VALUES (?1, ?2, ?3, ?4, ?5)");
    for (const FrontierEntry& entry : batch.pushed) {
        insert.with(batch.olderKey, batch.newerKey, entry.seq, entry.job.path, entry.job.mode).run();
        insert.again();
    }
    // Afterwards, since a job may have come and gone within the batch.
    Query remove = database_.query("DELETE FROM frontier WHERE older_key = ?1 AND newer_key = ?2 AND seq = ?3");
    for (const std::int64_t seq : batch.popped) {
        remove.with(batch.olderKey, batch.newerKey, seq).run();
        remove.again();
    }
}

void BackupScanStore::saveErrors(const Writing&, const Batch& batch)
{
    if (batch.errors.empty())
        return;
    std::int64_t count =
        database_
            .integer("SELECT errors FROM pairs WHERE older_key = ?1 AND newer_key = ?2", batch.olderKey, batch.newerKey)
            .value_or(0);
    // A path that already has an error keeps the first one.
    Query insert =
        database_.query("INSERT OR IGNORE INTO scan_errors(older_key, newer_key, path, errno) VALUES (?1, ?2, ?3, ?4)");
    for (const BackupTreeError& error : batch.errors) {
        // The limit is for the pair, not for the batch, and errors skipped as gone use up places
        // too, as they do in the pair's counter. If maxErrors were 100, a pair with 98 errors
        // would have two more looked at.
        if (count++ >= maxErrors)
            break;
        if (error.isGone())
            continue;
        insert.with(batch.olderKey, batch.newerKey, error.path(), error.number()).run();
        insert.again();
    }
}

// MARK: Reading

std::vector<BackupScanStore::FrontierEntry> BackupScanStore::frontier(PairKeys keys)
{
    const std::lock_guard guard(lock_);
    Query rows =
        database_.query("SELECT seq, path, mode FROM frontier WHERE older_key = ?1 AND newer_key = ?2 ORDER BY seq");
    rows.with(keys.older, keys.newer);
    std::vector<FrontierEntry> entries;
    while (rows.step()) {
        // A mode that no case has is read as walk.
        const auto mode = caseNumbered<ScanJob::Mode>(rows.integer(2)).value_or(ScanJob::Mode::walk);
        entries.push_back({rows.integer(0), {rows.string(1), mode}});
    }
    return entries;
}

std::vector<ScanRow> BackupScanStore::rowsPage(PairKeys keys, const std::optional<std::string>& folder,
    const std::optional<std::string>& after, std::int64_t limit)
{
    // No folder means the root, which takes in the whole pair.
    const std::string below = JournalPath::normalize(folder.value_or("/"));
    // For "/a" the condition takes "/a" and "/a/x" but neither "/a-b", which sorts before "/a/",
    // nor "/a0". The root needs no condition; the folder is still bound as ?3, which SQLite allows
    // because the numbers go up to ?5.
    const std::string sql = platform::concat("SELECT path, change, kind, unit, size, mtime_ns, ino, other_device, "
                                             "old_kind, old_size, old_mtime_ns, old_ino, "
                                             "old_other_device, side FROM rows WHERE older_key = ?1 AND newer_key = ?2",
        below == "/" ? "" : isBelowFolder, " AND path > ?4 ORDER BY path LIMIT ?5");
    const std::lock_guard guard(lock_);
    Query rows = database_.query(sql);
    // A page goes on after the last path of the one before instead of counting an offset, so it
    // need not pass over earlier rows again.
    rows.with(keys.older, keys.newer, below, after.value_or(""), limit);
    std::vector<ScanRow> page;
    while (rows.step())
        page.push_back(readRow(rows));
    return page;
}

std::map<ScanChange, std::int64_t> BackupScanStore::changeCounts(PairKeys keys)
{
    const std::lock_guard guard(lock_);
    Query rows =
        database_.query("SELECT change, COUNT(*) FROM rows WHERE older_key = ?1 AND newer_key = ?2 GROUP BY change");
    rows.with(keys.older, keys.newer);
    std::map<ScanChange, std::int64_t> counts;
    while (rows.step()) {
        // A stored number without a case is left out, and a change without rows is missing from
        // the map rather than 0.
        if (const std::optional<ScanChange> change = caseNumbered<ScanChange>(rows.integer(0)))
            counts[*change] = rows.integer(1);
    }
    return counts;
}

std::vector<BackupTreeError> BackupScanStore::scanErrors(PairKeys keys, std::int64_t limit)
{
    const std::lock_guard guard(lock_);
    // Finds only what saveErrors stored, which can be less than the pair's errors counter says.
    Query rows = database_.query(
        "SELECT path, errno FROM scan_errors WHERE older_key = ?1 AND newer_key = ?2 ORDER BY path LIMIT ?3");
    rows.with(keys.older, keys.newer, limit);
    std::vector<BackupTreeError> errors;
    while (rows.step())
        errors.push_back(BackupTreeError::unreadable(rows.string(0), static_cast<int>(rows.integer(1))));
    return errors;
}

std::int64_t BackupScanStore::rowCount()
{
    const std::lock_guard guard(lock_);
    // A store error is answered with 0, so the result alone does not tell an empty table from one
    // that cannot be read.
    try {
        return database_.integer("SELECT COUNT(*) FROM rows").value_or(0);
    } catch (const StoreError&) {
        return 0;
    }
}

// MARK: Moves

/// An item that moved keeps its inode. Where more items have it, as links do, nobody can tell which one went where.
void BackupScanStore::buildMoves(PairKeys keys, const std::string& folder)
{
    const std::string below = JournalPath::normalize(folder);
    // `e` is the row's own change, or its side for present items, so contents of added and removed
    // folders take part as well. Two rows of one inode whose `e` add up to 3 are one added and one
    // removed. They must agree in kind and, unless they are directories (?4), in size and time.
    // by_itself is 1 where the removed end has a row of its own and 0 where it went with its
    // folder. Each move is inserted twice, so that it can be found from both paths.
    const std::string sql = platform::concat(
        // 1 is added, 2 is removed. "+" has the rows sorted, which is quicker than to look each up by its inode.
        "WITH ends AS (SELECT path, +ino AS ino, kind, size, mtime_ns, change, CASE change WHEN 0 THEN side ELSE "
        "change END AS "
        "e "
        "FROM rows WHERE older_key = ?1 AND newer_key = ?2 AND e IN (1, 2)",
        below == "/" ? "" : isBelowFolder,
        "), "
        "moved AS MATERIALIZED (SELECT max(CASE e WHEN 1 THEN path END) AS added, "
        "max(CASE e WHEN 2 THEN path END) AS removed, "
        "max(change = 2) AS by_itself FROM ends GROUP BY ino "
        "HAVING count(*) = 2 AND sum(e) = 3 AND min(kind) = max(kind) AND "
        "(kind = ?4 OR (min(size) = max(size) AND min(mtime_ns) = max(mtime_ns)))) "
        "INSERT INTO temp.scan_moves(path, other, by_itself) "
        "SELECT added, removed, by_itself FROM moved UNION ALL SELECT removed, added, by_itself FROM moved");
    const std::lock_guard guard(lock_);
    // Dropping first clears away a table that an earlier run left. Without row ids the table is
    // ordered by path, which suits the lookups by range in `moves`.
    database_.execute(
        "DROP TABLE IF EXISTS temp.scan_moves; "
        "CREATE TEMP TABLE scan_moves(path TEXT PRIMARY KEY, other TEXT NOT NULL, by_itself INTEGER NOT NULL) "
        "WITHOUT ROWID");
    database_.query(sql).with(keys.older, keys.newer, below, ScanItem::Kind::directory).run();
}

std::unordered_map<std::string, BackupScanStore::Move> BackupScanStore::moves(
    const std::optional<std::string>& after, const std::string& last)
{
    const std::lock_guard guard(lock_);
    // Leaves out `after` and takes in `last`, just as a page of rows does. The table exists only
    // between buildMoves and dropMoves.
    Query rows = database_.query("SELECT path, other, by_itself FROM temp.scan_moves WHERE path > ?1 AND path <= ?2");
    rows.with(after.value_or(""), last);
    std::unordered_map<std::string, Move> moves;
    while (rows.step())
        moves.emplace(rows.text(0), Move{rows.string(1), rows.integer(2) != 0});
    return moves;
}

// Called from a destructor, so a store error is caught here and must not get out.
void BackupScanStore::dropMoves() noexcept
{
    const std::lock_guard guard(lock_);
    try {
        database_.execute("DROP TABLE IF EXISTS temp.scan_moves");
    } catch (const StoreError&) {
        // The next ones replace them.
    }
}

} // namespace corvane
