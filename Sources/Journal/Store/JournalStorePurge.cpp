/*
 * Finds and deletes what earlier event stores left above the current one's newest event.
 * `PurgePlan` sorts the other stores, sets a floor below which everything stays, and joins the
 * leftovers above it into one range. `purge` then records the affected stores as retired, deletes
 * the range batch by batch, and lets `finishPurge` remove the remaining claims. The current store
 * may go on recording between batches, so every step works out the floor again within its own
 * transaction.
 */
#include "Platform/Foundation/Text.h"
#include "Sources/Journal/Store/EventStoreClaims.h"
#include "Sources/Journal/Store/JournalMeta.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <algorithm>
#include <set>

namespace corvane {

using platform::concat;
using platform::Database;
using platform::join;
using platform::Transaction;

namespace {

// Counts by ID alone, whichever event store an event came from. This is why the floor has to
// separate the stores.
std::int64_t eventsIn(Database& database, const EventRange& range)
{
    return database
        .integer("SELECT count(*) FROM events WHERE event_id > ?1 AND event_id <= ?2",
            storedBound(range.lowerExclusive), storedBound(range.upperInclusive))
        .value_or(0);
}

/// Tells what other event stores left from what belongs to the current one. IDs up to the `floor` count as the current
/// one's: up to its newest event, and to what its running recording has stored.
class PurgePlan {
public:
    PurgePlan(const JournalStore::Guard& guard, const std::string& currentUUID, std::uint64_t liveHead)
        : claims_(guard), database_(guard.database()), current_(currentUUID), head_(liveHead)
    {}

    // Call it once: the result is moved out. The early returns leave `stores` empty, which makes
    // `JournalStore::purge` stop after the plan, with the notes as explanation.
    RetiredStorePurge make(bool withCounts)
    {
        sortStores();
        if (retired_.empty() && spans_.empty() && known_.empty()) {
            noteUnexplainedEvents();
            return std::move(purge_);
        }
        if (const auto problem = claims_.liveHeadProblem(head_, current_)) {
            purge_.note(*problem + ": nothing is purged");
            return std::move(purge_);
        }
        if (!foreign_.empty()) {
            purge_.note(concat("coverage of FSEvents store(s) ", join(foreign_, ", "),
                " of another volume: events above the live head may be theirs, so nothing is purged"));
            return std::move(purge_);
        }
        findFloor();
        findRange();
        if (withCounts)
            count();
        return std::move(purge_);
    }

private:
    void sortStores()
    {
        retired_ = claims_.retiredStoreList();
        // A volume can return to a store that was retired before. What is now current must not be
        // purged.
        std::erase(retired_, current_);
        spans_ = claims_.retiredStoreSpans();
        spans_.erase(current_);
        for (const std::string& store : claims_.otherStores(current_)) {
            // One sign is enough to tie a store to this volume. A store without any becomes
            // foreign, and a single foreign one blocks the plan.
            const bool isKnown = std::ranges::find(retired_, store) != retired_.end() || spans_.contains(store) ||
                                 claims_.sharesScope(store, current_);
            (isKnown ? known_ : foreign_).push_back(store);
        }
    }

    void noteUnexplainedEvents()
    {
        if (const auto above = claims_.eventsAbove(head_))
            purge_.note(concat(eventsIn(database_, {head_, EventRange::open}), " event(s) above the live head ", head_,
                " (up to ", above->highest, "), but no other FSEvents store of this volume is recorded: kept"));
    }

    void findFloor()
    {
        const std::uint64_t newest = claims_.openSegmentNewest(current_);
        // With a live head of 1000 and an open segment that stored up to 1040, the floor is 1040,
        // and events 1001 to 1040 stay.
        floor_ = std::max(head_, newest);
        if (head_ < newest)
            purge_.note(concat(eventsIn(database_, {head_, newest}), " event(s) above the live head ", head_,
                ", up to the newest the current store's open segment stored (", newest,
                "), are taken as its own and stay"));
    }

    void findRange()
    {
        // The set merges stores known by their claims with those known only by a recorded span, so
        // that each is examined once.
        std::set<std::string> candidates(known_.begin(), known_.end());
        for (const auto& [store, span] : spans_)
            candidates.insert(store);
        std::vector<std::string> unclear;
        for (const std::string& store : candidates) {
            if (!includeClaims(store))
                unclear.push_back(store);
        }
        if (const auto above = claims_.eventsAbove(floor_)) {
            // The lower end is exclusive, hence the 1: events 1500 to 1800 give (1499, 1800]. They
            // are included even if no claim covers them.
            include({above->lowest - 1, above->highest});
            // No store's own claims led here, but the list must not stay empty, or `purge` would
            // leave these events alone.
            if (purge_.stores.empty())
                purge_.stores = retired_.empty() ? known_ : retired_;
        }
        if (!unclear.empty())
            purge_.note(concat("what FSEvents store(s) ", join(unclear, ", "), " left at or below the live head ",
                floor_, " can't be told from the current store's and stays"));
        if (!range_.isEmpty())
            purge_.range = range_;
    }

    /// Answers whether all of the store's claims lie on one side of the floor.
    bool includeClaims(const std::string& store)
    {
        bool isClear = true;
        const EventStoreClaims::Span claimed = claims_.storeSpan(store);
        // A store without claims has no highest ID, and an empty optional is never greater than
        // the floor.
        const bool isAbove = claimed.highest > floor_;
        if (isAbove) {
            // The lowest claim is an exclusive end, so one equal to the floor still lies wholly
            // above it. With the floor at 1000, claims on (900, 1300] are unclear, and only (1000,
            // 1300] is included.
            isClear = claimed.lowest >= floor_;
            include({std::max(floor_, claimed.lowest.value_or(0)), *claimed.highest});
        }
        const auto span = spans_.find(store);
        if (span != spans_.end() && span->second.upperInclusive > floor_) {
            isClear = isClear && span->second.lowerExclusive >= floor_;
            include({std::max(floor_, span->second.lowerExclusive), span->second.upperInclusive});
        }
        // A store with a span is listed even if the span ends below the floor, so that the purge
        // runs through to `finishPurge`, which clears the spans.
        if (isAbove || span != spans_.end())
            purge_.stores.push_back(store);
        return isClear;
    }

    // Keeps one range that also spans the gaps: (1100, 1200] and (1500, 1800] become (1100, 1800].
    // No caller passes a lower end below the floor, so the gaps hold nothing that has to stay.
    void include(const EventRange& range)
    {
        range_.lowerExclusive = std::min(range_.lowerExclusive, range.lowerExclusive);
        range_.upperInclusive = std::max(range_.upperInclusive, range.upperInclusive);
    }

    void count()
    {
        const std::int64_t floor = storedBound(floor_);
        const auto rows = [&](const char* query) { return database_.integer(query, current_, floor).value_or(0); };
        if (purge_.range)
            purge_.events = eventsIn(database_, *purge_.range);
        // `IS NOT` also matches rows without a store, which `!=` would miss. Holes without a
        // store, by contrast, are left out below and stay.
        purge_.coverageRows = rows("SELECT count(*) FROM coverage WHERE store_uuid IS NOT ?1 AND to_id > ?2");
        purge_.holes =
            rows("SELECT count(*) FROM holes WHERE store_uuid IS NOT NULL AND store_uuid != ?1 AND from_id > ?2");
        // Using `?2` alone still gives the statement two parameters, so the UUID can be bound here
        // as well.
        purge_.prunedLogRows = rows("SELECT count(*) FROM pruned WHERE from_id >= ?2");
    }

    const EventStoreClaims claims_;
    Database& database_;
    // Only referred to, like the database: the caller's string and guard must outlive the plan.
    const std::string& current_;
    const std::uint64_t head_;

    std::vector<std::string> retired_;
    JournalMeta::Spans spans_;
    std::vector<std::string> known_;   // other event stores of this volume
    std::vector<std::string> foreign_; // and of other volumes
    std::uint64_t floor_ = 0;
    // Neutral start for the minimum and maximum in `include`. The range stays empty until
    // something is included.
    EventRange range_{EventRange::open, 0};
    RetiredStorePurge purge_;
};

/// The floor as it is now. Without a head that can be true there is none, and the purge says that it stopped.
std::optional<std::uint64_t> currentFloor(
    const EventStoreClaims& claims, const std::string& currentUUID, std::uint64_t head, RetiredStorePurge& purge)
{
    if (const auto problem = claims.liveHeadProblem(head, currentUUID)) {
        purge.note(*problem + ": the purge stopped, the rest is kept");
        return std::nullopt;
    }
    return std::max(head, claims.openSegmentNewest(currentUUID));
}

/// So that a purge that stops goes on with the same stores.
void markRetired(const JournalStore::Guard& guard, const std::vector<std::string>& stores)
{
    const EventStoreClaims claims(guard);
    Transaction transaction(guard.database());
    std::vector<std::string> retired = claims.retiredStoreList();
    for (const std::string& store : stores) {
        if (std::ranges::find(retired, store) == retired.end())
            retired.push_back(store);
    }
    // The spans are written back unchanged, since they still mark leftovers until the purge is
    // finished.
    claims.writeRetiredStores(retired, claims.retiredStoreSpans());
    transaction.commit();
}

/// Removes the claims of other event stores above the floor.
void finishPurge(const JournalStore::Guard& guard, const std::string& currentUUID,
    const std::function<std::uint64_t()>& liveHead, RetiredStorePurge& purge)
{
    Database& database = guard.database();
    const EventStoreClaims claims(guard);
    Transaction transaction(database);
    // The head is asked for inside the transaction, so that all the statements below use the same
    // floor. Returning without one commits nothing.
    const auto floor = currentFloor(claims, currentUUID, liveHead(), purge);
    if (!floor)
        return;
    const auto remove = [&](const char* statement) {
        database.query(statement).with(currentUUID, storedBound(*floor)).run();
        return database.changes();
    };
    const std::int64_t coverageRows = remove("DELETE FROM coverage WHERE store_uuid IS NOT ?1 AND from_id >= ?2");
    const std::int64_t holes =
        remove("DELETE FROM holes WHERE store_uuid IS NOT NULL AND store_uuid != ?1 AND from_id > ?2");
    // Where the current store gets to later, the old one's deletions say nothing.
    const std::int64_t prunedLogRows = remove("DELETE FROM pruned WHERE from_id >= ?2");
    // Such a resume point can't be the current store's. With the floor at 1000, a stored 5000 is
    // removed, not lowered.
    if (JournalMeta::eventID(JournalStore::metaValue(guard, JournalMeta::lastEventIDKey)).value_or(0) > *floor)
        database.query("DELETE FROM meta WHERE key = ?1").with(JournalMeta::lastEventIDKey).run();
    // Only the spans go, as nothing is left in them. The list stays, so that the stores are still
    // known as retired.
    claims.writeRetiredStores(claims.retiredStoreList(), {});
    transaction.commit();
    purge.coverageRows += coverageRows;
    purge.holes += holes;
    purge.prunedLogRows += prunedLogRows;
    ++purge.transactions;
}

} // namespace

RetiredStorePurge JournalStore::planRetiredStorePurge(
    const std::string& currentUUID, std::uint64_t liveHead, bool withCounts)
{
    const Guard guard = lock();
    // The plan takes many queries. One read transaction lets them all see the same state, even if
    // another connection writes meanwhile.
    const platform::ReadTransaction transaction(database_);
    return planRetiredStorePurge(guard, currentUUID, liveHead, withCounts);
}

RetiredStorePurge JournalStore::planRetiredStorePurge(
    const Guard& guard, const std::string& currentUUID, std::uint64_t liveHead, bool withCounts)
{
    return PurgePlan(guard, currentUUID, liveHead).make(withCounts);
}

RetiredStorePurge JournalStore::purge(
    const std::string& currentUUID, const std::function<std::uint64_t()>& liveHead, const Batches& batches)
{
    // Planned without counts, because the figures are added up from zero as the work is done.
    // `liveHead` runs here before the mutex is taken, but under it later on, so it must not call
    // operations that lock this store.
    RetiredStorePurge purge = planRetiredStorePurge(currentUUID, liveHead(), false);
    if (purge.stores.empty())
        return purge;
    // The temporary guard is released at the end of the statement. The loop below has to take the
    // mutex itself.
    markRetired(lock(), purge.stores);
    for (EventRange rest = purge.range.value_or(EventRange()); !rest.isEmpty();) {
        if (purge.transactions > 0)
            batches.rest();
        const Guard guard = lock();
        Transaction transaction(database_);
        const auto floor = currentFloor(EventStoreClaims(guard), currentUUID, liveHead(), purge);
        // Earlier batches stay deleted. The spans are still recorded, so a later purge can go on
        // from there.
        if (!floor)
            return purge;
        // If the floor rises to 1200 while (1000, 1800] is left, events 1001 to 1200 stay and the
        // work goes on with (1200, 1800]. If it passes 1800, nothing is left to delete and only
        // `finishPurge` follows.
        if (rest.lowerExclusive < *floor) {
            const std::int64_t passed =
                eventsIn(database_, {rest.lowerExclusive, std::min(*floor, rest.upperInclusive)});
            if (passed > 0)
                purge.note(concat("the current store's live head passed ", passed,
                    " event(s) of the range during the purge (up to ", *floor, "): they stay"));
            rest.lowerExclusive = *floor;
            if (rest.isEmpty())
                break;
        }
        const std::uint64_t end = batchEnd(guard, rest, batches.size);
        // Unlike `deleteRange`, this writes no prune log: the current store may reach these IDs
        // later, and its coverage there must not be cut.
        const DeleteResult deleted = deleteEvents(guard, {rest.lowerExclusive, end});
        transaction.commit();
        purge.events += deleted.events;
        purge.coverageRows += deleted.coverageRowsDeleted;
        ++purge.transactions;
        rest.lowerExclusive = end;
    }
    finishPurge(lock(), currentUUID, liveHead, purge);
    return purge;
}

} // namespace corvane
