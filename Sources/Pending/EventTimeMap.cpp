/*
 * Estimates when an event happened by linear interpolation between the two samples whose IDs
 * enclose it. The constructor keeps one store's samples and sorts them by ID, which the binary
 * search in `time` and the ends read by `signature` rely on.
 */
#include "Sources/Pending/EventTimeMap.h"

#include <algorithm>

namespace corvane {

EventTimeMap::EventTimeMap(const std::vector<BoundarySample>& samples, const std::optional<std::string>& storeUUID)
{
    for (const BoundarySample& sample : samples) {
        if (storeUUID && sample.storeUUID == *storeUUID)
            samples_.push_back({sample.eventID, sample.at});
    }
    std::sort(samples_.begin(), samples_.end());
}

std::optional<ChangeTime> EventTimeMap::time(std::uint64_t eventID) const
{
    const auto after = std::lower_bound(samples_.begin(), samples_.end(), eventID,
        [](const Sample& sample, std::uint64_t id) { return sample.id < id; });
    // An ID up to the first sample's or above the last one's is not enclosed.
    if (after == samples_.begin() || after == samples_.end())
        return std::nullopt;
    const Sample& before = *(after - 1);
    const double gap = after->at - before.at;
    // Written so that NaN fails as well.
    if (!(gap >= 0 && gap <= maxGap))
        return std::nullopt;
    // The divisor is never 0, as `before.id` < `eventID` <= `after->id`. With IDs 100 and 200
    // sampled 60 seconds apart, ID 150 falls 30 seconds after the first.
    const double share = static_cast<double>(eventID - before.id) / static_cast<double>(after->id - before.id);
    return ChangeTime{before.at + gap * share, true};
}

std::optional<ChangeTime> EventTimeMap::changeTime(
    std::uint64_t eventID, platform::Time observedAt, ChangeEvent::Source source) const
{
    return source == ChangeEvent::Source::history ? time(eventID) : ChangeTime{observedAt, false};
}

EventTimeMap::Signature EventTimeMap::signature() const
{
    if (samples_.empty())
        return {};
    return {samples_.size(), samples_.back().id, samples_.front().id};
}

} // namespace corvane
