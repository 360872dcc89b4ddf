/*
 * Answers reads of the journal: counts, events at or below a path, the newest event per lookup,
 * rename partners and summaries per path. A folder read finds the folder's node, lets choosePlan
 * pick between walking its nodes and scanning the window, and passes the rows through EventBatches
 * to the caller's function. An EventRange excludes its lower bound and includes its upper one, so
 * adjoining windows share no event. The store's lock comes before any query, and reads made of
 * several dependent queries also hold one read transaction.
 */
#include "Platform/Foundation/Text.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <algorithm>

namespace corvane {

using platform::concat;
using platform::Database;
using platform::Query;
using platform::ReadTransaction;

namespace {

// MARK: Events as rows

constexpr std::string_view eventColumns = "event_id, kind, flags, file_id, observed_at, source";

// SQL integers are signed, so an ID with the highest bit set is held as a negative number. The
// cast gives back the unsigned value: -1 becomes 2^64 - 1.
std::uint64_t idAt(const Query& row, int column) { return static_cast<std::uint64_t>(row.integer(column)); }

std::optional<std::uint64_t> optionalIDAt(const Query& row, int column)
{
    return row.isNull(column) ? std::nullopt : std::optional(idAt(row, column));
}

ChangeEvent::Kind kindAt(const Query& row, int column)
{
    return static_cast<ChangeEvent::Kind>(static_cast<std::uint32_t>(row.integer(column)));
}

ChangeEvent::Source sourceAt(const Query& row, int column)
{
    return row.integer(column) == 1 ? ChangeEvent::Source::history : ChangeEvent::Source::live;
}

/// `column` is the first of `eventColumns`.
ChangeEvent eventAt(const Query& row, int column, std::string path)
{
    // The offsets follow `eventColumns`, while the values stand in the order of the members of
    // ChangeEvent, so a change to either list has to be matched here.
    return {idAt(row, column), std::move(path), kindAt(row, column + 1), {row.real(column + 4)},
        static_cast<std::uint32_t>(row.integer(column + 2)), optionalIDAt(row, column + 3), sourceAt(row, column + 5)};
}

Query& bindWindow(Query& query, const EventRange& window)
{
    // Statements that use this helper must keep ?1 and ?2 for the window. The returned query lets
    // callers chain ?3 and later parameters.
    return query.bind(1, storedBound(window.lowerExclusive)).bind(2, storedBound(window.upperInclusive));
}

// MARK: Folders

/// A folder's part of the path tree, for one read.
class Subtree {
public:
    /// Nothing where the journal knows no such folder.
    static std::optional<Subtree> find(PathTree& tree, const std::string& folder)
    {
        // Below "/" is what lies below the top node, whose own path is empty.
        const std::string path = folder == "/" ? "" : folder;
        const std::optional<PathTree::ID> node = tree.nodeID(path);
        return node ? std::optional(Subtree(tree, *node, path)) : std::nullopt;
    }

    PathTree::ID node() const { return node_; }
    const std::string& path() const { return path_; }
    /// "/" itself is not part of what is below "/".
    bool isRoot() const { return path_.empty(); }

    /// The path of a node; nothing where it lies elsewhere.
    std::optional<std::string> pathOf(PathTree::ID id, PathTree::ID parent, std::string_view name)
    {
        if (id == node_)
            return isRoot() ? std::nullopt : std::optional(path_);
        // A nameless node right below the top one would come out as "/". walkSubtree drops the
        // same node in its SQL, so both plans agree.
        if (isRoot() && parent == node_ && name.empty())
            return std::nullopt;
        // The directory is looked up again only when the parent changes, so a run of events in one
        // directory costs one lookup. An empty result is remembered too, which turns away a run of
        // rows outside the folder just as cheaply.
        if (parent != lastParent_) {
            lastParent_ = parent;
            lastFolder_ = &texts_.directory(parent);
        }
        return *lastFolder_ ? std::optional(PathTree::Texts::childPath(**lastFolder_, name)) : std::nullopt;
    }

private:
    Subtree(PathTree& tree, PathTree::ID node, const std::string& path)
        : node_(node), path_(path), texts_(tree, PathTree::Texts::Scope::seeded)
    {
        texts_.seed(node, path);
    }

    PathTree::ID node_;
    std::string path_;
    PathTree::Texts texts_;
    PathTree::ID lastParent_ = -1;
    const std::optional<std::string>* lastFolder_ = nullptr;
};

/// A small folder in a busy window is read through its own paths, anything else by going through the window once.
JournalStore::Plan choosePlan(Database& database, PathTree::ID node, const EventRange& window)
{
    // Counting stops here, so the choice stays cheap for a huge window; the node limit below is
    // then at most 80,000 / 4 = 20,000.
    constexpr std::int64_t mostCounted = 80'000;
    constexpr std::int64_t fewEvents = 8;
    constexpr std::int64_t eventsPerNode = 4;

    const std::int64_t events =
        database
            .integer("SELECT count(*) FROM (SELECT 1 FROM events WHERE event_id > ?1 AND event_id <= ?2 LIMIT ?3)",
                storedBound(window.lowerExclusive), storedBound(window.upperInclusive), mostCounted)
            .value_or(0);
    if (events < fewEvents)
        return JournalStore::Plan::windowScan;
    // The recursion stops at this limit, so a large folder is not counted to its end. With 1,000
    // events the limit is 250: a folder of 249 nodes is walked, while one of 250 or more reaches
    // the limit and the window is scanned.
    const std::int64_t limit = events / eventsPerNode;
    const std::int64_t nodes = database
                                   .integer(R"(
WITH RECURSIVE sub(id) AS (SELECT ?1 UNION ALL SELECT n.id FROM nodes n JOIN sub ON n.parent = sub.id LIMIT ?2)
SELECT count(*) FROM sub)",
                                       node, limit)
                                   .value_or(0);
    return nodes < limit ? JournalStore::Plan::subtreeWalk : JournalStore::Plan::windowScan;
}

/// Several paths may share an event ID; whatever the plan, they come in the order of their bytes.
void sortTies(std::vector<ChangeEvent>& events)
{
    // Expects events in the order of their IDs, since only neighbours are compared. For IDs 5, 7,
    // 7, 9 only the two 7s can change places.
    for (auto run = events.begin(); run != events.end();) {
        const auto end = std::find_if(
            run + 1, events.end(), [id = run->eventID](const ChangeEvent& event) { return event.eventID != id; });
        std::stable_sort(
            run, end, [](const ChangeEvent& a, const ChangeEvent& b) { return utf8Precedes(a.path, b.path); });
        run = end;
    }
}

void moveEvents(std::vector<ChangeEvent>& batch, std::vector<ChangeEvent>& events)
{
    // The events are moved out and leave hollow ones in `batch`, which its owner must clear or
    // drop, as EventBatches::finish does.
    events.insert(events.end(), std::make_move_iterator(batch.begin()), std::make_move_iterator(batch.end()));
}

/// Hands events on in batches; those that share an ID stay together.
class EventBatches {
public:
    // Only a reference is kept, so the function must outlive this object.
    explicit EventBatches(const JournalStore::TakeEvents& take) : take_(take) {}

    void add(ChangeEvent event)
    {
        // A full batch is handed on only once an event with another ID arrives. If the 9,999th to
        // the 10,003rd event share an ID, the batch grows to 10,003 and sortTies sees the whole
        // run at once.
        if (batch_.size() >= size && batch_.back().eventID != event.eventID)
            finish();
        batch_.push_back(std::move(event));
    }
    // Must also be called after the last event, because destroying the object hands nothing on.
    void finish()
    {
        if (batch_.empty())
            return;
        sortTies(batch_);
        take_(batch_);
        batch_.clear();
    }

private:
    static constexpr std::size_t size = 10'000;

    const JournalStore::TakeEvents& take_;
    std::vector<ChangeEvent> batch_;
};

void walkSubtree(Database& database, const Subtree& subtree, const EventRange& window, EventBatches& events)
{
    // Each path is built on the way down from the folder's own, as '/a' || '/' || 'b' gives
    // '/a/b'. The filter on '' and '/' matches the cases in which Subtree::pathOf leaves out the
    // root. EventBatches needs the order by event ID to keep ties together.
    Query rows = database.query(R"(
WITH RECURSIVE sub(id, path) AS (
    SELECT ?3, ?4
    UNION ALL
    SELECT n.id, sub.path || '/' || n.name FROM nodes n JOIN sub ON n.parent = sub.id)
SELECT sub.path, e.event_id, e.kind, e.flags, e.file_id, e.observed_at, e.source
FROM sub JOIN events e ON e.path_id = sub.id
WHERE e.event_id > ?1 AND e.event_id <= ?2 AND sub.path NOT IN ('', '/')
ORDER BY e.event_id)");
    bindWindow(rows, window).bind(3, subtree.node()).bind(4, subtree.path());
    while (rows.step())
        events.add(eventAt(rows, 1, rows.string(0)));
}

void scanWindow(Database& database, Subtree& subtree, const EventRange& window, EventBatches& events)
{
    // Reads the window's events wherever they lie and leaves it to pathOf to turn away those
    // outside the folder, so the number of rows depends on the window and not on the folder.
    Query rows = database.query(R"(
SELECT e.path_id, n.parent, n.name, e.event_id, e.kind, e.flags, e.file_id, e.observed_at, e.source
FROM events e JOIN nodes n ON n.id = e.path_id
WHERE e.event_id > ?1 AND e.event_id <= ?2
ORDER BY e.event_id)");
    bindWindow(rows, window);
    while (rows.step()) {
        if (auto path = subtree.pathOf(rows.integer(0), rows.integer(1), rows.text(2)))
            events.add(eventAt(rows, 3, std::move(*path)));
    }
}

// MARK: Summaries

/// File IDs are unsigned: those with the highest bit, negative in SQL, are above the others.
constexpr std::string_view aggregates = R"(
    min(event_id) AS first, max(event_id) AS last,
    coalesce(min(CASE WHEN file_id >= 0 THEN file_id END), min(file_id)) AS lowest_file,
    coalesce(max(CASE WHEN file_id < 0 THEN file_id END), max(file_id)) AS highest_file,
    max(kind & 1) | max(kind & 2) | max(kind & 4) | max(kind & 8) |
    max(kind & 16) | max(kind & 32) | max(kind & 64) | max(kind & 128) AS kinds,
    min(CASE WHEN kind & 8 THEN event_id END) AS first_rename)";
// In the queries that use these columns, `a` holds the aggregates of a path, `f` its first event,
// `l` its last and `r` its first rename, null where there is none. summaryAt reads them by
// position, so both orders must match. The kinds are gathered bit by bit because max() over whole
// values would lose bits: for 1 and 8 it gives 8, while the parts combine to 9.
constexpr std::string_view summaryColumns =
    "a.first, f.kind, a.last, l.kind, l.observed_at, l.source, a.kinds, l.file_id, a.first_rename, r.file_id, "
    "a.lowest_file, a.highest_file";

/// `column` is the first of `summaryColumns`.
PathSummary summaryAt(const Query& row, int column, std::string path)
{
    // With stored file IDs 5 and -1, the aggregates give 5 as the lowest and -1 as the highest,
    // which optionalIDAt turns into 2^64 - 1.
    return {std::move(path), idAt(row, column), kindAt(row, column + 1), idAt(row, column + 2), kindAt(row, column + 3),
        {row.real(column + 4)}, sourceAt(row, column + 5), kindAt(row, column + 6), optionalIDAt(row, column + 7),
        optionalIDAt(row, column + 8), optionalIDAt(row, column + 9), optionalIDAt(row, column + 10),
        optionalIDAt(row, column + 11)};
}

void add(JournalStore::PathSummaries& summaries, PathSummary summary)
{
    // The summary goes in as a copy, so it is still whole if the path is already held and the two
    // must be merged. That happens when a path has events in several chunks or windows.
    const auto [held, isNew] = summaries.try_emplace(summary.path, summary);
    if (!isNew)
        held->second.absorb(summary);
}

} // namespace

// MARK: Counts

std::int64_t JournalStore::eventCount(const EventRange& window)
{
    if (window.isEmpty())
        return 0;
    const Guard guard = lock();
    return database_
        .integer("SELECT count(*) FROM events WHERE event_id > ?1 AND event_id <= ?2",
            storedBound(window.lowerExclusive), storedBound(window.upperInclusive))
        .value_or(0);
}

JournalStore::Count JournalStore::countEvents(const EventRange& window, std::int64_t limit)
{
    const Guard guard = lock();
    // The inner LIMIT ends the search early, so a true flag means "at least this many": with a
    // limit of 100, both 100 and 250 events give 100 and true.
    const std::int64_t count =
        database_
            .integer("SELECT count(*) FROM (SELECT 1 FROM events WHERE event_id > ?1 AND event_id <= ?2 LIMIT ?3)",
                storedBound(window.lowerExclusive), storedBound(window.upperInclusive), limit)
            .value_or(0);
    return {count, count >= limit};
}

std::optional<std::uint64_t> JournalStore::newestEventID()
{
    const Guard guard = lock();
    // max() over an empty table is null, which comes back as nothing and not as ID 0.
    const auto id = database_.integer("SELECT max(event_id) FROM events");
    return id ? std::optional(static_cast<std::uint64_t>(*id)) : std::nullopt;
}

// MARK: Events

std::vector<ChangeEvent> JournalStore::events(
    const std::string& path, std::uint64_t lowerExclusive, std::uint64_t upperInclusive)
{
    if (lowerExclusive >= upperInclusive)
        return {};
    const Guard guard = lock();
    // The lookup of the folder, the choice of a plan and the read itself all see the same state of
    // the journal.
    const ReadTransaction transaction(database_);
    return eventsUnder(guard, path, {lowerExclusive, upperInclusive});
}

std::optional<JournalSource::CoveredEvents> JournalStore::coveredEvents(
    const std::string& path, std::uint64_t lowerExclusive, const std::optional<std::string>& storeUUID)
{
    CoveredEvents covered;
    const std::optional<std::uint64_t> head = readCoveredEvents(
        path, lowerExclusive, storeUUID, [&](std::vector<ChangeEvent>& batch) { moveEvents(batch, covered.events); });
    // No head means no answer for this path and store, which differs from a head with an empty
    // list of events.
    if (!head)
        return std::nullopt;
    covered.head = *head;
    return covered;
}

std::optional<std::uint64_t> JournalStore::readCoveredEvents(const std::string& path, std::uint64_t lowerExclusive,
    const std::optional<std::string>& storeUUID, const TakeEvents& take)
{
    const Guard guard = lock();
    const ReadTransaction transaction(database_);
    std::vector<Coverage> rows = coverageRows(guard);
    // Only coverage of the same store counts; without a UUID, only rows that have none either.
    std::erase_if(rows, [&](const Coverage& row) { return row.storeUUID != storeUUID; });
    const std::optional<std::uint64_t> head = coverageForPath(rows, path, lowerExclusive);
    // The head and the events come from one transaction, so they fit together. A head equal to the
    // lower bound leaves nothing to read but is still returned. `take` runs while the lock is
    // held.
    if (head && *head > lowerExclusive)
        readEventsUnder(guard, path, {lowerExclusive, *head}, take);
    return head;
}

std::vector<ChangeEvent> JournalStore::eventsUnder(
    const Guard& guard, const std::string& folder, const EventRange& window, Plan plan)
{
    std::vector<ChangeEvent> events;
    readEventsUnder(
        guard, folder, window, [&](std::vector<ChangeEvent>& batch) { moveEvents(batch, events); }, plan);
    return events;
}

void JournalStore::readEventsUnder(
    const Guard& guard, const std::string& folder, const EventRange& window, const TakeEvents& take, Plan plan)
{
    guard.tree().checkGeneration();
    std::optional<Subtree> subtree = Subtree::find(guard.tree(), folder);
    // For an unknown folder `take` is not called at all.
    if (!subtree)
        return;
    if (plan == Plan::choose)
        plan = choosePlan(guard.database(), subtree->node(), window);
    EventBatches events(take);
    if (plan == Plan::subtreeWalk)
        walkSubtree(guard.database(), *subtree, window, events);
    else
        scanWindow(guard.database(), *subtree, window, events);
    // Hands on the last batch, which may be only partly filled; without this call its events would
    // be lost.
    events.finish();
}

std::vector<ChangeEvent> JournalStore::eventsOfPath(const std::string& path, const EventRange& window)
{
    const Guard guard = lock();
    const ReadTransaction transaction(database_);
    tree_.checkGeneration();
    const std::optional<PathTree::ID> node = tree_.nodeID(path);
    if (!node)
        return {};
    std::vector<ChangeEvent> events;
    Query rows = database_.query(concat("SELECT ", eventColumns,
        " FROM events WHERE path_id = ?3 AND event_id > ?1 AND event_id <= ?2 ORDER BY event_id"));
    bindWindow(rows, window).bind(3, *node);
    // Rows come oldest first, so a failure midway keeps the events up to that point. Errors from
    // preparing or binding the statement lie outside this block and reach the caller.
    try {
        while (rows.step())
            events.push_back(eventAt(rows, 0, path));
    } catch (const StoreError&) {
        // A shorter history is better to look at than none.
    }
    return events;
}

JournalStore::LastEvents JournalStore::lastEvents(const std::vector<EventLookup>& lookups)
{
    if (lookups.empty())
        return {};
    const Guard guard = lock();
    const ReadTransaction transaction(database_);
    tree_.checkGeneration();

    LastEvents found;
    // The keys point into the strings of `lookups`, which outlive the map. A path without a node
    // is remembered as well, so a repeated path asks the tree once.
    std::unordered_map<std::string_view, std::optional<PathTree::ID>> nodes;
    Query row = database_.query(concat("SELECT ", eventColumns,
        " FROM events WHERE path_id = ?3 AND event_id > ?1 AND event_id <= ?2 ORDER BY event_id DESC LIMIT 1"));
    for (const EventLookup& lookup : lookups) {
        if (lookup.window.isEmpty())
            continue;
        auto known = nodes.find(lookup.path);
        if (known == nodes.end())
            known = nodes.emplace(lookup.path, tree_.nodeID(lookup.path)).first;
        if (!known->second)
            continue;
        // One prepared statement serves all lookups. Its descending order with a limit of 1 yields
        // the newest event of the window, and a lookup without one gets no entry.
        bindWindow(row.again(), lookup.window).bind(3, *known->second);
        if (row.step())
            found.insert_or_assign(lookup, eventAt(row, 0, lookup.path));
    }
    return found;
}

std::optional<JournalStore::RenamePartner> JournalStore::renamePartner(
    std::uint64_t eventID, std::uint64_t fileID, std::uint64_t radius)
{
    // Both bounds are clamped before the arithmetic can wrap: event 100 with radius 250 starts at
    // 0, with radius 30 at 70. Upwards the radius is cut to the room left below EventRange::open.
    const std::uint64_t lowest = radius < eventID ? eventID - radius : 0;
    const std::uint64_t highest = eventID + std::min(radius, EventRange::open - eventID);
    const Guard guard = lock();
    const ReadTransaction transaction(database_);
    // Unlike in an EventRange, both bounds are included. Among renames with the same file ID the
    // nearest wins: for event 100, 101 is taken before 97.
    Query row = database_.query(R"(
SELECT event_id, path_id FROM events
WHERE event_id >= ?1 AND event_id <= ?2 AND event_id != ?3 AND file_id = ?4 AND (kind & 8) != 0
ORDER BY abs(event_id - ?3) LIMIT 1)");
    row.with(storedBound(lowest), storedBound(highest), storedBound(eventID), fileID);
    if (!row.step())
        return std::nullopt;
    return RenamePartner{idAt(row, 0), tree_.path(row.integer(1))};
}

// MARK: Summaries

JournalStore::FolderSummaries JournalStore::pathSummaries(const std::string& folder, const EventRange& window,
    std::uint64_t chunk, const std::function<bool(const PathSummary&)>& keeps,
    const std::function<bool(std::size_t)>& stops)
{
    FolderSummaries summaries;
    if (window.isEmpty())
        return summaries;
    const Guard guard = lock();
    const ReadTransaction transaction(database_);
    tree_.checkGeneration();
    std::optional<Subtree> subtree = Subtree::find(tree_, folder);
    if (!subtree)
        return summaries;

    // An open window is cut to the newest event, so the loop does not step through chunks past the
    // last row. An empty journal gives 0 and the loop does not run.
    const std::int64_t newest = database_.integer("SELECT max(event_id) FROM events").value_or(0);
    const std::uint64_t end =
        std::min(window.upperInclusive, static_cast<std::uint64_t>(std::max<std::int64_t>(newest, 0)));
    // Events are first reduced to one row per path, then the joins fetch the details of its first,
    // last and first rename event. They compare the path as well as the ID because several paths
    // may share an ID.
    Query rows = database_.query(
        concat("SELECT a.path_id, n.parent, n.name, ", summaryColumns, " FROM (SELECT path_id, ", aggregates, R"(
    FROM events WHERE event_id > ?1 AND event_id <= ?2 AND (flags & ?3) = 0 GROUP BY path_id) a
JOIN nodes n ON n.id = a.path_id
JOIN events f ON f.event_id = a.first AND f.path_id = a.path_id
JOIN events l ON l.event_id = a.last AND l.path_id = a.path_id
LEFT JOIN events r ON r.event_id = a.first_rename AND r.path_id = a.path_id)"));
    for (std::uint64_t from = window.lowerExclusive; from < end;) {
        // Comparing with end - from avoids an overflow in from + chunk, and a chunk of 0 reads
        // everything in one pass. From 0 to 1,000 with a chunk of 300, the steps end at 300, 600,
        // 900 and 1,000.
        const std::uint64_t to = chunk > 0 && chunk < end - from ? from + chunk : end;
        bindWindow(rows.again(), {from, to}).bind(3, PathSummary::excludedFlags);
        while (rows.step()) {
            auto path = subtree->pathOf(rows.integer(0), rows.integer(1), rows.text(2));
            if (!path)
                continue;
            PathSummary summary = summaryAt(rows, 3, std::move(*path));
            // `keeps` judges the summary of a single chunk, before it is merged with what earlier
            // chunks found for the path.
            if (!keeps || keeps(summary))
                add(summaries.paths, std::move(summary));
        }
        // Asked only after a whole chunk, so an early end leaves out later chunks but never part
        // of one.
        if (stops && stops(summaries.paths.size())) {
            summaries.isTruncated = true;
            break;
        }
        from = to;
    }
    return summaries;
}

JournalStore::PathSummaries JournalStore::summariesForPaths(
    const std::vector<std::string>& paths, const std::vector<EventRange>& windows)
{
    if (paths.empty() || windows.empty())
        return {};
    const Guard guard = lock();
    const ReadTransaction transaction(database_);
    tree_.checkGeneration();

    PathSummaries summaries;
    // Without GROUP BY the aggregates give a row even where nothing matched, with a null `first`.
    // The inner joins find no event for it and drop it, so step() returns false for a path without
    // events in the window.
    Query row = database_.query(concat("SELECT ", summaryColumns, " FROM (SELECT ", aggregates, R"(
    FROM events WHERE path_id = ?3 AND event_id > ?1 AND event_id <= ?2 AND (flags & ?4) = 0) a
JOIN events f ON f.event_id = a.first AND f.path_id = ?3
JOIN events l ON l.event_id = a.last AND l.path_id = ?3
LEFT JOIN events r ON r.event_id = a.first_rename AND r.path_id = ?3)"));
    for (const std::string& path : paths) {
        const std::optional<PathTree::ID> node = tree_.nodeID(path);
        if (!node)
            continue;
        for (const EventRange& window : windows) {
            if (window.isEmpty())
                continue;
            bindWindow(row.again(), window).bind(3, *node).bind(4, PathSummary::excludedFlags);
            if (row.step())
                add(summaries, summaryAt(row, 0, path));
        }
    }
    return summaries;
}

} // namespace corvane
