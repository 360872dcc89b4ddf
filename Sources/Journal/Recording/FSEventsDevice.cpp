/*
 * Looks up the device number behind a path through the file system, and passes questions about a
 * device's event store on to the event service.
 */
#include "Sources/Journal/Recording/FSEventsDevice.h"

#include "Platform/Events/EventStream.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"

namespace corvane {

std::optional<std::uint64_t> FSEventsDevice::deviceID(const std::string& path)
{
    // Only the data volume's own path goes through machine::path. Links are resolved next, and a
    // path that can't be resolved or examined gives nothing.
    const auto place = path == platform::machine::dataVolume ? platform::machine::path(path) : path;
    const auto real = platform::paths::real(place);
    const auto info = real ? platform::files::info(*real) : std::nullopt;
    return info ? std::optional(info->device) : std::nullopt;
}

std::optional<std::string> FSEventsDevice::storeUUID(std::uint64_t device)
{
    return platform::events::storeUUID(device);
}

std::uint64_t FSEventsDevice::lastEventID(std::uint64_t device, platform::Time before)
{
    return platform::events::lastEventID(device, before);
}

} // namespace corvane
