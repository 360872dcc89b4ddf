/*
 * Holds the gaps in a vector sorted by their lower ends, and the launch counts of broken fills in
 * a map by lower end. add cuts, merges and sorts; beginFill searches from the back and marks its
 * choice in filling_; remove finds a gap by its exact range. Nothing is locked here, so callers
 * have to guard a shared list themselves.
 */
#include "Sources/Journal/Recording/GapList.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Journal/Store/JournalMeta.h"

#include <algorithm>

namespace corvane {

using platform::concat;

std::vector<EventRange> GapList::ranges() const
{
    std::vector<EventRange> ranges;
    for (const Gap& gap : gaps_)
        ranges.push_back(gap.range);
    return ranges;
}

void GapList::add(const Gap& gap, const std::vector<EventRange>& excluded)
{
    if (gap.range.isEmpty())
        return;
    std::vector<EventRange> pieces{gap.range};
    // One gap can fall into several pieces: 10-50 without 20-30 leaves 10-20 and 30-50.
    for (const EventRange& range : excluded)
        pieces = subtractRange(pieces, range);
    // IDs of a stuck gap would otherwise return under another lower end, which has no count, and
    // be tried again.
    for (const Gap& listed : gaps_) {
        if (isStuck(listed.range.lowerExclusive))
            pieces = subtractRange(pieces, listed.range);
    }
    for (const EventRange& piece : pieces) {
        Gap merged = gap;
        merged.range = piece;
        std::erase_if(gaps_, [&](const Gap& listed) {
            // Lower ends are exclusive, so 10-20 and 20-30 adjoin and become 10-30. merged grows
            // during the pass, and later gaps are compared with the wider range.
            const bool touches = listed.range.lowerExclusive <= merged.range.upperInclusive &&
                                 merged.range.lowerExclusive <= listed.range.upperInclusive;
            if (!touches || listed.range == filling_ || isStuck(listed.range.lowerExclusive))
                return false;
            merged.range = {std::min(merged.range.lowerExclusive, listed.range.lowerExclusive),
                std::max(merged.range.upperInclusive, listed.range.upperInclusive)};
            // The stricter values win: merging a gap with 2 attempts into a new one doesn't give
            // it fresh tries.
            merged.attempts = std::max(merged.attempts, listed.attempts);
            merged.notBefore = std::max(merged.notBefore, listed.notBefore);
            return true;
        });
        // Gaps with a stuck lower end get no attempts, which keeps them out of beginFill and
        // nextFill.
        if (isStuck(merged.range.lowerExclusive))
            merged.attempts = mostAttempts_;
        gaps_.push_back(merged);
        std::ranges::sort(gaps_, {},
            [](const Gap& listed) { return std::pair(listed.range.lowerExclusive, listed.range.upperInclusive); });
    }
}

std::optional<GapList::Gap> GapList::remove(const EventRange& range)
{
    const auto found = std::ranges::find(gaps_, range, &Gap::range);
    if (found == gaps_.end())
        return std::nullopt;
    // Copied before the erase, which invalidates found.
    const Gap gap = *found;
    std::erase_if(gaps_, [&](const Gap& listed) { return listed.range == range; });
    return gap;
}

std::vector<EventRange> GapList::overlapping(const EventRange& range) const
{
    std::vector<EventRange> found = ranges();
    std::erase_if(found, [&](const EventRange& listed) { return !listed.overlaps(range); });
    return found;
}

// MARK: Filling

std::optional<GapList::Gap> GapList::beginFill(platform::Time now)
{
    if (filling_)
        return std::nullopt;
    // From the back, so the due gap with the highest lower end comes first.
    const auto due = std::find_if(gaps_.rbegin(), gaps_.rend(),
        [&](const Gap& gap) { return gap.attempts < mostAttempts_ && gap.notBefore <= now; });
    if (due == gaps_.rend())
        return std::nullopt;
    filling_ = due->range;
    return *due;
}

std::optional<platform::Time> GapList::nextFill() const
{
    std::optional<platform::Time> next;
    for (const Gap& gap : gaps_) {
        if (gap.attempts < mostAttempts_)
            next = std::min(next.value_or(gap.notBefore), gap.notBefore);
    }
    return next;
}

// MARK: Stuck gaps

std::int64_t GapList::stuckCount(std::uint64_t lower) const
{
    const auto count = stuck_.find(lower);
    return count == stuck_.end() ? 0 : count->second;
}

// Counts hang on the exact lower end: a gap that merging has moved to another one loses its count.
void GapList::pruneStuckCounts()
{
    std::erase_if(stuck_, [this](const auto& count) {
        return std::ranges::none_of(gaps_, [&](const Gap& gap) { return gap.range.lowerExclusive == count.first; });
    });
}

// filling_ stays, as a fill may be running; endFill resets it.
void GapList::clear()
{
    gaps_.clear();
    stuck_.clear();
}

// MARK: Texts

std::string GapList::gapsText() const
{
    // Attempts and waiting times are not written, so each launch starts with fresh ones.
    std::vector<std::string> items;
    for (const Gap& gap : gaps_)
        items.push_back(concat(gap.range.lowerExclusive, "-", gap.range.upperInclusive));
    return platform::join(items, ",");
}

std::string GapList::stuckText() const
{
    std::vector<std::string> items;
    for (const auto& [lower, count] : stuck_)
        items.push_back(concat(lower, ":", count));
    return platform::join(items, ",");
}

GapList::StuckCounts GapList::stuckCounts(std::string_view text)
{
    StuckCounts counts;
    for (const std::string& item : JournalMeta::list(text)) {
        std::vector<std::string> parts = platform::split(item, ':');
        std::erase(parts, "");
        // A malformed item is skipped and the others are kept: "10:2,7,30:1" gives the counts for
        // 10 and 30.
        if (parts.size() != 2)
            continue;
        const auto lower = JournalMeta::eventID(parts[0]);
        const auto count = JournalMeta::number(parts[1]);
        if (lower && count)
            counts[*lower] = *count;
    }
    return counts;
}

} // namespace corvane
