#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

namespace corvane {

/// One step of an edit script.
struct Edit {
    enum class Kind { equal, remove, insert };

    Kind kind = Kind::equal;
    std::size_t oldIndex = 0; // `equal` and `remove`
    std::size_t newIndex = 0; // `equal` and `insert`

    friend bool operator==(const Edit&, const Edit&) = default;
};

/// The shortest edit script from the old list to the new one. In a run of changes, what is removed comes first. Nothing
/// where it takes more than `maxEdits` steps, unless one side has nothing in common with the other to look for. Memory
/// grows with the square of the steps.
std::optional<std::vector<Edit>> editScript(
    const std::vector<std::uint32_t>& oldItems, const std::vector<std::uint32_t>& newItems, std::size_t maxEdits);

} // namespace corvane
