/*
 * Asks the login manager to block idle sleep; without a system bus the descriptor is empty.
 */
#include "Platform/Services/IdleSleep.h"

#include "Platform/Services/LoginManager.h"

namespace platform {

Descriptor preventIdleSleep(const std::string& reason)
{
    const bus::Connection bus = bus::system();
    return bus ? loginmanager::inhibit(bus.get(), "idle", reason, "block") : Descriptor();
}

} // namespace platform
