#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/TimeMachine/TMUtil.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace corvane {

/// What Time Machine is doing.
struct TMStatus {
    bool running = false;
    std::optional<std::string> backupPhase; // "Copying"
    std::optional<std::string> destinationID;
    std::optional<std::string> destinationMountPoint;
    std::optional<platform::Time> dateOfStateChange;
    std::optional<double> percent; // of the phase, 0 to 1
    std::optional<double> fractionOfProgressBar;
    std::optional<std::int64_t> bytes;
    std::optional<std::int64_t> files;

    /// How far the whole backup has come, from 0 to 1; nothing while that can't be told.
    std::optional<double> overallProgress() const;

    friend bool operator==(const TMStatus&, const TMStatus&) = default;
};

namespace TMUtil {

/// Throws the errors of `run` and of `parseStatus`.
TMStatus status(double timeout = defaultTimeout);
/// Throws `ParseError` and `platform::PropertyListError`.
TMStatus parseStatus(std::string_view bytes);

} // namespace TMUtil
} // namespace corvane
