/*
 * Opens sd-bus connections that own their bus and limit how long a method call waits; a bus that
 * can't be opened gives null.
 */
#include "Platform/Services/Bus.h"

namespace platform::bus {
namespace {

constexpr std::uint64_t answerTimeout = 5'000'000; // microseconds

Connection opened(int (*open)(sd_bus**))
{
    sd_bus* bus = nullptr;
    if (open(&bus) < 0)
        return nullptr;
    ::sd_bus_set_method_call_timeout(bus, answerTimeout);
    return Connection(bus);
}

} // namespace

Connection system() { return opened(::sd_bus_open_system); }
Connection user() { return opened(::sd_bus_open_user); }

} // namespace platform::bus
