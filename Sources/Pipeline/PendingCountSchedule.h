#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Pipeline/PipelineStatus.h"

#include <cstdint>
#include <optional>

namespace corvane {

/// When to count again what is not backed up yet, and which last copies are about to go. Both are long reads of the
/// store. Times are in seconds.
struct PendingCountSchedule {
    static constexpr double runningBackupFreshness = 150;
    static constexpr double riskCountMaxAge = 3600;

    /// What a count depends on.
    struct Key {
        std::optional<platform::Time> latestBackup;
        std::optional<platform::Time> indexedBackup;
        std::optional<platform::Time> indexRun;
        std::int64_t events = 0;
        std::int64_t drops = 0;
        std::optional<platform::Time> gapFill;

        static Key of(const PipelineStatus& status);
        bool backupsDiffer(const std::optional<Key>& last) const;

        friend bool operator==(const Key&, const Key&) = default;
    };

    struct Context {
        bool timeMachineReadable = true;
        bool windowOpen = false;
        std::optional<Key> lastKey;
        std::optional<platform::Time> lastCount; // when it ended
        double lastCost = 0;                     // how long it took
        bool shownMayBeIncomplete = false;
        bool overridesChanged = false; // of what is shown and hidden

        friend bool operator==(const Context&, const Context&) = default;
    };

    /// Why a count waits.
    enum class Reason {
        noPipeline,
        timeMachineUnreadable,
        backupRunning,
        windowOpen, // the open window does its own counting
        indexBusy,
        launchNotIndexed,
        unchanged,
        notDue,
    };
    /// The reason to wait; nothing means count now.
    static std::optional<Reason> decide(
        const std::optional<PipelineStatus>& status, const Context& context, platform::Time now);

    struct RiskCount {
        platform::Time at;
        std::optional<platform::Time> indexRun; // that it was made after

        friend bool operator==(const RiskCount&, const RiskCount&) = default;
    };
    static bool riskCountDue(const std::optional<RiskCount>& last, const std::optional<platform::Time>& indexRun,
        bool overridesChanged, platform::Time now);
};

} // namespace corvane
