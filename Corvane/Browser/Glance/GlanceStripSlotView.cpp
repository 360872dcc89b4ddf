/*
 * Draws one cell of the week strip, and the mark for a long gap between backups. The cell's body
 * chooses between a labelled ghost bar for an unknown run and backupMark, which draws a ring, a
 * ghost bar, a dot or a stacked bar for a single tally. Only hovering is kept in the cell itself.
 * The selection comes in through `selected` and changes go out through `select`, so a click shows
 * only once the owner passes the new value back in.
 */
#include "Corvane/Browser/Glance/GlanceStripSlotView.h"

#include "Corvane/Browser/Glance/GhostBar.h"
#include "Corvane/Browser/Glance/StripStyle.h"
#include "CorvaneAppModel/GlanceStripGeometry.h"
#include "Platform/Interface/Views.h"

#include <algorithm>
#include <cmath>

using namespace platform::ui;

namespace corvane {

namespace {

// The same for all unknown bars, as there is no count to scale them by.
constexpr double unknownBarHeight = 18;
constexpr double gapInBar = 1;

/// The deleted documents above the changed ones; both parts and their gap make the bar's height.
Element stackedBar(const GlanceBackupTally& tally, double width, std::int64_t maxCount, double strength)
{
    const double height = GlanceStripGeometry::barHeight(tally.total(), maxCount);
    const bool hasBoth = tally.deleted > 0 && tally.changed > 0;
    const double inner = hasBoth ? 0.5 : 1.5; // the radius of the corners where the parts meet
    // The total must be above zero here; backupMark draws a dot instead where it is not.
    const double deletedShare = static_cast<double>(tally.deleted) / static_cast<double>(tally.total());
    // For a bar 40 high with 1 of 4 deleted, the red part gets 10 and the changed part 40 - 10 - 1
    // = 29. With 1 of 100 deleted the share rounds to 0, and the minimum of 2 keeps the red
    // visible.
    const double deletedHeight = std::max(2.0, std::round(deletedShare * height));
    const double changedHeight = std::max(2.0, hasBoth ? height - deletedHeight - gapInBar : height);

    const Element deleted = when(tally.deleted > 0, [&] {
        return Shape::roundedRectangle(1.5, 1.5, inner, inner).filled(stripStyle::deletedColor.opacity(strength)) |
               frame(width, deletedHeight);
    });
    const Element changed = when(tally.changed > 0, [&] {
        return Shape::roundedRectangle(inner, inner, 0.5, 0.5).filled(stripStyle::changedColor.opacity(strength)) |
               frame(width, changedHeight);
    });
    return VStack({.spacing = gapInBar}, {deleted, changed});
}

Element unknownRunMark(double width, bool isDimmed)
{
    const Element label =
        Text(stripStyle::notKnown()) | font(stripStyle::runLabelFont) | foreground(Color::secondary) | idealSize();
    // The bar is 8 narrower than the cell, so `width` has to be greater than that.
    return VStack({.spacing = 3}, {label, GhostBar{} | frame(width - 8, unknownBarHeight)}) |
           opacity(isDimmed ? 0.5 : 1);
}

// The order of the checks matters: a backup listed with a later one gets its ring whether or not
// its tally is known, and the total is used only after the check for a known one.
Element backupMark(const GlanceStripSlotView& view, bool isDimmed)
{
    const GlanceBackupTally& tally = view.slot.tally();
    // The factors multiply: a thinned backup that is also dimmed has marks at 0.25 and bars at
    // about 0.16. Bars fade more than rings and ghosts do.
    const double markStrength = (tally.backup.isThinned ? 0.5 : 1) * (isDimmed ? 0.5 : 1);
    const double barStrength = (tally.backup.isThinned ? 0.45 : 1) * (isDimmed ? 0.35 : 1);
    const auto ghost = [&](double height) {
        return GhostBar{Color::secondary.opacity(markStrength)} | frame(std::max(5.0, view.barWidth), height);
    };

    if (view.slot.isListedWithLater())
        return Shape::circle().stroked(stripStyle::ringColor.opacity(markStrength), {}) | frame(5.2, 5.2) |
               padding({.bottom = 1.5});
    if (!tally.isKnown)
        return ghost(unknownBarHeight);

    // The cap for a partly known tally stands on top of the bar or dot and adds to its height, so
    // the bar keeps its scale.
    const Element partialCap = when(tally.isPartial, [&] { return ghost(5); });
    // Used only where no document changed or was deleted; the colour then still tells a change of
    // folders from no change at all.
    const Color dotColor = tally.hasFolderChange ? stripStyle::changedColor : stripStyle::unchangedColor;
    const Element bar = tally.total() > 0 ? stackedBar(tally, view.barWidth, view.maxCount, barStrength)
                                          : Shape::circle().filled(dotColor.opacity(barStrength)) | frame(4, 4) |
                                                padding({.bottom = 1.5});
    return VStack({.spacing = 2}, {partialCap, bar});
}

} // namespace

Element GlanceStripSlotView::body() const
{
    const auto hovered = state(false);
    const bool isSelected = selected == slot.lastBackupID();
    // With nothing selected no cell is dimmed, so the strip as a whole stands at full strength.
    const bool isDimmed = selected && !isSelected;
    // Clicks and the screen reader's press share this handler, so both clear the selection on the
    // selected cell.
    const Handler<> toggle = [this, isSelected] {
        select(isSelected ? std::nullopt : std::optional(slot.lastBackupID()));
    };
    // The selected cell keeps the highlight: a dot among dimmed dots would hardly show which one it is.
    const Color highlight = hovered || isSelected ? Color::primary.opacity(0.06) : Color::clear;
    // The frame comes before the highlight and the handlers, so these cover the whole cell and not
    // just a small dot or a low bar.
    return (slot.isUnknownRun() ? unknownRunMark(width, isDimmed) : backupMark(*this, isDimmed)) |
           frame(width, stripStyle::cellHeight, Alignment::bottom) | background(highlight, Shape::roundedRectangle(3)) |
           onHover([hovered](bool isOver) { hovered = isOver; }) | onTap(toggle) | tooltip(help) |
           speech({.label = help,
               .children = Speech::Children::ignored,
               .isButton = true,
               .isSelected = isSelected,
               .press = toggle});
}

Element GlanceStripBreak::body() const
{
    // tr: At a Glance's week strip: tooltip of the mark between two backups that lie far apart. %lld: 7 or more.
    const std::string help = wording::localized({"No backups for %lld days", days});
    return Canvas([](Drawing& drawing, Size size) {
        const double bottom = size.height - 1;
        const double middle = size.width / 2;
        Path strokes;
        // In a frame 12 wide and 20 high the strokes run from (2, 19) to (5, 13) and from (7, 19)
        // to (10, 13): parallel, and 8 wide together. They are centred, so a wider frame only adds
        // room at the sides.
        strokes.moveTo({middle - 4, bottom}).lineTo({middle - 1, bottom - 6});
        strokes.moveTo({middle + 1, bottom}).lineTo({middle + 4, bottom - 6});
        drawing.stroke(strokes, Color::secondary, {.hasRoundCaps = true});
    }) | tooltip(help) |
           speech({.label = help, .children = Speech::Children::ignored});
}

} // namespace corvane
