#include "Sources/StoreBrowser/TimeCache.h"

#include "Sources/Index/Store/ChangeIndexStore.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace corvane {

std::shared_ptr<const EventTimeMap> TimeCache::timeMap(const std::optional<std::string>& storeUUID, std::uint64_t floor)
{
    if (!storeUUID)
        return std::make_shared<const EventTimeMap>();
    const std::lock_guard guard(lock_);
    if (samplesStore_ != storeUUID) {
        samplesStore_ = storeUUID;
        samples_.clear();
        readUpTo_.reset();
        map_.reset();
    }
    const bool hasNewSamples = readNewSamples();
    if (trimSamples(floor) || hasNewSamples || !map_)
        map_ = std::make_shared<const EventTimeMap>(samples_, storeUUID);
    return map_;
}

/// Answers whether the samples changed.
bool TimeCache::readNewSamples()
{
    constexpr double farFuture = std::numeric_limits<double>::max();

    // After the clock was set back, new samples sort before those already read. Until it has caught up, and once more
    // after that, all samples are read again.
    if (readUpTo_ && clock_() < *readUpTo_)
        readUpTo_.reset();
    const platform::Time from =
        readUpTo_ ? platform::Time{std::nextafter(readUpTo_->seconds, farFuture)} : platform::Time::distantPast();
    std::vector<BoundarySample> read;
    try {
        read = store_->checkedSamples(from, {farFuture});
    } catch (const platform::DatabaseError&) {
        return false;
    }
    bool hasChanged = !readUpTo_ && !samples_.empty();
    if (!readUpTo_)
        samples_.clear();
    if (!read.empty())
        readUpTo_ = read.back().at <= clock_() ? std::optional(read.back().at) : std::nullopt;

    for (BoundarySample& sample : read) {
        if (sample.storeUUID != samplesStore_)
            continue;
        // A run of equal samples shrinks to its first and its latest one.
        const auto isEqual = [&](const BoundarySample& other) {
            return other.eventID == sample.eventID && other.backupRunning == sample.backupRunning;
        };
        if (samples_.size() >= 2 && std::all_of(samples_.end() - 2, samples_.end(), isEqual))
            samples_.pop_back();
        samples_.push_back(std::move(sample));
        hasChanged = true;
    }
    return hasChanged;
}

/// The newest sample that is out of reach stays, as the lower end for interpolation. Answers whether any was dropped.
bool TimeCache::trimSamples(std::uint64_t floor)
{
    if (samples_.empty())
        return false;
    const platform::Time cutoff = samples_.back().at - sampleReach;
    const auto anchor = std::find_if(samples_.rbegin(), samples_.rend(),
        [&](const BoundarySample& sample) { return sample.eventID < floor || sample.at < cutoff; });
    if (std::distance(anchor, samples_.rend()) < 2)
        return false;
    samples_.erase(samples_.begin(), std::prev(anchor.base()));
    return true;
}

std::vector<BoundarySample> TimeCache::samples() const
{
    const std::lock_guard guard(lock_);
    return samples_;
}

TimeCache::Times TimeCache::times(const std::vector<JournalStore::EventLookup>& lookups) const
{
    Times known;
    const std::lock_guard guard(lock_);
    for (const JournalStore::EventLookup& lookup : lookups) {
        if (const auto found = times_.find(lookup); found != times_.end())
            known.insert(*found);
    }
    return known;
}

void TimeCache::remember(const Times& found)
{
    const std::lock_guard guard(lock_);
    if (times_.size() + found.size() > capacity)
        times_.clear();
    for (const auto& [lookup, time] : found)
        times_.insert_or_assign(lookup, time);
}

} // namespace corvane
