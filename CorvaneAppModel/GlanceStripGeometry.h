#pragma once

#include "CorvaneAppModel/GlanceStripSlot.h"
#include "CorvaneAppModel/StripDayNames.h"

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Where the week strip puts its bars, the block of the changes that are not backed up yet, and the days' names. Pure
/// functions, linear in the number of slots. Positions are points from the left edge of the strip's content.
struct GlanceStripGeometry {
    static constexpr double tallestBar = 44;
    static constexpr double breakWidth = 12;
    static constexpr double labelInset = 3; // from a label's x to its text

    using Slots = std::vector<GlanceStripSlot>;
    /// Gaps of a week or more: their days, under the identity of the slot after the gap.
    using Breaks = std::map<std::int64_t, std::int64_t>;

    /// The legend's entries that some tallies call for.
    struct Marks {
        bool deleted = false;
        bool none = false;    // a known backup without changed documents
        bool folders = false; // the same, but folders came or went
        bool unknown = false;

        friend bool operator==(const Marks&, const Marks&) = default;
    };

    /// What a layout depends on beside its slots.
    struct Room {
        double width = 0;
        double runLabelWidth = 0;       // of the label on a run of unknown backups
        std::optional<double> age = {}; // of the newest backup, in seconds
        bool isLate = false;            // backups are overdue: the pending block grows with `age`
    };

    struct Layout {
        struct Item {
            GlanceStripSlot slot;
            double x = 0;
            double width = 0;
            std::optional<std::int64_t> breakBefore; // the gap's days; its mark takes `breakWidth` in front of `x`

            friend bool operator==(const Item&, const Item&) = default;
        };
        struct Segment {
            double from = 0;
            double to = 0;

            friend bool operator==(const Segment&, const Segment&) = default;
        };

        std::vector<Item> items;
        double slotWidth = 0; // of an ordinary slot
        double barWidth = 0;
        double pendingX = 0;
        double pendingWidth = 0;
        bool byDay = false;   // the items are the slots of days
        bool scrolls = false; // the content is wider than the room

        double contentWidth() const { return pendingX + pendingWidth; }
        /// The baseline under the items, cut at the breaks.
        std::vector<Segment> segments() const;

        friend bool operator==(const Layout&, const Layout&) = default;
    };

    struct AxisLabel {
        double x = 0; // where its day begins
        std::string text;
        bool isToday = false;

        friend bool operator==(const AxisLabel&, const AxisLabel&) = default;
    };
    struct Axis {
        std::vector<double> marks; // between two days
        std::vector<AxisLabel> labels;
    };

    /// Consecutive unknown backups share a slot, unless they are thinned or listed with a later one. `tallies`: oldest
    /// first.
    static Slots slots(const std::vector<GlanceBackupTally>& tallies);
    static Breaks breaks(const Slots& slots, const platform::Calendar& calendar);
    static Marks marks(const std::vector<GlanceBackupTally>& tallies);
    /// Grows with the square root of `count`; `max` gives the tallest bar.
    static double barHeight(std::int64_t count, std::int64_t max);

    /// The first that fits: a slot for each backup, a slot for each day, a row that scrolls. `daySlots` may be empty.
    static Layout layout(
        const Slots& slots, const Breaks& breaks, const Slots& daySlots, const Breaks& dayBreaks, const Room& room);
    /// One list of slots, as wide as the room allows or, for a row that scrolls, as narrow as slots may be.
    static Layout fit(const Slots& slots, const Breaks& breaks, const Room& room, bool scrolls);

    /// Labels that would overlap are left out; that of today always stays. Without a backup of today it stands under
    /// the pending block. `measure` gives a label's width.
    static Axis axis(const Layout& layout, bool hasToday, const StripDayNames& names,
        const std::function<double(const std::string&)>& measure);
};

} // namespace corvane
