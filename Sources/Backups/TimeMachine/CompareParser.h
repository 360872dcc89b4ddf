#pragma once

#include "Sources/Backups/CompareEntry.h"

#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// Reads what `tmutil compare -X` prints.
struct CompareParser {
    struct ParseError : std::runtime_error {
        explicit ParseError(std::string reason);
        std::string reason;
    };

    /// In the order of the output; a change without a usable item is left out. Throws `ParseError` and
    /// `platform::PropertyListError`.
    static std::vector<CompareEntry> parse(std::string_view output);

    /// Where an item in a mounted backup lies on this computer; "/" for the backup's volume folder. A path outside of
    /// backups is only normalised.
    static std::string livePath(std::string_view path);
};

} // namespace corvane
