/*
 * Turns a TrackingStatus into the interface elements of one section: a title, a headline and a
 * grid with one row per entry. TrackingSection::body hands each row and the perform handler to
 * trackingRow, which adds a RowActionView when the row has a button or a detail line. Nothing is
 * changed here; a pressed button only passes its action's kind to the handler.
 */
#include "Corvane/Shell/TrackingSection.h"

#include "Corvane/Shell/AttentionColors.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {
namespace {

// Attention is the one tone with a colour of its own; a tone added later would show in the primary
// colour until it gets a case here.
Color toneColor(TrackingStatus::Tone tone)
{
    return tone == TrackingStatus::Tone::attention ? CorvaneAttention : Color::primary;
}

/// What stands below a row's text.
struct RowActionView {
    std::optional<TrackingStatus::Action> action;
    std::optional<std::string> detail;
    Handler<void(TrackingStatus::Action::Kind)> perform;

    Element body() const
    {
        return VStack({.alignment = Horizontal::leading, .spacing = 4},
            {
                when(action, [&] { return button(); }),
                when(detail,
                    [](const std::string& line) {
                        return Text(line) | font(11) | foreground(Color::secondary) | idealHeight() | selectable();
                    }),
            });
    }

    // Needs an action, as it dereferences one without a check; body calls it only when there is
    // one. The detail shown below the button also serves as its speech hint.
    Element button() const
    {
        return Button(action->title, [this] { perform(action->kind); }) | controlSize(ControlSize::small) |
               tooltip(action->help.value_or("")) | speech({.hint = detail});
    }
};

Element trackingHeadline(const TrackingStatus& status)
{
    return HStack({.spacing = 6},
               {
                   when(status.tone == TrackingStatus::Tone::attention,
                       [] { return Symbol("exclamationmark.triangle.fill") | unspoken(); }),
                   Text(status.headline) | font(13, Weight::semibold),
               }) |
           foreground(toneColor(status.tone));
}

Element trackingRow(const TrackingStatus::Row& row, const Handler<void(TrackingStatus::Action::Kind)>& perform)
{
    // Built only for a row with an action or a detail, so a plain row has no empty view under its
    // text.
    const auto actionView = [&] { return RowActionView{row.action, row.detail, perform}; };
    return GridRow({
        Text(row.label) | foreground(Color::secondary),
        VStack({.alignment = Horizontal::leading, .spacing = 6},
            {
                Text(row.text) | foreground(toneColor(row.tone)) | idealHeight() | selectable(),
                when(row.action || row.detail, actionView),
            }),
    });
}

} // namespace

Element TrackingSection::body() const
{
    // tr: Backup Health: title of the section about recording and indexing changes.
    const std::string title = UILanguage::localized("Change Tracking");
    // tr: VoiceOver label of the Change Tracking section. %@: its headline.
    const std::string label = UILanguage::localized({"Change Tracking: %@", status.headline});
    const Element rows = each(status.rows, &TrackingStatus::Row::id,
        [&](const TrackingStatus::Row& row) { return trackingRow(row, perform); });
    return VStack({.alignment = Horizontal::leading, .spacing = 8},
               {
                   Text(title) | font(11, Weight::semibold) | foreground(Color::secondary),
                   trackingHeadline(status),
                   Grid({.columnSpacing = 16, .rowSpacing = 6}, {rows}) | font(12),
               }) |
           speech({.label = label, .children = Speech::Children::contained});
}

} // namespace corvane
