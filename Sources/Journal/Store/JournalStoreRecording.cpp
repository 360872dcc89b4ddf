/*
 * Writes the journal: appends events, tracks the ID up to which they have been taken in, and keeps
 * the ranges that count as covered. Coverage is claimed only for a window less its pruned ranges
 * and holes, and recording a hole cuts existing coverage in turn. The resume point may wait in
 * pendingResumePoint_ until append, extendCoverage or flushResumePoint stores it, and it is
 * cleared only after the commit, so a failed write does not lose it.
 */
#include "Sources/Journal/Store/JournalMeta.h"
#include "Sources/Journal/Store/JournalSchema.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <algorithm>

namespace corvane {

using platform::Database;
using platform::Query;
using platform::Transaction;

namespace {

void insert(const JournalStore::Guard& guard, const ChangeEvent& event, Query& insertion)
{
    // The values follow the column order of the statement that append prepares, with makeNode
    // supplying the ID for the path.
    insertion.with(event.eventID, guard.tree().makeNode(event.path), event.kind, event.rawFlags, event.fileID,
        event.observedAt, event.source);
    insertion.run();
    insertion.again();
}

/// The row that ends where the piece begins grows; without one the piece becomes a row.
void addCoverage(Database& database, const JournalCoverage& row, const EventRange& piece)
{
    const std::int64_t from = storedBound(piece.lowerExclusive);
    const std::int64_t to = storedBound(piece.upperInclusive);
    // A row (100, 200] and a piece (200, 300] become (100, 300], so adjoining pieces do not pile
    // up as rows. The store is compared with IS so that two null UUIDs match.
    database
        .query(R"(
UPDATE coverage SET to_id = ?4 WHERE rowid = (SELECT rowid FROM coverage
    WHERE scope = ?1 AND store_uuid IS ?2 AND to_id = ?3 AND from_id < ?3 LIMIT 1))")
        .with(row.scope, row.storeUUID, from, to)
        .run();
    if (database.changes() == 0)
        database.query("INSERT INTO coverage(scope, from_id, to_id, store_uuid) VALUES (?, ?, ?, ?)")
            .with(row.scope, from, to, row.storeUUID)
            .run();
}

} // namespace

void JournalStore::append(const std::vector<ChangeEvent>& events)
{
    if (events.empty())
        return;
    // Taken over all events, own ones included, so the resume point also passes those that are not
    // stored.
    const std::uint64_t resumePoint = std::ranges::max_element(events, {}, &ChangeEvent::eventID)->eventID;
    const auto isOwn = [this](const ChangeEvent& event) { return selfExclusion_.covers(event.path); };
    const auto first = std::ranges::find_if_not(events, isOwn);

    const Guard guard = lock();
    if (first == events.end()) { // a transaction would be one more change of the store to record
        pendingResumePoint_ = std::max(resumePoint, pendingResumePoint_.value_or(0));
        return;
    }
    Transaction transaction(database_);
    tree_.checkGeneration();
    {
        // OR IGNORE skips a row that would break a uniqueness rule of the table and lets the rest
        // of the batch go on. The enclosing block destroys the statement before the commit.
        Query insertion = database_.query("INSERT OR IGNORE INTO events(event_id, path_id, kind, flags, file_id, "
                                          "observed_at, source) VALUES (?, ?, ?, ?, ?, ?, ?)");
        insert(guard, *first, insertion);
        for (auto event = first + 1; event != events.end(); ++event) {
            if (!isOwn(*event))
                insert(guard, *event, insertion);
        }
    }
    // Shares the transaction with the events, so the stored point cannot pass events that failed
    // to be written.
    advanceLastEventID(guard, resumePoint);
    transaction.commit();
    pendingResumePoint_.reset();
}

void JournalStore::advanceLastEventID(const Guard& guard, std::uint64_t point)
{
    point = std::max(point, pendingResumePoint_.value_or(0));
    // The stored point only moves forward: with 500 stored, a point of 480 writes nothing, while a
    // pending 510 would be written. A missing value counts as 0.
    if (JournalMeta::eventID(metaValue(guard, JournalMeta::lastEventIDKey)).value_or(0) < point)
        setMetaValue(guard, JournalMeta::lastEventIDKey, std::to_string(point));
}

void JournalStore::flushResumePoint()
{
    const Guard guard = lock();
    if (!pendingResumePoint_)
        return;
    Transaction transaction(database_);
    advanceLastEventID(guard, *pendingResumePoint_);
    transaction.commit();
    pendingResumePoint_.reset();
}

std::optional<std::uint64_t> JournalStore::lastEventID()
{
    const Guard guard = lock();
    // An absent value is below every other.
    return std::max(JournalMeta::eventID(metaValue(guard, JournalMeta::lastEventIDKey)), pendingResumePoint_);
}

std::int64_t JournalStore::pruneGeneration()
{
    const Guard guard = lock();
    return JournalMeta::number(metaValue(guard, JournalMeta::pruneGenerationKey)).value_or(0);
}

void JournalStore::extendCoverage(const Coverage& row, std::optional<std::int64_t> sincePruneGeneration)
{
    const EventRange window{row.fromID, row.toID};
    const Guard guard = lock();
    Transaction transaction(database_);

    // Holds what is left after each subtraction: (0, 100] less a pruned (20, 30] and a hole (50,
    // 60] leaves (0, 20], (30, 50] and (60, 100].
    std::vector<EventRange> pieces{window};
    const std::vector<std::string> retired =
        JournalMeta::list(metaValue(guard, JournalMeta::retiredStoresKey).value_or(""));
    // A retired store gains no coverage, yet the method runs on because a pending resume point may
    // still have to be written.
    if (row.storeUUID && std::ranges::find(retired, *row.storeUUID) != retired.end())
        pieces.clear();
    {
        Query pruned =
            database_.query("SELECT from_id, to_id FROM pruned WHERE gen > ?1 AND from_id < ?3 AND to_id > ?2");
        pruned.with(sincePruneGeneration.value_or(INT64_MIN), storedBound(row.fromID), storedBound(row.toID));
        while (pruned.step())
            pieces = subtractRange(
                pieces, {static_cast<std::uint64_t>(pruned.integer(0)), static_cast<std::uint64_t>(pruned.integer(1))});
    }
    for (const EventRange& hole : holesInWindow(guard, row.storeUUID, window))
        pieces = subtractRange(pieces, hole);
    for (const EventRange& piece : pieces)
        addCoverage(database_, row, piece);

    if (pendingResumePoint_)
        advanceLastEventID(guard, *pendingResumePoint_);
    transaction.commit();
    pendingResumePoint_.reset();
}

void JournalStore::recordHole(
    std::uint64_t from, std::optional<std::uint64_t> to, const std::optional<std::string>& storeUUID)
{
    // A hole without an end reaches to EventRange::open when coverage is cut, while its row keeps
    // a null end, by which closeOpenHoles finds it.
    const EventRange hole{from, to.value_or(EventRange::open)};
    if (hole.isEmpty())
        return;
    const Guard guard = lock();
    Transaction transaction(database_);
    database_.query("INSERT INTO holes(from_id, to_id, store_uuid) VALUES (?, ?, ?)")
        .with(storedBound(from), to ? std::optional(storedBound(*to)) : std::nullopt, storeUUID)
        .run();
    removeFromCoverage(guard, hole, storeUUID);
    JournalSchema::raiseVersion(database_, JournalSchema::holes);
    transaction.commit();
}

JournalStore::CoverageCut JournalStore::removeFromCoverage(
    const Guard& guard, const EventRange& range, const std::optional<std::string>& storeUUID)
{
    // For the range (40, 60], (0, 100] becomes (0, 40] and (60, 100], (30, 50] becomes (30, 40],
    // (45, 55] goes and (50, 80] becomes (60, 80]. The far part of a split row is inserted first,
    // because the trimming after it overwrites the end it is copied from. Without a store UUID the
    // rows of all stores are cut; rows that have none are cut for any store.
    const std::int64_t from = storedBound(range.lowerExclusive);
    const std::int64_t to = storedBound(range.upperInclusive);
    const auto change = [&](const char* statement) {
        guard.database().query(statement).with(from, to, storeUUID).run();
        return guard.database().changes();
    };
    // Rows that span the range split, rows that reach into it are cut, rows inside it go.
    change(R"(
INSERT INTO coverage(scope, from_id, to_id, store_uuid)
SELECT scope, ?2, to_id, store_uuid FROM coverage
WHERE from_id < ?1 AND to_id > ?2 AND (?3 IS NULL OR store_uuid IS NULL OR store_uuid = ?3))");
    // The inserted part is not counted, so a split row counts once, as trimmed.
    CoverageCut cut;
    cut.rowsTrimmed = change(R"(
UPDATE coverage SET to_id = ?1
WHERE from_id < ?1 AND to_id > ?1 AND (?3 IS NULL OR store_uuid IS NULL OR store_uuid = ?3))");
    cut.rowsDeleted = change(R"(
DELETE FROM coverage
WHERE from_id >= ?1 AND to_id <= ?2 AND (?3 IS NULL OR store_uuid IS NULL OR store_uuid = ?3))");
    cut.rowsTrimmed += change(R"(
UPDATE coverage SET from_id = ?2
WHERE from_id >= ?1 AND from_id < ?2 AND to_id > ?2 AND (?3 IS NULL OR store_uuid IS NULL OR store_uuid = ?3))");
    return cut;
}

std::int64_t JournalStore::closeOpenHoles(std::uint64_t id)
{
    const Guard guard = lock();
    // A closed hole keeps at least one ID: starting from 50, it ends at 90 for ID 90 but at 51 for
    // ID 40. Coverage is not given back here.
    database_.query("UPDATE holes SET to_id = max(from_id + 1, ?1) WHERE to_id IS NULL").with(storedBound(id)).run();
    return database_.changes();
}

} // namespace corvane
