#pragma once

#include "Platform/Events/EventStream.h"
#include "Platform/Machine/CopyRecord.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace platform::timemachine {

class Exclusions;

/// The event flags that change which item a path names.
inline constexpr std::uint32_t comingOrGoing = events::itemCreated | events::itemRemoved | events::itemRenamed;

/// Events for the differences between two copies of the data volume that the history doesn't explain after the event ID
/// `since`: the other names of a hard-linked file, a file written through a memory mapping that is still open, items
/// that left or entered the backups through an exclusion. Nothing if the history can't be read.
std::optional<std::vector<events::Entry>> silentChanges(
    const CopyRecord& older, std::uint64_t since, const CopyRecord& newer, const Exclusions& exclusions);

} // namespace platform::timemachine
