#pragma once

#include <cstddef>
#include <string_view>

namespace platform {

/// A transparent hash: lets an unordered container with `std::string` keys be searched with a view, without a copy.
struct TextHash {
    using is_transparent = void;
    std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};

} // namespace platform
