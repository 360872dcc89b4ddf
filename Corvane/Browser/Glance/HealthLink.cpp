#include "Corvane/Browser/Glance/HealthLink.h"

#include "Corvane/Browser/Glance/FirstFitting.h"
#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace corvane {

Element HealthLink::body() const
{
    const auto hovering = state(false);
    // The chevron always takes its room, so that the line doesn't wrap anew under the pointer.
    const StyledText chevron = colored("\u00A0›", hovering ? Color::tertiary : Color::clear);

    Elements versions;
    for (const std::string& words : wordings) {
        const bool isLast = &words == &wordings.back();
        versions.push_back(Text(StyledText(words) + chevron) |
                           lineLimit(isLast ? std::optional(maxLines) : std::nullopt) | idealHeight());
    }
    const Element label = Arranged(FirstFitting{maxLines}, std::move(versions)) | font(11) |
                          foreground(hovering ? Color::primary : Color::secondary) | clipped();
    // tr: A screen reader's hint for At a Glance's line under the week strip (“43 backups · back to 3 Sep (61 days)”)
    // and for its scan line (“Older backups: 3 of 31 scanned · …”).
    const std::string hint = wording::localized({"Opens Backup Health."});
    return Button(label, open) | plainButtons() | onHover([hovering](bool isOver) { hovering = isOver; }) |
           tooltip(help) | speech({.label = spokenLabel, .hint = hint});
}

} // namespace corvane
