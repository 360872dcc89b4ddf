#pragma once

#include "Sources/Backups/ChangeEvent.h"
#include "Sources/Base/EventRange.h"
#include "Sources/Base/JournalCoverage.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// How the change indexer reads the journal. A path stands for itself and all below it. Reads that fail throw.
class JournalSource {
public:
    struct CoveredEvents {
        std::vector<ChangeEvent> events;
        std::uint64_t head = 0; // the highest ID up to which nothing is missing

        friend bool operator==(const CoveredEvents&, const CoveredEvents&) = default;
    };

    virtual ~JournalSource() = default;

    /// The events with IDs above `lowerExclusive`, up to `upperInclusive`.
    virtual std::vector<ChangeEvent> events(
        const std::string& path, std::uint64_t lowerExclusive, std::uint64_t upperInclusive) = 0;

    virtual std::vector<JournalCoverage> coverageRows() = 0;

    /// The holes (permanently lost events) of this event store, or of all without a `storeUUID`. Never throws.
    virtual std::vector<EventRange> holes(const std::optional<std::string>& storeUUID) = 0;
    /// Like `holes`, but throws if they can't be read. Use it for decisions.
    virtual std::vector<EventRange> checkedHoles(const std::optional<std::string>& storeUUID)
    {
        return holes(storeUUID);
    }

    /// The events above `lowerExclusive`, as far as this event store's coverage of the path is contiguous; nothing if
    /// `lowerExclusive` is not covered. Events and head are consistent even during pruning.
    virtual std::optional<CoveredEvents> coveredEvents(
        const std::string& path, std::uint64_t lowerExclusive, const std::optional<std::string>& storeUUID);

    /// For `readCoveredEvents`, which streams the same events in batches of ascending IDs and returns the head. `take`
    /// must not use the journal.
    using TakeEvents = std::function<void(std::vector<ChangeEvent>& batch)>;
    virtual std::optional<std::uint64_t> readCoveredEvents(const std::string& path, std::uint64_t lowerExclusive,
        const std::optional<std::string>& storeUUID, const TakeEvents& take);
};

} // namespace corvane
