/*
 * Draws the week strip for the width it is given and turns clicks and keys into a new selection.
 * body() keeps only the measured width and the focus as state; on each pass it builds a
 * LaidOutStrip, which settles the resolution, the set of bars and the selected bar once, so that
 * the bars and the line below agree. A bar is identified throughout by the last backup ID of its
 * slot, called its key. The selection belongs to the owner: the strip reports a wish through
 * select and shows what comes back in selected.
 */
#include "Corvane/Browser/Glance/GlanceStrip.h"

#include "Corvane/Browser/Glance/GhostBar.h"
#include "Corvane/Browser/Glance/GlanceStripAxis.h"
#include "Corvane/Browser/Glance/GlanceStripLegend.h"
#include "Corvane/Browser/Glance/GlanceStripSlotView.h"
#include "Corvane/Browser/Glance/StripStyle.h"
#include "Corvane/Browser/Text/BackupLink.h"
#include "Platform/Interface/Views.h"
#include "Platform/Language/Numbers.h"

#include <algorithm>

using namespace platform::ui;

namespace corvane {

using namespace wording;

namespace {

// Serves as the ideal width of the words, so that their real length doesn't decide whether the
// link fits beside them.
constexpr double leastSelectionWordsWidth = 160;

/// The strip as it is laid out for one width.
class LaidOutStrip {
public:
    // Each of these members builds on earlier ones: bars_ needs layout_, and selectedKey() reads
    // bars_ and layout_. They are initialized in the order of their declaration, not of this list.
    // strip.data must not be null.
    LaidOutStrip(const GlanceStrip& strip, double width)
        : strip_(strip),
          data_(*strip.data),
          width_(width),
          layout_(layoutFor(strip, width)),
          bars_(layout_.byDay ? data_.days : data_.backups),
          selectedKey_(selectedKey())
    {}

    Element barsArea(const State<bool>& hasFocus) const
    {
        // The width is 0 until the first measurement arrives. The clear shape takes up the space
        // meanwhile, so that there is something to measure.
        if (!(width_ > 0))
            return Shape::rectangle().filled(Color::clear);
        const Element area =
            layout_.scrolls
                ? ScrollView({.axis = Axis::horizontal, .hasIndicators = false, .opensAtEnd = true}, content())
                : content();
        constexpr double ringDistance = 4;
        // The ring is drawn 4 outside the bars, and the negative padding takes that distance back,
        // so focus doesn't move the layout. Without focus the border stays in place but is clear.
        const Color ring = hasFocus ? Color::accent.opacity(0.55) : Color::clear;
        return area | padding(ringDistance) | border(ring, Shape::roundedRectangle(7), 3) | padding(-ringDistance) |
               focused(hasFocus) | onKey(keyHandler());
    }

    Element lineBelow() const
    {
        // A selected backup that has no bar here leaves selectedKey_ empty, so the legend appears
        // as if nothing were selected.
        if (selectedKey_)
            return selectionLine(*selectedKey_);
        // The legend explains inner backups only with a bar for each backup, since the axis draws
        // no brackets in the layout by day.
        return GlanceStripLegend{bars_.marks, !layout_.byDay && !data_.inner.empty(), strip_.tone};
    }

private:
    // Static because it runs while the members are still being initialized; it may use only its
    // parameters.
    static GlanceStripGeometry::Layout layoutFor(const GlanceStrip& strip, double width)
    {
        if (!(width > 0))
            return {};
        // Without a newest backup there is no age, which is not the same as an age of 0.
        const GlanceStripGeometry::Room room{.width = width,
            .runLabelWidth = textSize(stripStyle::notKnown(), stripStyle::runLabelFont).width,
            .age = strip.newest ? std::optional(strip.text.now - *strip.newest) : std::nullopt,
            .isLate = strip.tone == GlanceTone::attention};
        // Both resolutions go in, and the layout that comes out tells by byDay which one was
        // taken.
        const GlanceStripData& data = *strip.data;
        return GlanceStripGeometry::layout(
            data.backups.slots, data.backups.breaks, data.days.slots, data.days.breaks, room);
    }

    /// The key of the slot that shows the selected backup at this resolution.
    std::optional<std::int64_t> selectedKey() const
    {
        // The selection may be a backup that shares a bar with others, so it is translated into
        // the key of that bar. Suppose backups 41 and 42 fall on one day whose bar has the key 42:
        // by day, 41 has no help of its own, and dayOf leads from 41 to 42. A backup with its own
        // entry in help is its own key.
        if (!strip_.selected || !data_.showsSlot(*strip_.selected))
            return std::nullopt;
        if (bars_.help.contains(*strip_.selected))
            return strip_.selected;
        const auto& holders = layout_.byDay ? data_.dayOf : data_.runOf;
        const auto holder = holders.find(*strip_.selected);
        return holder == holders.end() ? std::nullopt : std::optional(holder->second);
    }

    Element content() const
    {
        // A scrolling strip needs its full content width as a fixed frame; otherwise the frame
        // leaves the width open. The axis comes first in the stack and so lies behind the bars.
        const double width = layout_.scrolls ? layout_.contentWidth() : width_;
        return ZStack(Alignment::topLeading,
                   {
                       glanceStripAxis(data_, layout_, strip_.text, width),
                       each(
                           layout_.items, [](const auto& item) { return item.slot.lastBackupID(); },
                           [this](const auto& item) { return cell(item); }),
                       pendingBlock() | offset(layout_.pendingX, 0),
                   }) |
               frame(
                   {.width = layout_.scrolls ? std::optional(width) : std::nullopt, .height = stripStyle::areaHeight});
    }

    Element cell(const GlanceStripGeometry::Layout::Item& item) const
    {
        const std::int64_t key = item.slot.lastBackupID();
        Element bar = GlanceStripSlotView{
            item.slot, item.width, layout_.barWidth, bars_.maxCount, bars_.barHelp(key), selectedKey_, strip_.select};
        // The value appears when this bar becomes the selected one, which brings it into view when
        // the arrow keys move past the visible part.
        if (layout_.scrolls)
            bar = bar | revealed(selectedKey_ == key ? std::optional(1) : std::nullopt);
        if (!item.breakBefore)
            return bar | offset(item.x, 0);
        // item.x is the left edge of the bar itself. The stack with the break mark therefore
        // starts one breakWidth earlier, which leaves the bar where the axis expects it.
        const Element mark =
            GlanceStripBreak{*item.breakBefore} | frame(GlanceStripGeometry::breakWidth, stripStyle::cellHeight + 4);
        return HStack({.alignment = Vertical::top, .spacing = 0}, {mark, bar}) |
               offset(item.x - GlanceStripGeometry::breakWidth, 0);
    }

    // Shows what is still waiting for a backup. While pending is unknown, the block has a question
    // mark and a fixed height of 18, so that it can't be mistaken for zero.
    Element pendingBlock() const
    {
        const std::optional<GlancePending>& pending = strip_.pending;
        std::string count = "?";
        std::string legend = stripStyle::pendingName(strip_.tone == GlanceTone::running);
        double height = 18;
        if (pending) {
            // Three documents and one project give "4", or "4+" if the count may be incomplete.
            const std::int64_t total = pending->documents + pending->projects;
            count = platform::numberText(total, strip_.text.locale) + (pending->mayBeIncomplete ? "+" : "");
            legend = parts(
                {legend, BrowserText::pendingCount(pending->documents, pending->projects, pending->mayBeIncomplete)
                             .value_or("")});
            // Uses the same maximum as the real bars, so the heights can be compared. The minimum
            // of 5 keeps a small count visible.
            height = std::max(5.0, GlanceStripGeometry::barHeight(total, bars_.maxCount));
        }

        const Color color = pendingColor(strip_.tone);
        const Element label = Text(count) | font(11, Weight::semibold) | equalDigits() | lineLimit(1) |
                              shrinkable(0.6) | idealHeight() |
                              foreground(strip_.tone == GlanceTone::attention ? color : Color::secondary);
        return VStack({.spacing = 0}, {label, GhostBar{color, false} | frame({.height = height})}) |
               frame(layout_.pendingWidth, stripStyle::cellHeight, Alignment::bottom) |
               background(color.opacity(0.08), Shape::roundedRectangle(3, 3, 0, 0)) | tooltip(legend) |
               speech({.label = legend, .children = Speech::Children::ignored});
    }

    // The key must come from bars_, as selectedKey_ and the keys of the cells do; the result of
    // the search is dereferenced without a check.
    const GlanceStripSlot& slotWithKey(std::int64_t key) const
    {
        return *std::ranges::find(bars_.slots, key, &GlanceStripSlot::lastBackupID);
    }

    /// The tooltip's words; for an inner backup with a link to the later one.
    StyledText selectionWords(std::int64_t key) const
    {
        // Only the layout by backup distinguishes inner backups. Everything else takes the
        // prepared help text, and at() requires that the key has one.
        const auto stretch = data_.inner.find(key);
        if (layout_.byDay || stretch == data_.inner.end())
            return bars_.help.at(key);
        const BrowseBackup& backup = slotWithKey(key).tally().backup;
        const std::string name =
            parts({strip_.text.dateAndTime(backup.date, BrowserText::DateForm::standalone), backup.disk.value_or("")});
        return StyledText(name + std::string(partSeparator)) + strip_.text.listedWithLine(stretch->second.until, true);
    }

    std::string showTitle(std::int64_t key) const
    {
        // A day with a single backup gets the plain title, because "last" would suggest that there
        // are others.
        const auto isSeveral = [](const GlanceBackupTally& tally) { return tally.backups > 1; };
        if (layout_.byDay && std::ranges::any_of(slotWithKey(key).tallies, isSeveral))
            // tr: At a Glance's week strip: link under a selected day of several backups.
            return localized({"Show Day’s Last Backup in All Changes"});
        // tr: At a Glance's week strip: link under a selected backup; opens All Changes there.
        return localized({"Show in All Changes"});
    }

    Element selectionLine(std::int64_t key) const
    {
        // A click on a link to a later backup selects it in the strip; it doesn't open All
        // Changes. The link beside the words does that, and it is absent if the backup isn't
        // listed there.
        const Element words = Text(selectionWords(key)) | foreground(Color::secondary) | lineLimit(1) |
                              tooltip(bars_.barHelp(key)) | fillWidth(Horizontal::leading) |
                              onBackupLink([select = strip_.select](std::int64_t later) { select(later); });
        const Element link = when(strip_.listed(key),
            [&] { return Button(showTitle(key), [show = strip_.show, key] { show(key); }) | linkButtons(); });
        // In a narrow strip the link would leave no room for the words, so it goes below them.
        return ViewThatFits(Axis::horizontal,
                   {HStack(
                        {.spacing = 20}, {words | frame({.idealWidth = leastSelectionWordsWidth}), link | idealSize()}),
                       VStack({.alignment = Horizontal::leading, .spacing = 4}, {words, link | idealHeight()})}) |
               font(11);
    }

    Handler<bool(const KeyPress&)> keyHandler() const
    {
        // The keys and the selection are copied into the handler, because this LaidOutStrip is
        // gone once body() returns. The order of the slots is the order in which the arrows move.
        std::vector<std::int64_t> keys;
        for (const GlanceStripSlot& slot : bars_.slots)
            keys.push_back(slot.lastBackupID());
        // A handler keeps the view alive that made it, so it may refer to `strip_`.
        return [&strip = strip_, keys = std::move(keys), selected = selectedKey_](const KeyPress& press) {
            // If the selected backup isn't listed, Return falls through to keyAfterPress(), which
            // doesn't know the key, and so stays unhandled.
            if (press == KeyPress{Key::enter} && selected && strip.listed(*selected)) {
                strip.show(*selected);
                return true;
            }
            // At either end the arrows yield the same key again. The press still counts as handled
            // and doesn't travel on to another view.
            const std::optional<std::int64_t> next = keyAfterPress(keys, selected, press);
            if (next)
                strip.select(next);
            return next.has_value();
        };
    }

    /// Without a selection the arrows begin with the newest bar.
    static std::optional<std::int64_t> keyAfterPress(
        const std::vector<std::int64_t>& keys, std::optional<std::int64_t> selected, const KeyPress& press)
    {
        // No selection counts as a position just behind the last bar. With five bars that is 5:
        // Left gives 4, and Right gives 6, which is limited to 4, so both reach the newest. A
        // selected key that isn't among the keys starts from the same position.
        const std::ptrdiff_t count = std::ssize(keys);
        std::ptrdiff_t index = selected ? std::ranges::find(keys, *selected) - keys.begin() : count;
        if (press == KeyPress{Key::left})
            --index;
        else if (press == KeyPress{Key::right})
            ++index;
        else if (press == KeyPress{Key::home})
            index = 0;
        else if (press == KeyPress{Key::end})
            index = count;
        else
            return std::nullopt;
        // The test for an empty list has to come first, since clamp() must not be called with an
        // upper limit of -1 below the lower limit of 0.
        return keys.empty() ? std::nullopt
                            : std::optional(*(keys.begin() + std::clamp<std::ptrdiff_t>(index, 0, count - 1)));
    }

    // This order is also the order of initialization, so layout_ has to stay before bars_, and
    // both before selectedKey_.
    const GlanceStrip& strip_;
    const GlanceStripData& data_;
    const double width_;
    const GlanceStripGeometry::Layout layout_;
    const GlanceStripData::Bars& bars_;
    const std::optional<std::int64_t> selectedKey_;
};

std::string stripLabel(const GlanceStrip& strip)
{
    // days is used only for the usual span; a strip that reaches further back names its first day
    // instead.
    if (strip.data->byDate)
        // tr: What a screen reader calls the week strip where it reaches further back than usual. %@: “16 Nov”.
        return localized({"Backups from %@ to today", strip.text.shortDay(strip.data->since)});
    // tr: What a screen reader calls the week strip. %lld: 7.
    return localized({"Backups of the last %lld days", strip.days});
}

} // namespace

Element GlanceStrip::body() const
{
    const auto width = state(0.0);
    const auto hasFocus = state(false);
    const LaidOutStrip strip(*this, width);
    // The height is fixed before anything is known of the width, so the line below doesn't jump
    // when the bars appear. The size is taken after fillWidth, so that it reflects the available
    // room. A new width then leads to a new layout.
    const Element bars = strip.barsArea(hasFocus) | frame({.height = stripStyle::areaHeight}) |
                         fillWidth(Horizontal::leading) | onSize([width](Size size) { width = size.width; });
    return VStack({.alignment = Horizontal::leading}, {bars, strip.lineBelow()}) |
           speech({.label = stripLabel(*this), .children = Speech::Children::contained});
}

} // namespace corvane
