#include "Corvane/Browser/Glance/GlanceScanPanel.h"

#include "Corvane/Browser/Glance/HealthLink.h"
#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Interface/Views.h"
#include "Platform/Language/Wording.h"

#include <algorithm>

using namespace platform::ui;

namespace corvane {

using namespace wording;

namespace {

constexpr Color panelFill{{0, 0, 0, 0.035}, {1, 1, 1, 0.05}};
constexpr Color panelBorder{{0, 0, 0, 0.07}, {1, 1, 1, 0.08}};

struct HideButton {
    bool localDisk = false;
    Handler<> hide;

    Element body() const
    {
        const auto hovering = state(false);
        const Element cross = Symbol("xmark") | font(9, Weight::semibold) |
                              foreground(hovering ? Color::secondary : Color::tertiary) | frame(16, 16);
        // tr: What a screen reader calls the × on At a Glance's panel about older backups.
        const std::string label = localized({"Hide"});
        return Button(cross, hide) | plainButtons() | onHover([hovering](bool isOver) { hovering = isOver; }) |
               tooltip(help()) | speech({.label = label, .hint = hint()});
    }

    std::string help() const
    {
        if (localDisk)
            // tr: Tooltip of the × on At a Glance's scan line for a local backup disk.
            return localized({"Hide. Backup Health keeps showing the scan."});
        // tr: Tooltip of the × on At a Glance's panel. The quoted button title must match its translation.
        return localized({"Hide. “Scan Older Backups Now” stays in Backup Health."});
    }

    std::string hint() const
    {
        if (localDisk)
            // tr: A screen reader's hint for the × on At a Glance's scan line for a local backup disk.
            return localized({"Backup Health keeps showing the scan."});
        // tr: A screen reader's hint for the × on At a Glance's panel. The quoted title must match its translation.
        return localized({"“Scan Older Backups Now” stays in Backup Health."});
    }
};

Element progressRing(const BackfillPlan::Progress& progress)
{
    const double fraction =
        progress.total < 1 ? 0 : static_cast<double>(progress.scanned) / static_cast<double>(progress.total);
    return Canvas([fraction](Drawing& drawing, Size size) {
        const Rect ring = Rect{0, 0, size.width, size.height}.inset(2);
        drawing.stroke(Path().addEllipse(ring), Color::secondary.opacity(0.3), {.width = 2});
        if (fraction > 0) {
            drawing.stroke(Path().addArc(ring.center(), ring.width / 2, -90, 360 * std::min(fraction, 1.0)),
                Color::secondary, {.width = 2, .hasRoundCaps = true});
        }
    }) | frame(16, 16) |
           unspoken();
}

Element panelNote(const std::string& text)
{
    return Text(text) | font(11) | foreground(Color::secondary) | idealHeight() |
           frame({.maxWidth = 470, .alignment = Alignment::leading});
}

Element scanButton(const GlanceScanControl& control, const std::optional<std::string>& hint)
{
    return when(control.offer.action, [&](const TrackingStatus::Action& action) {
        return Button(action.title, [perform = control.perform, kind = action.kind] { perform(kind); }) |
               controlSize(ControlSize::small) | idealSize() | tooltip(action.help.value_or("")) |
               speech({.hint = hint});
    });
}

/// The title with no-break spaces inside its parts, so that it wraps only at its " · ".
std::string keepingPartsTogether(std::string_view title)
{
    std::vector<std::string> kept;
    for (std::size_t end; (end = title.find(partSeparator)) != title.npos;
         title.remove_prefix(end + partSeparator.size()))
        kept.push_back(platform::nonBreaking(title.substr(0, end)));
    kept.push_back(platform::nonBreaking(title));
    return parts(kept);
}

Element offerForm(const GlanceScanControl& control)
{
    const GlanceScanOffer& offer = control.offer;
    const Element action = when(offer.action.has_value(), [&] {
        return VStack({.alignment = Horizontal::leading, .spacing = 4},
                   {scanButton(control, offer.note), when(offer.note, panelNote)}) |
               padding({.top = 6});
    });
    const Element words = VStack({.alignment = Horizontal::leading, .spacing = 2},
        {Text(offer.title) | font(12, Weight::semibold) | idealHeight() | unspoken(), when(offer.body, panelNote),
            action});
    const Element symbol =
        Symbol("clock.arrow.circlepath") | font(13) | foreground(Color::secondary) | frame(16, 16) | unspoken();
    return HStack({.alignment = Vertical::top}, {symbol, words | fillWidth(Horizontal::leading)}) |
           padding({.top = 10, .leading = 10, .bottom = 11, .trailing = 30}) |
           speech({.label = offer.title, .children = Speech::Children::contained});
}

Element lineForm(const GlanceScanControl& control, const Handler<>& openHealth)
{
    const GlanceScanOffer& offer = control.offer;
    const auto line = [&](int maxLines) {
        // As high as the ring, so that a single line stands level with it.
        return HealthLink{{keepingPartsTogether(offer.title), offer.title}, maxLines, offer.title,
                   offer.help.value_or(""), openHealth} |
               frame({.minHeight = 16});
    };
    // The button is higher than the line; it reaches into the padding, so that the line stays level with the ring.
    const Element button = scanButton(control, offer.note ? offer.note : offer.detail);
    const Element buttonInLine = when(offer.action.has_value(), [&] { return button | frame({.height = 16}); });
    const Element progress = ViewThatFits(Axis::horizontal,
        {HStack({line(1), buttonInLine}), VStack({.alignment = Horizontal::leading, .spacing = 6}, {line(3), button})});
    const Element words =
        VStack({.alignment = Horizontal::leading, .spacing = 5}, {progress, when(offer.note, panelNote)});
    return HStack(
               {.alignment = Vertical::top}, {progressRing(offer.progress), words | fillWidth(Horizontal::leading)}) |
           padding({.vertical = 7, .leading = 10, .trailing = offer.hidable ? 34.0 : 10.0});
}

} // namespace

Element GlanceScanPanel::body() const
{
    const bool isOffer = control.offer.form == GlanceScanOffer::Form::offer;
    const Element hideButton = when(control.offer.hidable, [&] {
        return HideButton{control.offer.isLocalDisk, control.hide} |
               padding({.top = isOffer ? 8.0 : 7.0, .trailing = 8});
    });
    const Shape shape = Shape::roundedRectangle(8);
    return (isOffer ? offerForm(control) : lineForm(control, openHealth)) |
           frame({.maxWidth = 560, .alignment = Alignment::leading}) | background(panelFill, shape) |
           border(panelBorder, shape, 0.5) | overlay(hideButton, Alignment::topTrailing);
}

} // namespace corvane
