#pragma once

#include "Platform/Services/KernelNotices.h"

#include <functional>
#include <string>

namespace platform {

/// Whether there is a default route over an interface that is up; true if the routing tables can't be read. `system` is
/// the folder that holds "proc" and "sys".
bool isNetworkAvailable(const std::string& system = "/");

/// Watches the network's availability until it is destroyed. `changed` is called on a thread of the watcher's own: once
/// soon after construction, then at each change.
class NetworkPath {
public:
    explicit NetworkPath(std::function<void(bool isAvailable)> changed);

private:
    KernelNotices notices_;
};

} // namespace platform
