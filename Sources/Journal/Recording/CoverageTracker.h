#pragma once

#include "Sources/Backups/ChangeEvent.h"
#include "Sources/Base/EventRange.h"
#include "Sources/Journal/Recording/FSEventRecorder.h"

#include <cstdint>
#include <mutex>
#include <optional>
#include <vector>

namespace corvane {

/// Keeps the account of one delivery of events into the journal, live or replayed from the history: up to which event
/// ID the journal holds all of them, and what is missing after that. Safe to use from several threads.
class CoverageTracker {
public:
    enum class Delivery { live, history };

    struct Summary {
        std::int64_t drops = 0;
        std::int64_t failedBatches = 0;
        std::int64_t otherBreaks = 0;      // event IDs that wrapped, watched folders that moved
        std::optional<EventRange> covered; // the journal holds every event of it
        std::optional<EventRange> gap;     // may be missing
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

    /// The account up to `head`. The first call closes it; later ones answer the same.
    Summary finish(std::optional<std::uint64_t> head);

    /// Where the events begin that the first kernel drop has cost.
    std::optional<std::uint64_t> kernelHoleFrom() const;

    /// The last ID before `id` that can still be held; an `id` of 0 says that all after `start` is in doubt.
    static std::uint64_t positionBefore(std::uint64_t start, std::uint64_t id);

private:
    void markBroken(std::optional<std::uint64_t> id);
    void recordDrop(const FSEventRecorder::Notice& notice);

    const std::uint64_t start_;
    const Delivery delivery_;
    const std::optional<std::uint64_t> liveHead_;

    mutable std::mutex lock_;
    std::uint64_t lastStored_;
    std::optional<std::uint64_t> brokenAt_; // the delivery is whole up to here
    std::optional<std::uint64_t> kernelHoleFrom_;
    Summary counts_; // without its ranges
    std::optional<Summary> summary_;
};

} // namespace corvane
