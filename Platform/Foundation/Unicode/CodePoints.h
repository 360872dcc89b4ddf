#pragma once

#include <cstddef>
#include <string_view>
#include <unicode/utf8.h>

/// Decoding UTF-8, for the functions of Text.h. It uses only ICU's macros, so it needs no ICU library.
namespace platform {

/// The code point at `position`, which moves behind it; negative for an invalid sequence.
inline UChar32 nextCodePoint(std::string_view bytes, std::size_t& position)
{
    UChar32 point = 0;
    U8_NEXT(bytes.data(), position, bytes.size(), point);
    return point;
}

/// The number of bytes before the first invalid sequence.
inline std::size_t validLength(std::string_view bytes)
{
    std::size_t position = 0;
    while (position < bytes.size()) {
        const std::size_t start = position;
        if (nextCodePoint(bytes, position) < 0)
            return start;
    }
    return position;
}

} // namespace platform
