#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>
#include <optional>
#include <set>
#include <string>

namespace corvane {

/// How the deletion of what the journal no longer needs went.
struct RetentionRunnerState {
    std::optional<platform::Time> lastRun; // that deleted or failed
    std::optional<std::string> lastSummary;
    std::optional<std::string> lastError; // of the last run
    std::optional<platform::Time> lastBackupsCleanup;
    std::optional<std::set<std::int64_t>> lastBackupsCleanupListed; // the backups that counted as listed then

    friend bool operator==(const RetentionRunnerState&, const RetentionRunnerState&) = default;
};

} // namespace corvane
