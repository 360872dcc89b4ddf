#pragma once

#include "Platform/Services/KernelNotices.h"

#include <optional>
#include <string>

namespace platform {

enum class PowerSource { mains, battery };

/// The current power source, from sysfs; absent if sysfs can't be read. A machine without a battery runs on mains.
/// Cheap enough to call often.
std::optional<PowerSource> providingPowerSource(const std::string& supplies = "/sys/class/power_supply");

/// Calls `changed`, on a thread of its own, whenever the power source may have changed, until it is destroyed.
class PowerSourceWatch {
public:
    explicit PowerSourceWatch(Action changed);

    /// False if the kernel's uevents aren't available; the caller then has to poll.
    bool isWatching() const { return notices_.isWatching(); }

private:
    KernelNotices notices_;
};

} // namespace platform
