/*
 * Turns backup tallies into positions for a strip. Tallies become slots, slots give breaks, and
 * both go with a room into a layout, from which the baseline's segments and the day axis are
 * derived. StripWidths settles the widths first; fit then only adds them up from left to right.
 * Breaks are found by the ID of a slot's last backup, so they must be computed from the same slots
 * that they are passed with.
 */
#include "CorvaneAppModel/GlanceStripGeometry.h"

#include <algorithm>
#include <cmath>

namespace corvane {

namespace {

constexpr double shortestBar = 3;
constexpr double widestSlot = 22;
constexpr double narrowestSlot = 6;
constexpr double narrowestRun = 44;
constexpr double runLabelPadding = 8;
constexpr double pendingGap = 2;
constexpr double narrowestPending = 30;
constexpr double labelGap = 1;
constexpr std::int64_t daysOfBreak = 7;

// Widths in units: a unit is the width of an ordinary slot.
constexpr double runUnits = 2;
constexpr double listedUnits = 0.55;
constexpr double leastPendingUnits = 1.6;
constexpr double largestPendingShare = 0.25;
constexpr double ageOfLargestPending = 2 * platform::durations::day;

/// Shares a width between slots, runs and the pending block. Runs and the pending block scale with the slots until they
/// would be too narrow for their labels; then they keep a fixed width, and the slots share the rest.
class StripWidths {
public:
    StripWidths(const GlanceStripGeometry::Slots& slots, const GlanceStripGeometry::Breaks& breaks,
        const GlanceStripGeometry::Room& room, bool scrolls)
        : fixedRunWidth_(std::max(room.runLabelWidth + runLabelPadding, narrowestRun)), room_(room.width - pendingGap)
    {
        double listed = 0;
        for (const GlanceStripSlot& slot : slots) {
            runs_ += slot.isUnknownRun() ? 1 : 0;
            listed += slot.isListedWithLater() ? 1 : 0;
            room_ -= breaks.contains(slot.lastBackupID()) ? GlanceStripGeometry::breakWidth : 0;
        }
        // `size()` counts a listed slot as a whole one, so 0.45 is taken off for each: 10 slots,
        // of which 1 is a run and 2 are listed, give 10 - 1 - 0.9 = 8.1 units.
        singleUnits_ = static_cast<double>(slots.size()) - runs_ + listed * (listedUnits - 1);
        // A missing age compares as less than 0, so it is dereferenced only where it is set.
        if (room.isLate && room.age > 0) {
            const double share = largestPendingShare * std::min(*room.age / ageOfLargestPending, 1.0);
            // Solves share = p / (p + others) for p, so that the block gets its share of the whole
            // row: 12 plain slots and an age of two days or more give 0.25 * 12 / 0.75 = 4, a
            // quarter of 16 units.
            pendingUnits_ = std::max(leastPendingUnits, share * (singleUnits_ + runUnits * runs_) / (1 - share));
        }

        // Fixing one width narrows the slots, which can make the other one too narrow as well.
        for (bool changed = true; changed;) {
            // A pass sets at most one flag and none is ever cleared, so the third pass is the last
            // at the latest. In a room of 300, 20 plain slots first get 298 / 21.6 = 13.8; the
            // block would be 22.1 wide, is fixed at 30, and the slots end at 268 / 20 = 13.4.
            slot_ = scrolls ? narrowestSlot : sharedSlotWidth();
            changed = fixRunsIfTooNarrow() || fixPendingIfTooNarrow();
        }
    }

    double slot() const { return slot_; }
    double pending() const { return isPendingFixed_ ? narrowestPending : pendingUnits_ * slot_; }
    double of(const GlanceStripSlot& slot) const
    {
        if (slot.isUnknownRun())
            return areRunsFixed_ ? fixedRunWidth_ : runUnits * slot_;
        return slot.isListedWithLater() ? listedUnits * slot_ : slot_;
    }

private:
    double sharedSlotWidth() const
    {
        const double fixed = (areRunsFixed_ ? runs_ * fixedRunWidth_ : 0) + (isPendingFixed_ ? narrowestPending : 0);
        const double units =
            singleUnits_ + (areRunsFixed_ ? 0 : runUnits * runs_) + (isPendingFixed_ ? 0 : pendingUnits_);
        // Without slots and with a fixed block no units remain; the lower bound of 1 prevents a
        // division by zero.
        const double width = (room_ - fixed) / std::max(units, 1.0);
        // Zero where the fixed widths use up the room, which `layout` takes as not fitting.
        return width > 0 ? std::min(width, widestSlot) : 0;
    }
    bool fixRunsIfTooNarrow()
    {
        // The assignment is part of the result: true only in the pass that sets the flag, so the
        // loop can end.
        return !areRunsFixed_ && (areRunsFixed_ = runs_ > 0 && fixedRunWidth_ > runUnits * slot_);
    }
    bool fixPendingIfTooNarrow()
    {
        return !isPendingFixed_ && (isPendingFixed_ = pendingUnits_ * slot_ < narrowestPending);
    }

    double fixedRunWidth_;
    double room_; // for slots, runs and the pending block
    double runs_ = 0;
    double singleUnits_ = 0;
    double pendingUnits_ = leastPendingUnits;
    double slot_ = 0;
    bool areRunsFixed_ = false;
    bool isPendingFixed_ = false;
};

/// Day marks, and a label for every day that begins.
GlanceStripGeometry::Axis axisOfAllDays(const GlanceStripGeometry::Layout& layout, const StripDayNames& names)
{
    GlanceStripGeometry::Axis axis;
    std::optional<platform::Time> previous;
    for (const GlanceStripGeometry::Layout::Item& item : layout.items) {
        const GlanceStripSlot& slot = item.slot;
        const auto isOnNewDay = [&](const GlanceBackupTally& tally) {
            return !previous || !names.calendar.isSameDay(tally.date(), *previous);
        };
        if (previous && !item.breakBefore && isOnNewDay(slot.tallies.front()))
            axis.marks.push_back(item.x);
        // Searches the whole slot, since a run may start on the previous slot's day and go on:
        // after a slot of Monday, a run from Monday to Wednesday is labelled "Tue–Wed" and gets no
        // mark.
        if (const auto first = std::ranges::find_if(slot.tallies, isOnNewDay); first != slot.tallies.end())
            axis.labels.push_back({item.x, names.dayRangeText(first->date(), slot.lastDate())});
        previous = slot.lastDate();
    }
    return axis;
}

} // namespace

GlanceStripGeometry::Slots GlanceStripGeometry::slots(const std::vector<GlanceBackupTally>& tallies)
{
    Slots slots;
    bool isRunOpen = false;
    for (const GlanceBackupTally& tally : tallies) {
        // Any other tally gets its own slot and closes the open run: unknown, unknown, thinned,
        // unknown make three slots.
        const bool joinsRuns = !tally.isKnown && !tally.backup.isThinned && !tally.backup.listedWith;
        if (!joinsRuns || !isRunOpen)
            slots.emplace_back();
        slots.back().tallies.push_back(tally);
        isRunOpen = joinsRuns;
    }
    return slots;
}

GlanceStripGeometry::Breaks GlanceStripGeometry::breaks(const Slots& slots, const platform::Calendar& calendar)
{
    Breaks breaks;
    for (std::size_t later = 1; later < slots.size(); ++later) {
        // Measured between neighbouring slots, so a gap inside a run makes no break. If the
        // calendar has no answer, there is none either.
        const std::int64_t days =
            calendar.daysBetween(slots[later - 1].lastDate(), slots[later].firstDate()).value_or(0);
        if (days >= daysOfBreak)
            breaks[slots[later].lastBackupID()] = days;
    }
    return breaks;
}

GlanceStripGeometry::Marks GlanceStripGeometry::marks(const std::vector<GlanceBackupTally>& tallies)
{
    Marks marks;
    for (const GlanceBackupTally& tally : tallies) {
        marks.deleted |= tally.isKnown && tally.deleted > 0;
        if (tally.isKnown && tally.total() == 0)
            (tally.hasFolderChange ? marks.folders : marks.none) = true;
        // Independent of the marks above: a known but partial tally without changes sets this one
        // as well.
        marks.unknown |= (!tally.isKnown && !tally.backup.listedWith) || tally.isPartial;
    }
    return marks;
}

double GlanceStripGeometry::barHeight(std::int64_t count, std::int64_t max)
{
    if (count <= 0)
        return 0;
    const double share = static_cast<double>(count) / static_cast<double>(std::max<std::int64_t>(max, 1));
    // A quarter of the maximum gives 3 + 41 * 0.5 = 23.5. Even the smallest count stays visible,
    // and a count above `max` stops at the tallest bar.
    return shortestBar + (tallestBar - shortestBar) * std::min(1.0, std::sqrt(share));
}

GlanceStripGeometry::Layout GlanceStripGeometry::fit(
    const Slots& slots, const Breaks& breaks, const Room& room, bool scrolls)
{
    const StripWidths widths(slots, breaks, room, scrolls);
    Layout layout;
    layout.items.reserve(slots.size());
    double x = 0;
    for (const GlanceStripSlot& slot : slots) {
        std::optional<std::int64_t> breakBefore;
        // Must find the same breaks as StripWidths, which has already taken their widths off the
        // room.
        if (const auto gap = breaks.find(slot.lastBackupID()); gap != breaks.end()) {
            breakBefore = gap->second;
            x += breakWidth;
        }
        layout.items.push_back({slot, x, widths.of(slot), breakBefore});
        x += layout.items.back().width;
    }
    layout.slotWidth = widths.slot();
    layout.barWidth = std::clamp(std::round(0.6 * widths.slot()), 2.0, 12.0);
    layout.pendingX = x + pendingGap;
    layout.pendingWidth = widths.pending();
    layout.scrolls = scrolls;
    return layout;
}

GlanceStripGeometry::Layout GlanceStripGeometry::layout(
    const Slots& slots, const Breaks& breaks, const Slots& daySlots, const Breaks& dayBreaks, const Room& room)
{
    const auto fits = [&](const Slots& some, const Breaks& theirBreaks) {
        // Always tried without scrolling, because a scrolling row has the narrowest slots by
        // definition and would pass every time.
        return StripWidths(some, theirBreaks, room, false).slot() >= narrowestSlot;
    };
    const bool backupsFit = fits(slots, breaks);
    // Without day slots, the backups' own row is the one that scrolls.
    if (backupsFit || daySlots.empty())
        return fit(slots, breaks, room, !backupsFit);

    Layout days = fit(daySlots, dayBreaks, room, !fits(daySlots, dayBreaks));
    days.byDay = true;
    return days;
}

std::vector<GlanceStripGeometry::Layout::Segment> GlanceStripGeometry::Layout::segments() const
{
    std::vector<Segment> segments;
    for (const Item& item : items) {
        if (segments.empty() || item.breakBefore)
            segments.push_back({item.x, item.x});
        segments.back().to = item.x + item.width;
    }
    // Items have no width if `fit` was told not to scroll in a room that the fixed widths use up.
    std::erase_if(segments, [](const Segment& segment) { return segment.to <= segment.from; });
    return segments;
}

GlanceStripGeometry::Axis GlanceStripGeometry::axis(const Layout& layout, bool hasToday, const StripDayNames& names,
    const std::function<double(const std::string&)>& measure)
{
    Axis axis = axisOfAllDays(layout, names);
    if (!hasToday) {
        // One point before the block is the middle of the gap that `fit` leaves there.
        axis.marks.push_back(layout.pendingX - 1);
        axis.labels.push_back({layout.pendingX - 1, names.todayText});
    }

    std::vector<AxisLabel> placed;
    for (AxisLabel& label : axis.labels) {
        const auto overlapsLast = [&] {
            // Comparing with the last placed label is enough, as labels come from left to right.
            // One at 0 with a text 20 wide reaches to 0 + 3 + 20 + 1 = 24: a label at 23 overlaps,
            // one at 24 doesn't.
            return !placed.empty() && label.x < placed.back().x + labelInset + measure(placed.back().text) + labelGap;
        };
        label.isToday = label.text == names.todayText;
        // Today's label removes as many earlier ones as it needs; any other label gives way
        // itself.
        while (label.isToday && overlapsLast())
            placed.pop_back();
        if (!overlapsLast())
            placed.push_back(std::move(label));
    }
    axis.labels = std::move(placed);
    return axis;
}

} // namespace corvane
