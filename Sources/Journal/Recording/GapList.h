#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Base/EventRange.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// The gaps (event IDs that the journal lacks and the history may still hold), sorted by their lower ends. Each gap has
/// a limited number of attempts per launch. A gap whose fill broke off at the same place in several launches is
/// "stuck": it stays listed, but is not tried again.
class GapList {
public:
    struct Gap {
        EventRange range;
        std::int64_t attempts = 0;
        platform::Time notBefore{}; // when it may be tried again

        friend bool operator==(const Gap&, const Gap&) = default;
    };
    using StuckCounts = std::map<std::uint64_t, std::int64_t>; // launches, by the gap's lower end

    GapList(std::int64_t mostAttempts, std::int64_t stuckLaunches)
        : mostAttempts_(mostAttempts), stuckLaunches_(stuckLaunches)
    {}

    const std::vector<Gap>& gaps() const { return gaps_; }
    std::vector<EventRange> ranges() const;

    /// Adds a gap, minus the `excluded` ranges and the stuck gaps, and merges it with the gaps that it touches. The gap
    /// being filled is never merged, because the filler looks it up again by its range.
    void add(const Gap& gap, const std::vector<EventRange>& excluded);
    /// Removes and returns the gap with exactly this range.
    std::optional<Gap> remove(const EventRange& range);
    std::vector<EventRange> overlapping(const EventRange& range) const;

    /// The most recent gap that may be tried now; it is kept apart until `endFill`.
    std::optional<Gap> beginFill(platform::Time now);
    void endFill() { filling_.reset(); }
    const std::optional<EventRange>& filling() const { return filling_; }
    /// When the next gap may be tried; nothing where none has attempts left.
    std::optional<platform::Time> nextFill() const;
    bool hasFills() const { return filling_ || nextFill(); }

    bool isStuck(std::uint64_t lower) const { return stuckCount(lower) >= stuckLaunches_; }
    std::int64_t stuckCount(std::uint64_t lower) const;
    /// Counts one more launch whose fill broke off at `lower`, and returns the count.
    std::int64_t countStuck(std::uint64_t lower) { return ++stuck_[lower]; }
    void setStuckCounts(StuckCounts counts) { stuck_ = std::move(counts); }
    /// Forgets the counts of gaps that are not listed.
    void pruneStuckCounts();

    void clear();

    /// As the journal's settings keep them: "10-20,30-40" and "10:2,30:1".
    std::string gapsText() const;
    std::string stuckText() const;
    static StuckCounts stuckCounts(std::string_view text);

private:
    std::int64_t mostAttempts_;
    std::int64_t stuckLaunches_;
    std::vector<Gap> gaps_;
    std::optional<EventRange> filling_;
    StuckCounts stuck_;
};

} // namespace corvane
