#pragma once

#include "Sources/Base/CaseNames.h"

namespace corvane {

/// An item's state in a backup or on this computer. Everything that is not a folder is a file.
enum class ItemState { absent, file, directory };

constexpr auto caseNames(ItemState) { return std::to_array<std::string_view>({"absent", "file", "directory"}); }

namespace Validation {
using corvane::ItemState;
}

} // namespace corvane
