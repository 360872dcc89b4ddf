#pragma once

#include <memory>
#include <systemd/sd-bus.h>

/// Owning handles for sd-bus, the D-Bus library of the code that links no Qt.
namespace platform::bus {

struct Closing {
    void operator()(sd_bus* bus) const { ::sd_bus_flush_close_unref(bus); }
    void operator()(sd_bus_message* message) const { ::sd_bus_message_unref(message); }
};
using Connection = std::unique_ptr<sd_bus, Closing>;
using Message = std::unique_ptr<sd_bus_message, Closing>;

/// A new connection to the system or the session bus; null if there is no such bus. Method calls time out after five
/// seconds. A connection isn't thread-safe.
Connection system();
Connection user();

} // namespace platform::bus
