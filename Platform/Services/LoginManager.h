#pragma once

#include "Platform/Foundation/Files.h"
#include "Platform/Services/Bus.h"

#include <string>

/// The system service that puts the machine to sleep and shuts it down.
namespace platform::loginmanager {

inline constexpr const char* service = "org.freedesktop.login1";
inline constexpr const char* object = "/org/freedesktop/login1";
inline constexpr const char* interface = "org.freedesktop.login1.Manager";

/// Holds up `what` ("idle", "shutdown") as long as the descriptor is open: altogether ("block") or for the few seconds
/// that the system grants ("delay"). No descriptor: it was refused.
Descriptor inhibit(sd_bus* bus, const char* what, const std::string& reason, const char* mode);

} // namespace platform::loginmanager
