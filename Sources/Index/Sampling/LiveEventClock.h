#pragma once

#include "Sources/Index/Sampling/EventClock.h"

namespace corvane {

/// The event service's own clock.
class LiveEventClock final : public EventClock {
public:
    /// `volume`: any path on the volume.
    explicit LiveEventClock(std::string volume) : volume_(std::move(volume)) {}

    std::uint64_t currentEventID() const override;
    std::optional<std::string> storeUUID() const override;

private:
    const std::string volume_;
};

} // namespace corvane
