#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Base/EventRange.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// The times are in seconds.
struct RecorderConfiguration {
    std::vector<std::string> paths; // whose events are recorded, normalised
    double checkpointInterval = 600;
    double dropSettleDelay = 60; // between a break of the live stream and the end of its segment
    double gapRetryDelay = 600;
    std::int64_t gapAttempts = 3;   // for each gap and launch
    std::int64_t stuckLaunches = 3; // launches that break at the same place until a gap is stuck
    double gapReplayTimeout = 3600;
    double restartDelay = 300; // after a live stream that did not start
};

/// The fill that is running.
struct FillProgress {
    EventRange gap;
    platform::Time startedAt;
    std::int64_t events = 0;
    std::optional<std::uint64_t> highestID;
    std::int64_t attempt = 1;
    std::int64_t maxAttempts = 1;

    friend bool operator==(const FillProgress&, const FillProgress&) = default;
};

/// What the journal's recorder is doing.
struct RecorderState {
    bool recording = false;
    std::optional<std::uint64_t> segmentStart; // of the running segment, or of the one that did not start
    std::optional<platform::Time> segmentStartedAt;
    std::optional<platform::Time> lastCheckpoint; // when coverage was last written
    std::optional<std::uint64_t> coverageHead;    // every watched path is covered up to here, gaps apart

    // Since the start.
    std::int64_t events = 0;
    std::int64_t drops = 0;
    std::int64_t kernelDrops = 0; // among the drops
    std::int64_t failedBatches = 0;
    std::int64_t otherBreaks = 0;

    std::vector<EventRange> pendingGaps;
    std::optional<EventRange> fillingGap;
    std::optional<FillProgress> fill;
    bool fillsPending = false;           // a fill is running, or a gap has attempts left
    std::optional<EventRange> launchGap; // what happened between the last run and this one

    std::optional<std::string> lastGapFill; // how it ended
    std::optional<platform::Time> lastGapFillAt;
    std::optional<std::string> lastError;
    std::optional<platform::Time> notRecordingSince; // the live stream does not start
    std::optional<std::string> streamError;          // why

    friend bool operator==(const RecorderState&, const RecorderState&) = default;
};

} // namespace corvane
