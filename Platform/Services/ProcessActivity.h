#pragma once

namespace platform {

/// While this lives, the program counts as at work for its user: a system that slows down programs in the background
/// leaves it and its timers alone. The machine may still go to sleep. Linux slows none down, so there is nothing to do.
class ProcessActivity {
public:
    /// `reason` is for whoever asks the system what goes on.
    explicit ProcessActivity([[maybe_unused]] const char* reason) {}
    ProcessActivity(const ProcessActivity&) = delete;
    ProcessActivity& operator=(const ProcessActivity&) = delete;
};

} // namespace platform
