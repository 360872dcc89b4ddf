#pragma once

#include "Platform/Services/KernelNotices.h"

#include <optional>
#include <string>

namespace platform {

enum class PowerSource { mains, battery };

/// What the machine runs on; nothing where the system doesn't tell. A machine without a battery runs on mains. Cheap
/// enough to be asked often.
std::optional<PowerSource> providingPowerSource(const std::string& supplies = "/sys/class/power_supply");

/// Calls `changed`, on a thread of its own, whenever the answer may have changed, until it is destroyed.
class PowerSourceWatch {
public:
    explicit PowerSourceWatch(Action changed);

    /// False where the system gives no notices: the answer has to be asked for again now and then.
    bool isWatching() const { return notices_.isWatching(); }

private:
    KernelNotices notices_;
};

} // namespace platform
