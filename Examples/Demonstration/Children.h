#pragma once

#include <string>
#include <sys/types.h>
#include <vector>

namespace demonstration {

/// The programs that this process starts, and all that those start in turn: as a subreaper, the process also becomes
/// the parent of services that detach themselves. They all end with this object.
class Children {
public:
    /// Before any thread starts. From now on SIGINT, SIGTERM and SIGHUP only end `wait`.
    Children();
    ~Children() { endAll(); }
    Children(const Children&) = delete;
    Children& operator=(const Children&) = delete;

    /// Starts one of the project's programs. Throws `platform::SystemError`.
    pid_t start(const std::string& name, std::vector<std::string> arguments = {});
    /// Whether the child ended with success, or the user interrupted the wait.
    bool wait(pid_t child);
    bool isInterrupted() const;
    /// SIGTERM for each, and SIGKILL for those that are still there after ten seconds.
    void endAll();
};

} // namespace demonstration
