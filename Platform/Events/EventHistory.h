#pragma once

#include "Platform/Events/EventStream.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

/// Direct access to the event history, for the backup, which must keep its copy and the history in agreement.
namespace platform::events {

/// A place in the data volume's history. IDs of two stores can't be compared.
struct Position {
    std::uint64_t eventID = 0;
    std::string storeUUID; // empty: unknown
};

/// The position after every change made before the call. Unknown if the service can't be reached: unlike
/// `currentEventID`, this never repeats an earlier answer.
Position currentPosition();

/// Calls `visit` for the stored events with `after` < ID <= `last`, in order. False if the history can't be read.
bool readHistory(std::uint64_t after, std::uint64_t last, const std::function<void(const Entry&)>& visit);

/// Appends changes that the kernel doesn't report to the history, after every change made before the call. Only `path`
/// and `flags` are used; the stored events have no `fileID`, which tells them from the kernel's. False if the service
/// didn't confirm them. A path longer than `longestPayload` is skipped.
bool recordChanges(const std::vector<Entry>& changes);

} // namespace platform::events
