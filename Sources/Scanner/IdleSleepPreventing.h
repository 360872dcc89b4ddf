#pragma once

namespace corvane {

/// Prevents idle sleep of the computer.
class IdleSleepPreventing {
public:
    virtual ~IdleSleepPreventing() = default;

    /// Non-blocking and idempotent.
    virtual void setHeld(bool isHeld) = 0;
};

} // namespace corvane
