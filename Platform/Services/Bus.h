#pragma once

#include <memory>
#include <systemd/sd-bus.h>

namespace platform::bus {

struct Closing {
    void operator()(sd_bus* bus) const { ::sd_bus_flush_close_unref(bus); }
    void operator()(sd_bus_message* message) const { ::sd_bus_message_unref(message); }
};
using Connection = std::unique_ptr<sd_bus, Closing>;
using Message = std::unique_ptr<sd_bus_message, Closing>;

/// Null where there is no such bus. A connection is for one thread.
Connection system();
Connection user();

} // namespace platform::bus
