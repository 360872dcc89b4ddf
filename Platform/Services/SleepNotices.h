#pragma once

#include "Platform/Threads/Executor.h"

#include <memory>

namespace platform {

/// Reports logind's signals for waking from sleep and for the start of a shutdown, until it is destroyed.
class SleepNotices {
public:
    struct Handlers {
        Action didWake;
        Action willPowerOff; // the shutdown is delayed until this returns, a few seconds at most
    };

    /// The handlers run on `executor`, possibly after this object is gone, so they should capture weak references.
    SleepNotices(Executor& executor, Handlers handlers);
    ~SleepNotices();
    SleepNotices(const SleepNotices&) = delete;
    SleepNotices& operator=(const SleepNotices&) = delete;

    /// False if logind can't be reached.
    bool isWatching() const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace platform
