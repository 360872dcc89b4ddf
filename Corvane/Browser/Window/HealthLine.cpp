#include "Corvane/Browser/Window/HealthLine.h"

#include "Corvane/Shell/AttentionColors.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {
namespace {

struct HealthWords {
    bool warns = false;
    std::string headline;
    std::optional<std::string> detail;
    std::string spokenState;
    std::optional<std::string> note = {};
};

HealthWords healthWords(const HealthLine& line)
{
    const WatchdogStatus& status = line.status;
    const auto& tracking = line.tracking;
    HealthWords words{
        status.tone == WatchdogStatus::Tone::attention, status.headline, status.subtitle, status.windowHeaderLabel()};
    if (words.warns)
        return words;
    if (tracking && tracking->tone == TrackingStatus::Tone::attention) {
        return {true, tracking->headline, tracking->subtitle,
            tracking->headline + (tracking->subtitle ? ", " + *tracking->subtitle : "")};
    }
    words.note = tracking && tracking->tone == TrackingStatus::Tone::note ? tracking->headline : line.backupsNote;
    return words;
}

std::string spokenHealth(const HealthWords& words)
{
    if (words.note) {
        // tr: VoiceOver label of the sidebar's health line. First %@: the backups' state, such as “Backed up, Studio
        // NAS, 12 min ago”; second %@: a quiet note, such as “Some changes may be missing” or “Old backups deleted”.
        return UILanguage::localized({"Backup Health: %@. %@", words.spokenState, *words.note});
    }
    // tr: VoiceOver label of the sidebar's health line. %@: the backups' state, such as “Backed up, Studio NAS, 12 min
    // ago”.
    return UILanguage::localized({"Backup Health: %@", words.spokenState});
}

} // namespace

Element HealthLine::body() const
{
    const HealthWords words = healthWords(*this);
    const auto smallPrint = [](const std::string& text) {
        return Text(text) | font(11) | foreground(Color::secondary) | lineLimit(2) | idealHeight();
    };
    const Element label =
        HStack({.alignment = Vertical::firstTextBaseline},
            {
                Symbol(words.warns ? "exclamationmark.triangle.fill" : "externaldrive") | font(13) |
                    foreground(words.warns ? CorvaneAttention : Color::secondary) | frame({.width = 18}),
                VStack({.alignment = Horizontal::leading, .spacing = 1},
                    {
                        Text(words.headline) | font(12, words.warns ? Weight::semibold : Weight::medium) |
                            foreground(words.warns ? CorvaneAttention : Color::primary) | idealHeight(),
                        when(words.detail, smallPrint),
                        when(words.note,
                            [&](const std::string& note) { return smallPrint(note) | padding({.top = 2}); }),
                    }) |
                    fillWidth(Horizontal::leading),
            }) |
        padding({.horizontal = 10, .vertical = 8}) |
        background(selected ? Color::primary.opacity(0.08) : Color::clear, Shape::roundedRectangle(8));

    // tr: Tooltip of the sidebar's health line.
    return Button(label, action) | plainButtons() | tooltip(UILanguage::localized("Open Backup Health")) |
           speech({.label = spokenHealth(words), .isSelected = selected}) |
           padding({.horizontal = 10, .top = 4, .bottom = 10});
}

} // namespace corvane
