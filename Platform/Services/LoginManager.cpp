/*
 * Asks logind over the caller's bus for an inhibitor lock, which lasts as long as a file
 * descriptor from the reply stays open.
 */
#include "Platform/Services/LoginManager.h"

#include <fcntl.h>

namespace platform::loginmanager {

Descriptor inhibit(sd_bus* bus, const char* what, const std::string& reason, const char* mode)
{
    sd_bus_message* received = nullptr;
    const int result = ::sd_bus_call_method(bus, service, object, interface, "Inhibit", nullptr, &received, "ssss",
        what, "Quillmere", reason.c_str(), mode);
    const bus::Message answer(received);
    int held = -1;
    if (result < 0 || ::sd_bus_message_read(answer.get(), "h", &held) < 0)
        return {};
    // The copy is numbered 3 or higher, so it never takes the place of a closed standard stream.
    return Descriptor(::fcntl(held, F_DUPFD_CLOEXEC, 3)); // the answer closes its own
}

} // namespace platform::loginmanager
