/*
 * Reads, over a read-only SQLite connection, what the store knows about change sets, oldest-backup
 * moves and lost events, and sizes its files. Reader keeps the connection between reads and hands
 * it to a short-lived Reading, which runs its queries inside one transaction. Reading loads the
 * meta table first, because the store's UUID and the gap lists come from there and later queries
 * filter by them. Lost events and given-up gaps are then merged into one list of holes and dated
 * from backups and boundary samples. A missing table merely leaves its part empty, while other
 * database errors end the whole read with no result.
 */
#include "Sources/WatchdogStatus/TrackingStore.h"

#include "Platform/Database/Database.h"
#include "Platform/Foundation/Files.h"
#include "Sources/Base/CaseNames.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Journal/Recording/GapList.h"
#include "Sources/Journal/Store/JournalMeta.h"

#include <algorithm>
#include <map>
#include <sqlite3.h>
#include <string_view>

namespace corvane {

using platform::Database;
using platform::DatabaseError;
using platform::Query;
using platform::Time;

namespace {

using Hole = TrackingStore::Hole;

/// Nothing where the store has no such table or column: an older build made it, or nothing was recorded yet. Any other
/// failure is one, and must not look as if there were nothing to read.
std::optional<Query> queryIfThere(Database& database, std::string_view sql)
{
    try {
        return database.query(sql);
    } catch (const DatabaseError& error) {
        // SQLITE_ERROR is the generic code that SQLite reports for an unknown table or column.
        // Codes such as busy or corrupt pass on to Reader::read, which drops the connection.
        if (error.code() != SQLITE_ERROR)
            throw;
        return std::nullopt;
    }
}

// Adds the write-ahead log, since committed pages can stay there until a checkpoint. A missing log
// counts as 0 bytes; a missing main file gives no size at all.
std::optional<std::int64_t> sizeOf(const std::string& store)
{
    const auto file = platform::files::info(store);
    if (!file)
        return std::nullopt;
    const auto log = platform::files::info(store + "-wal");
    return file->size + (log ? log->size : 0);
}

/// A moment at which the system's events had reached an ID between these.
struct ClockPoint {
    Time at;
    std::uint64_t lowID = 0;
    std::uint64_t highID = 0;
};

// Brackets a hole between the latest point at or before its start and the earliest at or after its
// end. For IDs 100 to 200 and points 90 at t=10, 100 at t=20 and 210 at t=50, after is 20 and
// before is 50. Both dates are cleared first, so a hole can be dated again with more points.
void dateHole(Hole& hole, const std::vector<ClockPoint>& points)
{
    hole.after.reset();
    hole.before.reset();
    for (const ClockPoint& point : points) {
        if (point.highID <= hole.range.lowerExclusive)
            hole.after = std::max(hole.after.value_or(point.at), point.at);
        // An open range has no end yet, so its before stays empty.
        if (hole.range.upperInclusive != EventRange::open && point.lowID >= hole.range.upperInclusive)
            hole.before = std::min(hole.before.value_or(point.at), point.at);
    }
}

/// One read of the facts, inside of one transaction.
class Reading {
public:
    Reading(Database& database, Time now, std::int64_t maxGapAttempts, double holeWindow)
        : database_(database), now_(now), maxGapAttempts_(maxGapAttempts), holeWindow_(holeWindow)
    {}

    TrackingStore facts()
    {
        readMeta();
        TrackingStore store;
        store.leftovers = BackupLeftovers::decodeResults(meta(BackupLeftovers::metaKey));
        store.sets = sets();
        store.oldestMoves = oldestMoves();
        store.holes = lostEvents();
        for (const EventRange& gap : gaps()) {
            if (isGivenUp(gap))
                store.holes.push_back({gap, TrackingStore::HoleKind::givenUpGap});
            else
                store.keptGaps.push_back(gap);
        }
        // Comes after the gaps are sorted, so that given-up gaps get dates too.
        if (!store.holes.empty())
            dateHoles(store.holes);
        return store;
    }

private:
    void readMeta()
    {
        std::optional<Query> rows = queryIfThere(database_, "SELECT key, value FROM meta");
        while (rows && rows->step()) {
            if (!rows->isNull(0) && !rows->isNull(1))
                meta_[rows->string(0)] = rows->string(1);
        }
        storeUUID_ = meta(JournalMeta::storeUUIDKey);
    }

    std::optional<std::string> meta(const std::string& key) const
    {
        const auto found = meta_.find(key);
        return found == meta_.end() ? std::nullopt : std::optional(found->second);
    }

    // Takes sets ending at 10 (complete), 20 (not complete), 30 and 40 (both complete), each 10
    // long: last_break is 20, start 20 and first 30. The result is the newest set, 30 to 40, and
    // the run's earliest, 20 to 30. If the newest set isn't complete, the left join still returns
    // it, with null start and first.
    std::vector<TrackingStore::SetRow> sets()
    {
        // Each scope's newest set, with the start of the complete sets that lead up to it without a break.
        std::optional<Query> rows = queryIfThere(database_, R"(
            WITH scopes AS MATERIALIZED (
                SELECT scope, max(newer_key) AS newest,
                    coalesce(max(newer_key) FILTER (WHERE status != 'complete'), -1) AS last_break
                FROM change_sets GROUP BY scope
            ), runs AS MATERIALIZED (
                SELECT c.scope, min(c.older_key) AS start, min(c.newer_key) AS first
                FROM scopes n JOIN change_sets c ON c.scope = n.scope
                WHERE c.status = 'complete' AND c.newer_key > n.last_break
                GROUP BY c.scope
            )
            SELECT s.scope, s.older_key, s.newer_key, s.status, r.start, r.first
            FROM scopes n JOIN change_sets s ON s.scope = n.scope AND s.newer_key = n.newest
            LEFT JOIN runs r ON r.scope = s.scope)");
        const auto time = [&](int column) { return Time{static_cast<double>(rows->integer(column))}; };
        std::vector<TrackingStore::SetRow> sets;
        while (rows && rows->step()) {
            const auto status = caseNamed<ChangeSetRecord::Status>(rows->text(3));
            if (rows->isNull(0) || !status)
                continue;
            sets.push_back({rows->string(0), time(1), time(2), *status});
            // When first equals the newest set's own end, the run is that one set, and a second
            // row would repeat it.
            if (*status == ChangeSetRecord::Status::complete && !rows->isNull(4) && rows->integer(5) < rows->integer(2))
                sets.push_back({rows->string(0), time(4), time(5), *status});
        }
        return sets;
    }

    /// Those of the last days, and for each destination the one before them.
    std::vector<BackupSpan::Move> oldestMoves()
    {
        // The subquery keeps each destination's last move from before the limit, whatever its age.
        // A destination without recent moves thus still has one.
        std::optional<Query> rows = queryIfThere(database_, R"(
            SELECT observed_at, destination, oldest, previous, previous_seen_at, backup_count, oldest_dates, previous_dates
            FROM oldest_backups o
            WHERE observed_at >= ?1 OR rowid = (SELECT max(rowid) FROM oldest_backups p
                                                WHERE p.destination = o.destination AND p.observed_at < ?1)
            ORDER BY observed_at, rowid)");
        std::vector<BackupSpan::Move> moves;
        if (rows)
            rows->with(now_ - 8 * 86400);
        while (rows && rows->step()) {
            if (std::optional<BackupSpan::Move> move = ChangeIndexStore::decodeOldestBackupRow(*rows))
                moves.push_back(*std::move(move));
        }
        return moves;
    }

    // Holes without a store UUID are included, and when the store's own UUID is null, so are those
    // of every store. A null to_id makes the hole open-ended.
    std::vector<Hole> lostEvents()
    {
        std::optional<Query> rows = queryIfThere(database_, "SELECT from_id, to_id FROM holes WHERE ?1 IS NULL OR "
                                                            "store_uuid IS NULL OR store_uuid = ?1 ORDER BY from_id");
        std::vector<Hole> holes;
        if (rows)
            rows->with(storeUUID_);
        while (rows && rows->step()) {
            if (!rows->isNull(0))
                holes.push_back({{static_cast<std::uint64_t>(rows->integer(0)),
                    rows->isNull(1) ? EventRange::open : static_cast<std::uint64_t>(rows->integer(1))}});
        }
        return holes;
    }

    std::optional<std::string> payload(const std::string& key) const
    {
        return JournalMeta::payload(meta(key), storeUUID_.value_or(""));
    }

    std::vector<EventRange> gaps() const { return JournalMeta::ranges(payload(JournalMeta::gapsKey).value_or("")); }

    // Attempts are counted under the gap's lower end, and a gap without an entry has 0. With a
    // limit of 3, the third attempt makes it given up.
    bool isGivenUp(const EventRange& gap) const
    {
        const GapList::StuckCounts counts = GapList::stuckCounts(payload(JournalMeta::stuckGapsKey).value_or(""));
        const auto count = counts.find(gap.lowerExclusive);
        return (count == counts.end() ? 0 : count->second) >= maxGapAttempts_;
    }

    /// Also leaves out the holes that ended long ago. A gap that was given up stays: the recorder lists it still, and
    /// only here can be seen that nobody tries to fill it any more.
    void dateHoles(std::vector<Hole>& holes)
    {
        std::vector<ClockPoint> points = backupPoints();
        // Backup points alone decide what is dropped here, so the sample queries below run only
        // for the holes that remain. A hole without a known end date stays.
        std::erase_if(holes, [&](Hole& hole) {
            dateHole(hole, points);
            return hole.kind == TrackingStore::HoleKind::kernelDrop && hole.before && *hole.before < now_ - holeWindow_;
        });
        // Samples are matched by store UUID, so without one the dates from backups stand.
        if (!storeUUID_)
            return;
        for (const Hole& hole : holes) {
            addSample(points,
                "SELECT at, event_id FROM boundary_samples WHERE store_uuid = ?1 AND event_id <= ?2 ORDER BY at DESC "
                "LIMIT 1",
                hole.range.lowerExclusive);
            if (hole.range.upperInclusive != EventRange::open)
                addSample(points,
                    "SELECT at, event_id FROM boundary_samples WHERE store_uuid = ?1 AND event_id >= ?2 ORDER BY at "
                    "LIMIT 1",
                    hole.range.upperInclusive);
        }
        // Runs after all samples are collected, since a point found for one hole can narrow
        // another.
        for (Hole& hole : holes)
            dateHole(hole, points);
    }

    std::vector<ClockPoint> backupPoints()
    {
        std::optional<Query> rows = queryIfThere(database_, R"(
            SELECT coalesce(snapshot_date, date), last_event_id, estimate_low FROM backups
            WHERE last_event_id IS NOT NULL AND coalesce(snapshot_date, date) IS NOT NULL
                AND (?1 IS NULL OR store_uuid = ?1))");
        std::vector<ClockPoint> points;
        if (rows)
            rows->with(storeUUID_);
        while (rows && rows->step()) {
            const auto last = static_cast<std::uint64_t>(rows->integer(1));
            const auto low = rows->isNull(2) ? last : static_cast<std::uint64_t>(rows->integer(2));
            // With an estimate of 80 and a last ID of 120, the backup bounds neither side of ID
            // 100: 120 is too high for a start, 80 too low for an end. The min keeps lowID from
            // exceeding highID.
            points.push_back({rows->time(0), std::min(low, last), last});
        }
        return points;
    }

    void addSample(std::vector<ClockPoint>& points, std::string_view sql, std::uint64_t id)
    {
        std::optional<Query> rows = queryIfThere(database_, sql);
        if (!rows || !rows->with(storeUUID_, storedBound(id)).step() || rows->isNull(0) || rows->isNull(1))
            return;
        const auto event = static_cast<std::uint64_t>(rows->integer(1));
        points.push_back({rows->time(0), event, event});
    }

    Database& database_;
    const Time now_;
    const std::int64_t maxGapAttempts_;
    const double holeWindow_;
    std::map<std::string, std::string> meta_;
    std::optional<std::string> storeUUID_;
};

} // namespace

TrackingStore::Reader::Reader(std::string path) : path_(std::move(path)) {}
// Defined where Database is a complete type, which destroying the owning pointer requires.
TrackingStore::Reader::~Reader() = default;

std::optional<TrackingStore> TrackingStore::Reader::read(Time now, std::int64_t maxGapAttempts, double holeWindow)
{
    constexpr int busyMilliseconds = 1000;
    if (!platform::files::exists(path_)) {
        // An open handle could go on reading the deleted file, so a store created later at this
        // path gets a new connection.
        database_.reset();
        return std::nullopt;
    }
    try {
        if (!database_)
            database_ = std::make_unique<Database>(path_, Database::Access::readOnly, busyMilliseconds);
        // Gives all queries the same snapshot, so that holes, gaps and meta values fit together
        // while a recorder writes.
        const platform::ReadTransaction transaction(*database_);
        TrackingStore store = Reading(*database_, now, maxGapAttempts, holeWindow).facts();
        // Comes from the file system rather than the snapshot, so it can include later writes.
        store.fileBytes = sizeOf(path_);
        return store;
    } catch (const DatabaseError&) {
        database_.reset(); // the next read begins anew
        return std::nullopt;
    }
}

} // namespace corvane
