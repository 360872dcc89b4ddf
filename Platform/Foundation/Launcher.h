#pragma once

#include <string>

/// A way out of the mount namespace. A process in a user namespace of its own passes that on to every program it
/// starts: the program inherits CAP_SYS_ADMIN (which sandboxes refuse), gets no set-user-ID rights and keeps the
/// snapshot mounts alive. Such a process also can't read /proc/PID/exe of the user's other processes. The launcher is a
/// small child, forked before the namespace is entered, that does these jobs on the process's behalf.
namespace platform::launcher {

/// Forks the launcher; call it before the first thread starts. The launcher exits when this process does. False if it
/// can't be forked.
bool start();

/// A job runs in a forked copy of this process as it was at `start`, so it can rely on nothing but its argument and
/// the environment of that time.
using Job = std::string (*)(const std::string& argument);

/// Runs `job` in a child of the launcher, or on the calling thread if no launcher was started, and returns its result.
/// An exception of the job comes back as a `std::runtime_error` with the same text. Safe to call from any thread.
std::string run(Job job, const std::string& argument);

} // namespace platform::launcher
