/*
 * Tracks each thread's current executor in a thread-local pointer; nested `Running` scopes restore
 * the previous one, and the main thread falls back to the main loop.
 */
#include "Platform/Threads/Executor.h"

#include "Platform/Threads/MainLoop.h"

namespace platform {

namespace {
thread_local Executor* running = nullptr;
}

Executor* Executor::current()
{
    if (!running && MainLoop::shared().isCurrent())
        return &MainLoop::shared();
    return running;
}

Executor::Running::Running(Executor& executor) : previous_(running) { running = &executor; }

Executor::Running::~Running() { running = previous_; }

} // namespace platform
