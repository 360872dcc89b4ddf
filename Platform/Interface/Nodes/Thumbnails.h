#pragma once

#include <cstdint>

namespace platform::ui {

/// Resource limits for untrusted files: a larger file gets no thumbnail.
struct ThumbnailLimits {
    static constexpr std::uint64_t imageBytes = 200ull << 20;
    static constexpr std::int64_t imagePixels = 120'000'000;
    static constexpr std::uint64_t documentBytes = 200ull << 20;
    static constexpr double documentSeconds = 10;
    static constexpr std::uint64_t textBytes = 16 << 10; // as much of a text as a page shows
};

} // namespace platform::ui
