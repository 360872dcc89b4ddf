#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>
#include <string>

namespace corvane {

/// The event position (the newest event ID) at one moment.
struct BoundarySample {
    platform::Time at;
    std::uint64_t eventID = 0;
    std::string storeUUID;
    bool backupRunning = false;

    friend bool operator==(const BoundarySample&, const BoundarySample&) = default;
};

} // namespace corvane
