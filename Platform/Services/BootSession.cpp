/*
 * Reads the kernel's monotonic clock and boot ID; the ID is missing, not an error, when its file
 * can't be read.
 */
#include "Platform/Services/BootSession.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"

#include <ctime>

namespace platform {

double awakeTime()
{
    timespec time{};
    ::clock_gettime(CLOCK_MONOTONIC, &time);
    // 5 s and 250,000,000 ns give 5.25.
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

std::optional<std::string> bootSessionID()
{
    try {
        return trimmed(files::read("/proc/sys/kernel/random/boot_id", 64));
    } catch (const SystemError&) {
        return std::nullopt;
    }
}

} // namespace platform
