#pragma once

#include "Platform/Foundation/Time.h"

#include <optional>
#include <string>

namespace corvane {

/// A running backup that makes no progress.
struct BackupStall {
    platform::Time since; // when its progress last changed
    std::optional<std::string> phase;
    std::optional<std::string> destinationID;
    std::optional<double> stalledFor; // seconds

    friend bool operator==(const BackupStall&, const BackupStall&) = default;
};

} // namespace corvane
