#pragma once

#include "Platform/Foundation/Files.h"
#include "Platform/Services/Bus.h"

#include <string>

/// logind, the system service that suspends the machine and shuts it down.
namespace platform::loginmanager {

inline constexpr const char* service = "org.freedesktop.login1";
inline constexpr const char* object = "/org/freedesktop/login1";
inline constexpr const char* interface = "org.freedesktop.login1.Manager";

/// Takes an inhibitor lock on `what` ("idle", "shutdown"), held while the returned descriptor is open. `mode` "block"
/// prevents the operation, "delay" postpones it by a few seconds. The descriptor is empty if the lock was refused.
Descriptor inhibit(sd_bus* bus, const char* what, const std::string& reason, const char* mode);

} // namespace platform::loginmanager
