#pragma once

#include "Platform/Threads/Executor.h"

#include <string>

/// For work that the user's next click or the next check would miss: the system may have no thread to give for a
/// moment.
namespace platform {

/// Runs `body` on a new, detached thread, as soon as one can be started.
void runOnThread(std::string name, Quality quality, Action body);

/// Calls `start`. Where that throws `std::system_error`, since no thread can be started, the main loop calls it again
/// until it succeeds.
void startWhenPossible(Action start);

} // namespace platform
