#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// What changed between two texts, line by line: the fewest lines added and removed, with the lines around them.
struct LineDiff {
    struct Line {
        enum class Kind { context, added, removed };

        Kind kind = Kind::context;
        std::string text;
        std::optional<std::size_t> oldNumber; // from 1; not of added lines
        std::optional<std::size_t> newNumber; // not of removed lines

        friend bool operator==(const Line&, const Line&) = default;
    };
    struct Hunk {
        std::size_t skippedBefore = 0; // unchanged lines since the hunk before
        std::vector<Line> lines;

        friend bool operator==(const Hunk&, const Hunk&) = default;
    };

    using Lines = std::vector<std::string>;

    /// Nothing where it takes more than `maxEdits` added and removed lines.
    static std::optional<LineDiff> build(
        const Lines& oldLines, const Lines& newLines, std::size_t context = 3, std::size_t maxEdits = 2000);

    bool isIdentical() const { return hunks.empty() && !onlyFinalNewlineDiffers; }

    std::vector<Hunk> hunks;
    std::size_t skippedAfter = 0; // unchanged lines after the last hunk
    std::size_t added = 0;
    std::size_t removed = 0;
    bool onlyFinalNewlineDiffers = false;
    bool isConvertedPropertyList = false; // binary property lists were compared as XML

    friend bool operator==(const LineDiff&, const LineDiff&) = default;
};

} // namespace corvane
