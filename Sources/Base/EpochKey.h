#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>

namespace corvane {

/// The key under which the engine names a backup: its completion date in whole seconds since 1970, rounded down.
inline std::int64_t epochKey(platform::Time date) { return date.floorSeconds(); }

} // namespace corvane
