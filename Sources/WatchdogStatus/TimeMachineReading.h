#pragma once

#include "Sources/Backups/TMDestination.h"
#include "Sources/Backups/TimeMachine/TMDestinationInfo.h"
#include "Sources/Backups/TimeMachine/TMSchedule.h"
#include "Sources/Backups/TimeMachine/TMStatus.h"

#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// What one check found out about Time Machine.
struct TimeMachineReading {
    std::optional<std::vector<TMDestination>> destinations; // absent: its preferences could not be read
    std::optional<TMStatus> status;
    std::vector<TMDestinationInfo> infos;
    std::optional<TMSchedule> schedule;
    std::optional<bool> onBattery;
    std::vector<std::string> errors; // of the reads that failed

    bool isRunning() const { return status && status->running; }

    friend bool operator==(const TimeMachineReading&, const TimeMachineReading&) = default;
};

} // namespace corvane
