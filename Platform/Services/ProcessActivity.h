#pragma once

namespace platform {

/// Marks the process as doing work for its user, so that a system that throttles background programs leaves it and its
/// timers alone. It doesn't prevent sleep. Linux throttles nothing, so the class is empty.
class ProcessActivity {
public:
    /// `reason` would appear in the system's diagnostics.
    explicit ProcessActivity([[maybe_unused]] const char* reason) {}
    ProcessActivity(const ProcessActivity&) = delete;
    ProcessActivity& operator=(const ProcessActivity&) = delete;
};

} // namespace platform
