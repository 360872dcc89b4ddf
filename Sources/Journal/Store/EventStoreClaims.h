#pragma once

#include "Sources/Base/EventRange.h"
#include "Sources/Journal/Store/JournalMeta.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Which event IDs in the journal belong to which event store. A volume's new event store may number its events below
/// those of the one before, so that the two can be told apart only by what each has claimed. Everything runs in the
/// caller's transaction.
class EventStoreClaims {
public:
    explicit EventStoreClaims(const JournalStore::Guard& guard) : guard_(guard), database_(guard.database()) {}

    std::vector<std::string> retiredStoreList() const; // in the order in which they were retired
    JournalMeta::Spans retiredStoreSpans() const;
    void writeRetiredStores(const std::vector<std::string>& list, const JournalMeta::Spans& spans) const;

    /// The other event stores in coverage and holes, in order.
    std::vector<std::string> otherStores(const std::string& uuid) const;
    /// Whether both have recorded the same folder. Event stores that have not are of different volumes.
    bool sharesScope(const std::string& uuid, const std::string& other) const;

    struct Span {
        std::optional<std::uint64_t> lowest;
        std::optional<std::uint64_t> highest;
    };
    /// Of an event store's coverage and holes.
    Span storeSpan(const std::string& uuid) const;
    /// The highest ID that the current event store claims, its running recording and its gaps included.
    std::uint64_t claimedHead(const std::string& uuid) const;
    /// The newest event of its running recording below the first ID that another event store claims; 0 where none
    /// claims any.
    std::uint64_t openSegmentNewest(const std::string& uuid) const;
    /// Why the newest ID that the event service gives for the current event store can't be true.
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
