#pragma once

#include "Sources/Backups/ChangeEvent.h"
#include "Sources/Base/ItemState.h"

#include <optional>

namespace corvane {

/// Infers an item's states before and after events of these kinds. Nothing can be inferred for a moved item.
struct StateInference {
    static std::optional<ItemState> olderState(ChangeEvent::Kind kinds);
    static std::optional<ItemState> newerState(ChangeEvent::Kind kinds);
};

} // namespace corvane
