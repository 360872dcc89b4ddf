#pragma once

#include "Platform/Foundation/Time.h"

#include <algorithm>
#include <cstdint>

namespace corvane {

/// The key under which the engine names a backup: its completion date in whole seconds since 1970, rounded down.
inline std::int64_t epochKey(platform::Time date) { return date.floorSeconds(); }

/// The seconds by which two sources may disagree about the date of one backup.
inline constexpr double sameBackupTolerance = 2;

/// Whether two keys are near enough to name one backup.
constexpr bool isSameBackup(std::int64_t a, std::int64_t b)
{
    const auto distance = static_cast<std::uint64_t>(std::max(a, b)) - static_cast<std::uint64_t>(std::min(a, b));
    return static_cast<double>(distance) <= sameBackupTolerance;
}

} // namespace corvane
