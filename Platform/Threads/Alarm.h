#pragma once

#include "Platform/Foundation/Files.h"

namespace platform {

/// Seconds on a clock that nobody can set and that counts the time asleep.
double uptime();

/// A timer on that clock. It wakes its waiter as soon as it has rung, also when it would have rung while the computer
/// slept.
class Alarm {
public:
    Alarm();

    /// Rings after `seconds`; at once for 0 and below. Replaces what was set before.
    void set(double seconds) const;
    void turnOff() const;
    /// Waits until it rings. It may return early, so look again and set it anew.
    void wait() const;

    /// Readable from the ring until the alarm is set or turned off; -1 if the system gave none.
    int descriptor() const { return timer_.get(); }

private:
    Descriptor timer_;
};

} // namespace platform
