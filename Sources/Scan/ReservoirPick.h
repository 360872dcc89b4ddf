#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace corvane {

/// Reservoir sampling: picks one text uniformly at random from a stream, without storing the stream.
struct ReservoirPick {
    /// Returns a random integer in [0, n).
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
