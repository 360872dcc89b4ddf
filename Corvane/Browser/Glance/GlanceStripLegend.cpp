#include "Corvane/Browser/Glance/GlanceStripLegend.h"

#include "Corvane/Browser/Glance/GhostBar.h"
#include "Corvane/Browser/Glance/LegendFlow.h"
#include "Corvane/Browser/Glance/StripStyle.h"
#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace corvane {

using namespace wording;

namespace {

Element barSwatch(Color color) { return Shape::roundedRectangle(1.5).filled(color) | frame(8, 8); }

Element dotSwatch(Color color) { return Shape::circle().filled(color) | frame(4, 4) | frame(8, 8); }

/// An inner backup's ring, its bracket and the later backup's bar, in small.
Element innerBackupSwatch()
{
    return Canvas([](Drawing& drawing, Size) {
        drawing.stroke(Path().addEllipse({1, 1, 5, 5}), stripStyle::ringColor);
        drawing.stroke(
            Path().moveTo({3.5, 7.5}).lineTo({3.5, 9}).lineTo({11.5, 9}).lineTo({11.5, 7.5}), stripStyle::bracketColor);
        drawing.fill(Path().addRoundedRect({9.5, 1, 4, 6}, 1), stripStyle::changedColor);
    }) | frame(14, 10);
}

} // namespace

Element GlanceStripLegend::body() const
{
    Elements entries;
    const auto add = [&](Element swatch, std::string name) {
        entries.push_back(HStack({.spacing = 4}, {std::move(swatch), Text(std::move(name))}));
    };
    // tr: At a Glance's week strip: the legend of a bar.
    add(barSwatch(stripStyle::changedColor), localized({"Documents changed"}));
    if (marks.deleted)
        // tr: At a Glance's week strip: the legend of a bar's red part.
        add(barSwatch(stripStyle::deletedColor), localized({"Deleted"}));
    if (marks.folders)
        add(dotSwatch(stripStyle::changedColor), foldersAddedOrDeleted());
    if (marks.none)
        // tr: At a Glance's week strip: the legend of the dot for a backup with no document changed or deleted.
        add(dotSwatch(stripStyle::unchangedColor), localized({"No changes"}));
    if (marks.unknown)
        add(GhostBar{} | frame(8, 8), stripStyle::notKnown());
    if (hasInnerBackups)
        // tr: At a Glance's week strip: the legend of the ring for a backup known only together with a later one.
        add(innerBackupSwatch(), localized({"Known with the next backup"}));
    add(GhostBar{pendingColor(tone), false} | frame(8, 8), stripStyle::pendingName(tone == GlanceTone::running));

    return Arranged(LegendFlow{.spacing = 12, .lineSpacing = 4}, std::move(entries)) | fillWidth(Horizontal::leading) |
           font(11) | foreground(Color::secondary) | unspoken();
}

} // namespace corvane
