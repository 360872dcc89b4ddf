#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace corvane {

/// Where a volume's event stream stands now. Calls may come from any thread.
class EventClock {
public:
    virtual ~EventClock() = default;

    virtual std::uint64_t currentEventID() const = 0;
    /// Names the event store that the IDs belong to; nothing where it can't be told.
    virtual std::optional<std::string> storeUUID() const = 0;
};

} // namespace corvane
