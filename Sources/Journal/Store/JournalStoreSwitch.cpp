/*
 * Makes another event store the current one and retires those it replaces. `switchStore` stores
 * the new UUID, picks the candidates, works out which event IDs each of them left behind, and
 * writes list and spans in one transaction under the lock. `retiredStores` later joins that list
 * and those spans again.
 */
#include "Sources/Journal/Store/EventStoreClaims.h"
#include "Sources/Journal/Store/JournalMeta.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <algorithm>

namespace corvane {

JournalStore::StoreSwitch JournalStore::switchStore(const std::string& currentUUID, std::uint64_t liveHead)
{
    const Guard guard = lock();
    const EventStoreClaims claims(guard);
    platform::Transaction transaction(database_);
    const std::optional<std::string> previous = metaValue(guard, JournalMeta::storeUUIDKey);
    // A missing UUID also differs, so the first call stores one too.
    if (previous != currentUUID)
        setMetaValue(guard, JournalMeta::storeUUIDKey, currentUUID);
    if (auto problem = claims.liveHeadProblem(liveHead, currentUUID)) {
        // The new UUID is kept even so, but nothing is retired and the last event ID stays.
        transaction.commit();
        return {{}, std::move(problem)};
    }

    // What lies above can't be the current store's.
    const std::uint64_t floor = std::max(liveHead, claims.openSegmentNewest(currentUUID));
    std::vector<std::string> retired = claims.retiredStoreList();
    JournalMeta::Spans spans = claims.retiredStoreSpans();

    std::vector<std::string> candidates;
    // The previous store is always a candidate; the others only if they share a scope with the
    // current one.
    if (previous && previous != currentUUID)
        candidates.push_back(*previous);
    for (const std::string& store : claims.otherStores(currentUUID)) {
        if (store != previous && claims.sharesScope(store, currentUUID))
            candidates.push_back(store);
    }

    // The volume may have gone back to an earlier store.
    std::erase(retired, currentUUID);
    spans.erase(currentUUID);

    StoreSwitch result;
    const auto above = claims.eventsAbove(floor);
    for (const std::string& store : candidates) {
        // A store that is already retired keeps its span and is not reported again. As the loop
        // adds to `retired`, this also skips a candidate named twice.
        if (std::ranges::find(retired, store) != retired.end())
            continue;
        const std::optional<EventRange> span = claims.retiredSpan(store, floor, above);
        retired.push_back(store);
        if (span)
            spans.insert_or_assign(store, *span);
        result.retired.push_back({store, span});
    }
    claims.writeRetiredStores(retired, spans);
    // With a floor of 500, a last event ID of 900 is removed and one of 450 stays. A missing one
    // counts as 0 and is never above the floor.
    if (JournalMeta::eventID(metaValue(guard, JournalMeta::lastEventIDKey)).value_or(0) > floor)
        database_.query("DELETE FROM meta WHERE key = ?1").with(JournalMeta::lastEventIDKey).run();
    transaction.commit();
    // Memory follows only after the commit, so a failed transaction leaves the resume point as it
    // was. An empty one never compares as greater.
    if (pendingResumePoint_ > floor)
        pendingResumePoint_.reset();
    return result;
}

std::vector<JournalStore::RetiredStore> JournalStore::retiredStores()
{
    const Guard guard = lock();
    const EventStoreClaims claims(guard);
    const JournalMeta::Spans spans = claims.retiredStoreSpans();
    std::vector<RetiredStore> stores;
    // The list decides: a listed store without a span is still answered, a span without a listed
    // store is not.
    for (const std::string& uuid : claims.retiredStoreList()) {
        const auto span = spans.find(uuid);
        stores.push_back({uuid, span == spans.end() ? std::nullopt : std::optional(span->second)});
    }
    return stores;
}

} // namespace corvane
