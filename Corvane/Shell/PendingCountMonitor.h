#pragma once

#include "Platform/Interface/Observed.h"
#include "Platform/Threads/RepeatingTimer.h"
#include "Platform/Threads/Task.h"
#include "Sources/Browse/PendingSummary.h"
#include "Sources/Browse/Risk/RiskListing.h"
#include "Sources/Pipeline/PendingCountSchedule.h"

#include <functional>
#include <memory>
#include <optional>

namespace corvane {

/// Keeps two costly numbers ready for the popover and the widget: what is not backed up yet, and how many documents
/// are about to lose their last copy. `PendingCountSchedule` decides when they are counted again; one count runs at a
/// time, on a thread of its own. Main thread only.
class PendingCountMonitor {
public:
    /// The store as one count reads it. Both functions block and may throw.
    struct Source {
        std::function<std::optional<PendingSummary>(const FolderOverrides&)> pendingSummary;
        std::function<RiskListing(const RiskQuery&)> lastCopyAtRisk;
    };
    enum class Count { pending, riskOnly };
    struct Inputs {
        /// Called on the count's thread; never fails. Empty where there is no store: nothing is ever counted.
        std::function<Source(Count)> openSource;
        std::function<std::optional<PipelineStatus>()> pipelineStatus;
        std::function<FolderOverrides()> overrides;
        platform::Clock now = platform::Time::now;
    };

    platform::Observed<std::optional<PendingSummary>> summary;     // absent after a count that failed
    platform::Observed<std::optional<platform::Time>> confirmedAt; // when `summary` was last known to hold
    platform::Observed<std::optional<std::int64_t>> riskCount;     // absent where it can't be told
    platform::Observed<std::optional<platform::Time>> riskCountedAt;

    bool timeMachineReadable = false; // written by `WatchdogModel` after each check
    bool windowOpen = false;          // written by the browser window's controller

    /// Ticks once a minute from now on.
    void start(Inputs inputs);
    /// Counts, confirms the last count or waits. Does nothing before `start` and while a count runs.
    void tick(platform::Time now);
    /// The user has changed which folders are shown: both counts are due.
    void noteOverridesChanged();

    bool isCounting() const { return counting_; }

private:
    using Key = PendingCountSchedule::Key;
    struct RiskResult;
    struct PendingResult;

    PendingCountSchedule::Context context() const;
    bool claimRiskCountIfDue(const Key& key);
    platform::Task<> countPending(Key key, FolderOverrides overrides, bool includesRisk);
    platform::Task<> countRisk(FolderOverrides overrides);
    void apply(const RiskResult& result);

    Inputs inputs_;
    bool counting_ = false;
    bool overridesChanged_ = false;     // since the last pending count began
    bool riskOverridesChanged_ = false; // since the last at-risk count began
    std::optional<Key> lastKey_;
    std::optional<platform::Time> lastCount_;
    double lastCost_ = 0;
    std::optional<platform::Time> riskIndexRun_; // the index run for which the last at-risk count began
    platform::RepeatingTimer timer_;
    platform::OwnedTasks tasks_;
};

} // namespace corvane
