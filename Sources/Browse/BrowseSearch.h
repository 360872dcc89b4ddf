#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// How a typed search text matches names.
struct BrowseSearch {
    /// The Unicode normalisation forms of the text, since names may be composed or decomposed.
    static std::vector<std::string> terms(std::string_view text);

    /// Whether the path's last component contains the text; the letters A to Z match in either case.
    static bool matches(std::string_view path, std::string_view text);
};

} // namespace corvane
