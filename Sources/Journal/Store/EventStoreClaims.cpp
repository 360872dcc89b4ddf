/*
 * Works out which event IDs belong to which event store, from the rows of coverage and holes and
 * from the values in `meta`. `storeSpan` reduces a store's rows to a lowest and a highest ID, and
 * the other methods combine such spans with the open segment, the gaps and the retired spans.
 * Nothing is cached: each call reads the database again through the caller's guard, so the answers
 * fit together only within one transaction.
 */
#include "Sources/Journal/Store/EventStoreClaims.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Journal/Store/JournalMeta.h"

#include <algorithm>

namespace corvane {

using platform::concat;
using platform::Query;

namespace {

// SQLite's integers are signed, so IDs are cast back on reading. NULL stays distinct from ID 0.
std::optional<std::uint64_t> claimedIDAt(const Query& row, int column)
{
    return row.isNull(column) ? std::nullopt : std::optional(static_cast<std::uint64_t>(row.integer(column)));
}

} // namespace

std::vector<std::string> EventStoreClaims::retiredStoreList() const
{
    return JournalMeta::list(JournalStore::metaValue(guard_, JournalMeta::retiredStoresKey).value_or(""));
}

JournalMeta::Spans EventStoreClaims::retiredStoreSpans() const
{
    return JournalMeta::spans(JournalStore::metaValue(guard_, JournalMeta::retiredSpansKey).value_or(""));
}

void EventStoreClaims::writeRetiredStores(const std::vector<std::string>& list, const JournalMeta::Spans& spans) const
{
    // An unchanged value isn't written again. A missing key counts as "", so empty lists add no
    // rows.
    const auto write = [this](std::string_view key, const std::string& value) {
        if (JournalStore::metaValue(guard_, key).value_or("") != value)
            JournalStore::setMetaValue(guard_, key, value);
    };
    write(JournalMeta::retiredStoresKey, platform::join(list, ","));
    write(JournalMeta::retiredSpansKey, JournalMeta::text(spans));
}

std::vector<std::string> EventStoreClaims::otherStores(const std::string& uuid) const
{
    std::vector<std::string> stores;
    // UNION drops duplicates, so a store with rows in both tables is listed once. Rows without a
    // store are left out, as they can't be assigned to one.
    Query rows = database_.query(R"(
SELECT store_uuid FROM coverage WHERE store_uuid IS NOT NULL AND store_uuid != ?1
UNION SELECT store_uuid FROM holes WHERE store_uuid IS NOT NULL AND store_uuid != ?1
ORDER BY store_uuid)");
    rows.with(uuid);
    while (rows.step())
        stores.push_back(rows.string(0));
    return stores;
}

bool EventStoreClaims::sharesScope(const std::string& uuid, const std::string& other) const
{
    return database_
        .integer("SELECT 1 FROM coverage x JOIN coverage y ON x.scope = y.scope "
                 "WHERE x.store_uuid = ?1 AND y.store_uuid = ?2 LIMIT 1",
            uuid, other)
        .has_value();
}

EventStoreClaims::Span EventStoreClaims::storeSpan(const std::string& uuid) const
{
    // A hole without an end counts only up to the ID after its start, so that it doesn't claim
    // everything above. Coverage 10-20 and an open hole from 30 give 10 and 31. An aggregate query
    // answers with a row even if nothing matches; both ends are NULL then and the span has no
    // values.
    Query row = database_.query(R"(
SELECT min(lo), max(hi) FROM (
    SELECT from_id AS lo, to_id AS hi FROM coverage WHERE store_uuid = ?1
    UNION ALL SELECT from_id, coalesce(to_id, from_id + 1) FROM holes WHERE store_uuid = ?1))");
    row.with(uuid).step();
    return {claimedIDAt(row, 0), claimedIDAt(row, 1)};
}

std::uint64_t EventStoreClaims::claimedHead(const std::string& uuid) const
{
    std::uint64_t head = storeSpan(uuid).highest.value_or(0);
    // Takes the start of the open segment and both ends of each gap, but only from values that
    // carry this store's UUID. With coverage up to 45, "U|50" as open segment and "U|10-20" as
    // gaps, the head for U is 50.
    for (const char* key : {JournalMeta::openSegmentKey, JournalMeta::gapsKey}) {
        const auto claims = JournalMeta::payload(JournalStore::metaValue(guard_, key), uuid);
        for (const std::uint64_t id : JournalMeta::eventIDs(claims.value_or("")))
            head = std::max(head, id);
    }
    return head;
}

std::uint64_t EventStoreClaims::openSegmentNewest(const std::string& uuid) const
{
    const auto start =
        JournalMeta::eventID(JournalMeta::payload(JournalStore::metaValue(guard_, JournalMeta::openSegmentKey), uuid));
    if (!start)
        return 0;
    // The lowest claim of another store at or above the segment's start. With a start of 100 and
    // claims from 80, 150 and 300, it is 150; the 80 lies before the segment and says nothing
    // about where it ends.
    std::optional<std::uint64_t> bound;
    const auto claim = [&](std::uint64_t id) {
        if (id >= *start && id <= INT64_MAX)
            bound = std::min(id, bound.value_or(id));
    };
    for (const auto& [store, span] : retiredStoreSpans()) {
        if (store != uuid)
            claim(span.lowerExclusive);
    }
    for (const std::string& store : otherStores(uuid)) {
        if (const auto lowest = storeSpan(store).lowest)
            claim(*lowest);
    }
    if (!bound)
        return 0;
    // The upper comparison includes the bound because claims begin after their lower end: with a
    // bound of 150, event 150 still belongs to this segment.
    const auto newest = database_.integer("SELECT max(event_id) FROM events WHERE event_id > ?1 AND event_id <= ?2",
        storedBound(*start), storedBound(*bound));
    return static_cast<std::uint64_t>(std::max<std::int64_t>(newest.value_or(0), 0));
}

std::optional<std::string> EventStoreClaims::liveHeadProblem(std::uint64_t head, const std::string& uuid) const
{
    // Tested separately, since a store without claims has a head of 0 too and the comparison below
    // would let 0 pass. A head equal to the claims is plausible: nothing has happened since.
    if (head == 0)
        return "the live FSEvents head is 0 (fseventsd not reachable?)";
    const std::uint64_t claims = claimedHead(uuid);
    if (head < claims)
        return concat("the live FSEvents head ", head, " is below the current store's own claims (", claims, ")");
    return std::nullopt;
}

std::optional<EventStoreClaims::Events> EventStoreClaims::eventsAbove(std::uint64_t id) const
{
    Query row = database_.query("SELECT (SELECT min(event_id) FROM events WHERE event_id > ?1),"
                                " (SELECT max(event_id) FROM events WHERE event_id > ?1)"); // each a single seek
    row.with(storedBound(id)).step();
    const auto lowest = claimedIDAt(row, 0);
    // Both subqueries have the same condition, so if there is a lowest event there is a highest
    // one as well.
    return lowest ? std::optional(Events{*lowest, *claimedIDAt(row, 1)}) : std::nullopt;
}

std::optional<EventRange> EventStoreClaims::retiredSpan(
    const std::string& uuid, std::uint64_t floor, const std::optional<Events>& above) const
{
    // Starts inverted, and so empty, so that the first `include` sets both ends. If neither source
    // adds anything, the answer is nothing.
    EventRange span{EventRange::open, 0};
    const auto include = [&span](std::uint64_t lower, std::uint64_t upper) {
        span.lowerExclusive = std::min(span.lowerExclusive, lower);
        span.upperInclusive = std::max(span.upperInclusive, upper);
    };
    // The range excludes its lower end, so events 120 to 130 become 119-130.
    if (above)
        include(above->lowest - 1, above->highest);
    const Span claimed = storeSpan(uuid);
    // Only the part above `floor` counts. With a floor of 100, a claim of 80-150 adds 100-150;
    // together with the events 120 to 130 the result is 100-150.
    if (claimed.highest && *claimed.highest > floor)
        include(std::max(floor, claimed.lowest.value_or(0)), *claimed.highest);
    return span.isEmpty() ? std::nullopt : std::optional(span);
}

} // namespace corvane
