#pragma once

#include "Sources/Index/BoundarySample.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Sources/Pending/EventTimeMap.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

namespace corvane {

class ChangeIndexStore;

/// What dates changes: the recent boundary samples of the current event store, and the times already found for pairs of
/// a path and an event window. Safe to use from several threads.
///
/// Lock order: this cache's lock, then the change index's. Never call it inside a read transaction of the index.
class TimeCache {
public:
    /// The table of times is emptied as a whole before it would grow beyond this.
    static constexpr std::size_t capacity = 50'000;
    /// Samples further back than this from the newest one are dropped.
    static constexpr double sampleReach = 3 * platform::durations::day;

    /// An absent time: the lookup was made, and no time can be given.
    using Times =
        std::unordered_map<JournalStore::EventLookup, std::optional<ChangeTime>, JournalStore::EventLookupHash>;

    TimeCache(std::shared_ptr<ChangeIndexStore> store, platform::Clock clock)
        : store_(std::move(store)), clock_(std::move(clock))
    {}

    /// Reads the samples that are new since the last call; those below the event ID `floor` need not be kept. Never
    /// null. After a failed read it answers from the samples that it has.
    std::shared_ptr<const EventTimeMap> timeMap(const std::optional<std::string>& storeUUID, std::uint64_t floor);
    /// As the last `timeMap` left them, oldest first.
    std::vector<BoundarySample> samples() const;

    /// The remembered ones of these lookups.
    Times times(const std::vector<JournalStore::EventLookup>& lookups) const;
    void remember(const Times& found);

private:
    bool readNewSamples();
    bool trimSamples(std::uint64_t floor);

    const std::shared_ptr<ChangeIndexStore> store_;
    const platform::Clock clock_;

    mutable std::mutex lock_; // guards what follows
    Times times_;
    std::vector<BoundarySample> samples_;
    std::optional<std::string> samplesStore_;
    std::optional<platform::Time> readUpTo_; // the newest sample read, of any event store; absent: read all again
    std::shared_ptr<const EventTimeMap> map_;
};

} // namespace corvane
