#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace corvane {

/// Picks one of any number of texts, each with the same chance, without keeping them.
struct ReservoirPick {
    /// A whole number from 0 up to, but not including, the one given.
    using Random = std::function<std::int64_t(std::int64_t)>;

    Random random;
    std::int64_t seen = 0;
    std::optional<std::string> picked;

    void offer(const std::string& candidate)
    {
        if (random(++seen) == 0)
            picked = candidate;
    }
};

} // namespace corvane
