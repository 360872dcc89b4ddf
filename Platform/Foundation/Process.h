#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

namespace platform {

/// The result of a child process. A child killed by a signal has the signal's number as its exit code.
struct ProcessResult {
    std::int32_t exitCode = 0;
    std::string output;
    std::string errors;
};

/// The child ended, but its output was not read to the end: something still held it open, or there was too much of it.
class OutputUnfinished : public std::runtime_error {
public:
    explicit OutputUnfinished(std::int32_t exitCode);
    const std::int32_t exitCode;
};

struct ProcessOptions {
    std::map<std::string, std::string> environment; // added to the inherited one
    std::string folder;                             // empty: inherited
    std::string threadName = "pipe reader";
    std::uint64_t outputLimit = 1ull << 30; // bytes of either output; past them the child writes into a closed pipe
};

/// Runs a program without a shell and with empty input, capturing both outputs, and returns when it has ended. After
/// `timeout` seconds the child is terminated, then killed, and nothing is returned. Throws `SystemError` if it can't be
/// started. Blocks for at most `timeout` + 5 s.
std::optional<ProcessResult> runProcess(const std::string& program, const std::vector<std::string>& arguments,
    double timeout, const ProcessOptions& options = {});

/// Starts a program that lives on by itself: outside the mount namespace (see Launcher.h), in a session of its own,
/// with /dev/null as its standard streams. A `program` without a slash is searched in PATH. Returns the exit code if
/// the program ends within `wait` seconds. Throws `std::runtime_error` if it can't be started.
std::optional<std::int32_t> launchProgram(
    const std::string& program, const std::vector<std::string>& arguments, double wait = 0);

/// Set as soon as a signal tells this process to end; from then on it starts no service. A shutdown signals every
/// process once, and then waits 90 seconds for a service that was started too late to get the signal.
inline std::atomic_flag isToldToEnd;

} // namespace platform
