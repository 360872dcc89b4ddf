#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Browse/PendingSummary.h"
#include "Sources/Health/BackupLog.h"
#include "Sources/Health/BackupStall.h"
#include "Sources/Pipeline/PipelineStatus.h"
#include "Sources/WatchdogStatus/TimeMachineReading.h"
#include "Sources/WatchdogStatus/TrackingStatus.h"

#include <cstdint>
#include <optional>

namespace corvane {

/// All that the widget's contents are made from: the facts of one check.
struct WidgetInputs {
    TimeMachineReading timeMachine;
    std::optional<BackupStall> stall;
    platform::Time checkedAt;
    std::optional<PendingSummary> pending;
    std::optional<platform::Time> pendingConfirmedAt;
    std::optional<std::int64_t> riskCount; // documents whose last copy is at risk
    std::optional<platform::Time> riskCountedAt;
    std::optional<PipelineStatus> pipeline;
    std::optional<TrackingStatus::StoreProblem> storeProblem;
    BackupLog log;

    friend bool operator==(const WidgetInputs&, const WidgetInputs&) = default;
};

} // namespace corvane
