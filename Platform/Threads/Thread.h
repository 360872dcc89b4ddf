#pragma once

#include "Platform/Threads/Executor.h"

#include <string>
#include <thread>

namespace platform {

/// Starts a thread with a name and a quality of service; the caller joins or detaches it. The system's tools show the
/// first 15 bytes of the name. Less urgent work yields the processor to the rest.
std::thread startThread(std::string name, Quality quality, Action body);

/// As given to `startThread`; empty and `standard` on other threads.
const std::string& currentThreadName();
Quality currentThreadQuality();

/// Gives this thread the idle I/O priority, as far as the system supports it.
void yieldDisk();

} // namespace platform
