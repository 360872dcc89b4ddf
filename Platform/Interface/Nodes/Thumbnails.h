#pragma once

#include "Platform/Interface/Image.h"
#include "Platform/Interface/Nodes/FileReads.h"

#include <cstdint>
#include <string>

namespace platform::ui {

/// Resource limits for untrusted files: a larger file gets no thumbnail.
struct ThumbnailLimits {
    static constexpr std::uint64_t imageBytes = 200ull << 20;
    static constexpr std::int64_t imagePixels = 120'000'000;
    static constexpr std::uint64_t documentBytes = 200ull << 20;
    static constexpr double documentSeconds = 10;
    static constexpr std::uint64_t textBytes = 16 << 10; // as much of a text as a page shows
};

/// As in FilePictures.h. A picture's file is read no further once this is cancelled.
ImageData makeThumbnail(const std::string& path, Size size, double scale, const IsCancelled& isCancelled);

} // namespace platform::ui
