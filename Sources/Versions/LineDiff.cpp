/*
 * Compares two texts line by line and groups the differences into hunks with context. Every line
 * first becomes a number, so the edit script works on integers; the script's entries are then cut
 * into ranges around the changes, and each entry shown is turned back into text with its line
 * numbers. If no script is found within `maxEdits`, there is no diff at all rather than a partial
 * one.
 */
#include "Sources/Versions/LineDiff.h"

#include "Sources/Versions/EditScript.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>

namespace corvane {
namespace {

/// Lines as numbers, equal ones by the same number, so that each text is hashed once.
class LineNumbers {
public:
    // Use one object for both texts, as numbers from different objects don't compare. Lines a, b,
    // a give 0, 1, 0; a second call with b, c then gives 1, 2.
    std::vector<std::uint32_t> of(const LineDiff::Lines& lines)
    {
        std::vector<std::uint32_t> numbers;
        numbers.reserve(lines.size());
        for (const std::string& line : lines)
            numbers.push_back(known_.try_emplace(line, static_cast<std::uint32_t>(known_.size())).first->second);
        return numbers;
    }

private:
    // The keys point into the callers' strings, so both lists must stay alive and unchanged while
    // this is in use.
    std::unordered_map<std::string_view, std::uint32_t> known_;
};

struct Range {
    std::size_t first;
    std::size_t last;
};

/// The stretches of the script that are shown: each change with its context, joined where they touch.
std::vector<Range> shownRanges(const std::vector<Edit>& edits, std::size_t context)
{
    std::vector<Range> ranges;
    for (std::size_t index = 0; index < edits.size(); ++index) {
        if (edits[index].kind == Edit::Kind::equal)
            continue;
        // Both ends are clamped before the arithmetic, because an unsigned index would wrap below
        // zero.
        const std::size_t first = index - std::min(index, context);
        const std::size_t last = std::min(edits.size() - 1 - index, context) + index;
        // With a context of 3, changes at 5 and 12 give 2–8 and 9–15, which become 2–15. A change
        // at 13 would start at 10, leave entry 9 hidden and open a new range.
        if (!ranges.empty() && ranges.back().last + 1 >= first)
            ranges.back().last = last;
        else
            ranges.push_back({first, last});
    }
    return ranges;
}

LineDiff::Line lineOf(const Edit& edit, const LineDiff::Lines& oldLines, const LineDiff::Lines& newLines)
{
    using Kind = LineDiff::Line::Kind;
    switch (edit.kind) {
    case Edit::Kind::remove: return {Kind::removed, oldLines[edit.oldIndex], edit.oldIndex + 1, std::nullopt};
    case Edit::Kind::insert: return {Kind::added, newLines[edit.newIndex], std::nullopt, edit.newIndex + 1};
    case Edit::Kind::equal: break;
    }
    return {Kind::context, newLines[edit.newIndex], edit.oldIndex + 1, edit.newIndex + 1};
}

} // namespace

std::optional<LineDiff> LineDiff::build(
    const Lines& oldLines, const Lines& newLines, std::size_t context, std::size_t maxEdits)
{
    LineNumbers numbers;
    const std::vector<std::uint32_t> oldNumbers = numbers.of(oldLines);
    const auto edits = editScript(oldNumbers, numbers.of(newLines), maxEdits);
    if (!edits)
        return std::nullopt;

    LineDiff diff;
    std::size_t next = 0; // after what the last hunk shows
    for (const Range& range : shownRanges(*edits, context)) {
        Hunk hunk;
        // Every change lies in some range, so the entries between two ranges are all unchanged
        // lines.
        hunk.skippedBefore = range.first - next;
        for (std::size_t index = range.first; index <= range.last; ++index) {
            hunk.lines.push_back(lineOf((*edits)[index], oldLines, newLines));
            diff.added += hunk.lines.back().kind == Line::Kind::added;
            diff.removed += hunk.lines.back().kind == Line::Kind::removed;
        }
        diff.hunks.push_back(std::move(hunk));
        next = range.last + 1;
    }
    // Without a hunk `skippedAfter` stays 0, even though all lines are unchanged.
    if (!diff.hunks.empty())
        diff.skippedAfter = edits->size() - next;
    return diff;
}

} // namespace corvane
