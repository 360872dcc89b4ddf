#pragma once

#include "Sources/Backups/ChangeEvent.h"
#include "Sources/Base/ItemState.h"

#include <optional>

namespace corvane {

/// What an item was before and after events of these kinds, as far as they tell. A moved item tells nothing.
struct StateInference {
    static std::optional<ItemState> olderState(ChangeEvent::Kind kinds);
    static std::optional<ItemState> newerState(ChangeEvent::Kind kinds);
};

} // namespace corvane
