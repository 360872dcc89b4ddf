#pragma once

#include "Sources/Backups/TimeMachine/TMStatus.h"
#include "Sources/Journal/Recording/RecorderState.h"
#include "Sources/Pipeline/IndexRunnerState.h"
#include "Sources/Pipeline/RetentionRunnerState.h"
#include "Sources/Scanner/BackupScannerStatus.h"

#include <cstdint>
#include <optional>
#include <string>

namespace corvane {

/// What the engine tells the application about itself.
struct PipelineStatus {
    std::string storePath;
    std::optional<platform::Time> startedAt; // when this process began to record
    bool recorderLockHeld = false;
    bool recorderLockTried = false;
    RecorderState recorder;
    IndexRunnerState index;
    RetentionRunnerState retention;
    std::optional<std::string> lastError; // that was logged; a later success does not clear it
    std::optional<platform::Time> lastErrorAt;
    std::optional<std::uint64_t> catchUpFrom; // the event from which the launch catches up
    std::optional<platform::Time> catchUpFromBackup;
    std::optional<TMStatus> backup;
    std::optional<platform::Time> backupReadAt;
    std::optional<platform::Time> nextIndexCheck;
    std::optional<BackupScannerStatus> backupScan; // absent without a scanner
    std::optional<std::string> backupScanProblem;  // why there is no scanner, in English

    friend bool operator==(const PipelineStatus&, const PipelineStatus&) = default;
};

} // namespace corvane
