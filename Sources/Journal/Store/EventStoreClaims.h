#pragma once

#include "Sources/Base/EventRange.h"
#include "Sources/Journal/Store/JournalMeta.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Which event IDs in the journal belong to which event store. A volume's new event store may reuse the previous
/// store's IDs, so the two can be distinguished only by the ranges that each has claimed as coverage or holes.
/// Everything runs in the caller's transaction.
class EventStoreClaims {
public:
    explicit EventStoreClaims(const JournalStore::Guard& guard) : guard_(guard), database_(guard.database()) {}

    std::vector<std::string> retiredStoreList() const; // in the order in which they were retired
    JournalMeta::Spans retiredStoreSpans() const;
    void writeRetiredStores(const std::vector<std::string>& list, const JournalMeta::Spans& spans) const;

    /// The other event stores in coverage and holes, in order.
    std::vector<std::string> otherStores(const std::string& uuid) const;
    /// Whether both event stores have recorded the same folder. If not, they belong to different volumes.
    bool sharesScope(const std::string& uuid, const std::string& other) const;

    struct Span {
        std::optional<std::uint64_t> lowest;
        std::optional<std::uint64_t> highest;
    };
    /// The span of an event store's coverage and holes.
    Span storeSpan(const std::string& uuid) const;
    /// The highest ID that the current event store claims, its running recording and its gaps included.
    std::uint64_t claimedHead(const std::string& uuid) const;
    /// The newest event of the store's open segment below the first ID that another event store claims; 0 if no other
    /// store claims any.
    std::uint64_t openSegmentNewest(const std::string& uuid) const;
    /// Why the event service's newest ID for the current event store is implausible; nothing if it is plausible.
    std::optional<std::string> liveHeadProblem(std::uint64_t head, const std::string& uuid) const;

    struct Events {
        std::uint64_t lowest;
        std::uint64_t highest;
    };
    std::optional<Events> eventsAbove(std::uint64_t id) const;
    /// Where a retired event store may have left something above `floor`; `above` are the events there.
    std::optional<EventRange> retiredSpan(
        const std::string& uuid, std::uint64_t floor, const std::optional<Events>& above) const;

private:
    const JournalStore::Guard& guard_;
    platform::Database& database_;
};

} // namespace corvane
