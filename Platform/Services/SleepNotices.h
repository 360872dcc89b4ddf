#pragma once

#include "Platform/Threads/Executor.h"

#include <memory>

namespace platform {

/// Tells when the machine has woken up from sleep and when it begins to power off, until it is destroyed.
class SleepNotices {
public:
    struct Handlers {
        Action didWake;
        Action willPowerOff; // the machine waits for its end, for a few seconds
    };

    /// The handlers run on `executor`, and hold weakly what may be gone by then.
    SleepNotices(Executor& executor, Handlers handlers);
    ~SleepNotices();
    SleepNotices(const SleepNotices&) = delete;
    SleepNotices& operator=(const SleepNotices&) = delete;

    /// False where the system doesn't tell.
    bool isWatching() const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace platform
