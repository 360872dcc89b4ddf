#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// How a text that somebody types finds names.
struct BrowseSearch {
    /// The forms in which names may hold the text: accents are letters of their own in some.
    static std::vector<std::string> terms(std::string_view text);

    /// Whether the path's last component contains the text; the letters A to Z match in either case.
    static bool matches(std::string_view path, std::string_view text);
};

} // namespace corvane
