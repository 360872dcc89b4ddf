#pragma once

#include "Sources/Versions/LineDiff.h"

#include <cstddef>
#include <optional>
#include <string>

namespace corvane {

/// Whether two files can be shown side by side line by line, and what then differs. Every step is bounded, so that
/// large and binary files are rejected quickly.
struct TextComparison {
    enum class Kind { diff, notText, tooLarge, tooManyChanges };

    struct Limits {
        std::size_t maxBytes = 1'000'000; // of each file
        std::size_t maxLines = 20'000;    // of each text
        std::size_t maxEdits = 2'000;     // lines added and removed
        std::size_t context = 3;          // unchanged lines around each change
    };

    /// Files that can't be read are not text.
    static TextComparison compare(const std::string& oldFile, const std::string& newFile, const Limits& limits);
    static TextComparison compareData(const std::string& oldData, const std::string& newData, const Limits& limits);

    Kind kind = Kind::notText;
    std::optional<LineDiff> diff; // set only for the outcome `diff`

    friend bool operator==(const TextComparison&, const TextComparison&) = default;
};

} // namespace corvane
