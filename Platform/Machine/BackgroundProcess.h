#pragma once

#include "Platform/Foundation/Files.h"

namespace platform::timemachine {

/// Changes the working directory to "/", so that a process that runs for long keeps no disk busy. Relative paths in the
/// machine's environment variables are made absolute first.
void leaveWorkingDirectory();

/// Gives this thread, and all threads and programs that it starts from now on, background priority for processor and
/// disk.
void yieldToOthers();

/// Turns the program into a daemon whose starter still learns whether it came up.
class BackgroundProcess {
public:
    /// Forks and returns in the child, in a new session. The parent waits: it exits with 0 at `announceStart`, or with
    /// the child's exit code if the child ends before that. Call it before any thread starts. Throws `SystemError`.
    BackgroundProcess();

    /// Redirects the standard streams to /dev/null and lets the parent exit. Further calls do nothing.
    void announceStart();

private:
    Descriptor parent_; // the write end of a pipe
};

} // namespace platform::timemachine
