/*
 * Merges the ID ranges of the rows whose scope contains a path, sweeping them by lower end and
 * raising a reach until a range starts above it, which is a gap.
 */
#include "Sources/Base/JournalCoverage.h"

#include "Sources/Base/EventRange.h"
#include "Sources/Base/JournalPath.h"

#include <algorithm>

namespace corvane {

namespace {

/// The ranges that cover the path, by their lower ends.
std::vector<EventRange> rangesOf(const std::vector<JournalCoverage>& rows, std::string_view path)
{
    std::vector<EventRange> ranges;
    for (const JournalCoverage& row : rows) {
        if (JournalPath::isDescendant(path, row.scope))
            ranges.push_back({row.fromID, row.toID});
    }
    std::ranges::stable_sort(ranges, {}, &EventRange::lowerExclusive);
    return ranges;
}

} // namespace

std::optional<std::uint64_t> coverageForPath(
    const std::vector<JournalCoverage>& rows, std::string_view path, std::uint64_t from)
{
    std::uint64_t reach = from;
    bool isCovered = false;
    for (const EventRange& range : rangesOf(rows, path)) {
        // A range that ends below `from` doesn't count. From 10, the ranges (5, 10] and (10, 20]
        // give 20, while (12, 20] alone gives nothing.
        if (range.lowerExclusive <= reach && range.upperInclusive >= from) {
            reach = std::max(reach, range.upperInclusive);
            isCovered = true;
        }
    }
    return isCovered ? std::optional(reach) : std::nullopt;
}

bool isWindowCovered(const std::vector<JournalCoverage>& rows, std::string_view path, std::uint64_t lowerExclusive,
    std::uint64_t upperInclusive)
{
    std::uint64_t reach = lowerExclusive;
    for (const EventRange& range : rangesOf(rows, path)) {
        if (range.lowerExclusive <= reach)
            reach = std::max(reach, range.upperInclusive);
    }
    // A window whose upper end is not above its lower end counts as covered, even without rows.
    return reach >= upperInclusive;
}

} // namespace corvane
