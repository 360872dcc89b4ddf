#pragma once

#include "Sources/Backups/ChangeEvent.h"
#include "Sources/Index/BoundarySample.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

struct ChangeTime {
    platform::Time date;
    bool isApproximate = false; // placed between two samples, not observed

    friend bool operator==(const ChangeTime&, const ChangeTime&) = default;
};

/// Dates the events that were not recorded live, from the samples of the event position around them.
class EventTimeMap {
public:
    /// Events between samples that lie further apart have no time.
    static constexpr double maxGap = 600;

    EventTimeMap() = default;
    EventTimeMap(const std::vector<BoundarySample>& samples, const std::optional<std::string>& storeUUID);

    std::optional<ChangeTime> time(std::uint64_t eventID) const;
    /// An event that was recorded live keeps its observed time.
    std::optional<ChangeTime> changeTime(
        std::uint64_t eventID, platform::Time observedAt, ChangeEvent::Source source) const;
    std::optional<ChangeTime> changeTime(const ChangeEvent& event) const
    {
        return changeTime(event.eventID, event.observedAt, event.source);
    }

    /// The highest sampled event ID; 0 without samples.
    std::uint64_t newestEventID() const { return samples_.empty() ? 0 : samples_.back().id; }

    /// Differs when samples were added or dropped.
    using Signature = std::array<std::uint64_t, 3>;
    Signature signature() const;

private:
    struct Sample {
        std::uint64_t id;
        platform::Time at;
        friend auto operator<=>(const Sample&, const Sample&) = default;
    };
    std::vector<Sample> samples_; // ascending
};

} // namespace corvane
