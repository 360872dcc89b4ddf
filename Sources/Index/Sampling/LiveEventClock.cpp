/*
 * Answers from the platform's event service; the store's UUID is looked up by the volume's device
 * ID, so without a device there is none.
 */
#include "Sources/Index/Sampling/LiveEventClock.h"

#include "Platform/Events/EventStream.h"
#include "Sources/Journal/Recording/FSEventsDevice.h"

namespace corvane {

std::uint64_t LiveEventClock::currentEventID() const { return platform::events::currentEventID(); }

std::optional<std::string> LiveEventClock::storeUUID() const
{
    const std::optional<std::uint64_t> device = FSEventsDevice::deviceID(volume_);
    return device ? FSEventsDevice::storeUUID(*device) : std::nullopt;
}

} // namespace corvane
