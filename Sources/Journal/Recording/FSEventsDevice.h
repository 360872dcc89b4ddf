#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>
#include <optional>
#include <string>

namespace corvane {

/// What the event service knows of a volume.
struct FSEventsDevice {
    /// The device of the item at `path`; nothing where there is none.
    static std::optional<std::uint64_t> deviceID(const std::string& path);
    /// 36 characters, upper case. Event IDs of volumes or times with different UUIDs can't be compared.
    static std::optional<std::string> storeUUID(std::uint64_t device);
    static std::uint64_t lastEventID(std::uint64_t device, platform::Time before);
};

} // namespace corvane
