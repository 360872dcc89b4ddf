#pragma once

namespace corvane {

/// Keeps the computer from going to sleep for want of a user.
class IdleSleepPreventing {
public:
    virtual ~IdleSleepPreventing() = default;

    /// Returns at once. Saying the same twice changes nothing.
    virtual void setHeld(bool isHeld) = 0;
};

} // namespace corvane
