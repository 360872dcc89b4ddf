#pragma once

#include <charconv>
#include <iterator>
#include <string>

namespace corvane {

/// "0.8 s", the same in every locale.
inline std::string logSeconds(double seconds)
{
    char text[64];
    const auto [end, error] = std::to_chars(text, std::end(text), seconds, std::chars_format::fixed, 1);
    return error == std::errc() ? std::string(text, end) + " s" : "? s";
}

} // namespace corvane
