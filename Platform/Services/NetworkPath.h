#pragma once

#include "Platform/Services/KernelNotices.h"

#include <functional>
#include <string>

namespace platform {

/// Whether there is a way to other machines: a default route over a connection that is up. Where the system doesn't
/// tell, there may be one. `system`: the folder with "proc" and "sys".
bool isNetworkAvailable(const std::string& system = "/");

/// Tells whether the network is available, soon after it was made and whenever that changes, on a thread of its own,
/// until it is destroyed.
class NetworkPath {
public:
    explicit NetworkPath(std::function<void(bool isAvailable)> changed);

private:
    KernelNotices notices_;
};

} // namespace platform
