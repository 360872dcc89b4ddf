#pragma once

#include "Platform/Threads/SerialQueue.h"

#include <atomic>
#include <functional>

namespace platform::timemachine {

/// Ends this process's backup if it hangs. A write to a server that has gone may wait for ever, beyond any signal, and
/// the backup then keeps its lock, so that no later backup could be made, to whichever disk.
class StallWatch {
public:
    /// `end` is called once the backup has made no step, and its destination has not been there, for `mostLooks`. A
    /// server that stores what a backup wrote may take long to answer, up to `answerTimeout` seconds.
    explicit StallWatch(
        std::function<void()> end = endProcess, double secondsBetweenLooks = 60, double answerTimeout = 30);

    void noteStep() { hasStepped_ = true; }

private:
    static constexpr int mostLooks = 12; // with the wait for answers about a quarter of an hour

    /// Reports the failure and lets go of the machine's locks, though a thread may never end.
    [[noreturn]] static void endProcess();
    void look();
    bool isDestinationLost() const;

    const std::function<void()> end_;
    const double secondsBetweenLooks_;
    const double answerTimeout_;
    std::atomic<bool> hasStepped_ = false;
    int lostLooks_ = 0;
    SerialQueue queue_{"stall watch"};
};

} // namespace platform::timemachine
