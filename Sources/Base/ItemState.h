#pragma once

#include "Sources/Base/CaseNames.h"

#include <optional>

namespace corvane {

/// An item's state in a backup or on this computer. Everything that is not a folder is a file.
enum class ItemState { absent, file, directory };

constexpr auto caseNames(ItemState) { return std::to_array<std::string_view>({"absent", "file", "directory"}); }

/// Whether the item is known to exist.
constexpr bool isPresent(const std::optional<ItemState>& state) { return state && state != ItemState::absent; }

namespace Validation {
using corvane::ItemState;
}

} // namespace corvane
