/*
 * Reads the system's wall clock, with the nanoseconds as a fraction of a second.
 */
#include "Platform/Foundation/Time.h"

#include <ctime>

namespace platform {

Time Time::now()
{
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    return {static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) / 1e9};
}

} // namespace platform
