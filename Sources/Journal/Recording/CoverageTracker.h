#pragma once

#include "Sources/Backups/ChangeEvent.h"
#include "Sources/Base/EventRange.h"
#include "Sources/Journal/Recording/FSEventRecorder.h"

#include <cstdint>
#include <mutex>
#include <optional>
#include <vector>

namespace corvane {

/// Tracks the completeness of one delivery of events into the journal, live or replayed: up to which event ID the
/// journal has every event, and which range may be missing after that. Thread-safe.
class CoverageTracker {
public:
    enum class Delivery { live, history };

    struct Summary {
        std::int64_t drops = 0;
        std::int64_t failedBatches = 0;
        std::int64_t otherBreaks = 0;      // event IDs that wrapped, watched folders that moved
        std::optional<EventRange> covered; // the journal holds every event of it
        std::optional<EventRange> gap;     // its events may be missing
        std::optional<std::uint64_t> lowestDrop;
        std::int64_t kernelDrops = 0; // among the drops: lost for good
        std::optional<std::uint64_t> lowestKernelDrop;
        std::optional<std::uint64_t> lowestMarkerInHistory; // a replay's lowest drop below the live head

        bool isClean() const { return drops == 0 && failedBatches == 0 && otherBreaks == 0; }

        friend bool operator==(const Summary&, const Summary&) = default;
    };

    /// For the events above `start`. `liveHead`: the newest event when a replay began.
    explicit CoverageTracker(
        std::uint64_t start, Delivery delivery = Delivery::live, std::optional<std::uint64_t> liveHead = std::nullopt)
        : start_(start), delivery_(delivery), liveHead_(liveHead), lastStored_(start)
    {}

    void recordStored(const std::vector<ChangeEvent>& batch);
    void recordFailedBatch(const std::vector<ChangeEvent>& batch);
    void recordNotice(const FSEventRecorder::Notice& notice);

    /// The summary up to `head`. The first call ends the tracking; later calls return the same summary.
    Summary finish(std::optional<std::uint64_t> head);

    /// The start of the hole that the first kernel drop caused.
    std::optional<std::uint64_t> kernelHoleFrom() const;

    /// The last ID before `id` that can still count as covered. An `id` of 0 puts everything after `start` in doubt.
    static std::uint64_t positionBefore(std::uint64_t start, std::uint64_t id);

private:
    void markBroken(std::optional<std::uint64_t> id);
    void recordDrop(const FSEventRecorder::Notice& notice);

    const std::uint64_t start_;
    const Delivery delivery_;
    const std::optional<std::uint64_t> liveHead_;

    mutable std::mutex lock_;
    std::uint64_t lastStored_;
    std::optional<std::uint64_t> brokenAt_; // the delivery is complete up to here
    std::optional<std::uint64_t> kernelHoleFrom_;
    Summary counts_; // without its ranges
    std::optional<Summary> summary_;
};

} // namespace corvane
