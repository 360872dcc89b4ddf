/*
 * Lays out one change as a row: icon, name above folder, then kind and time. The time's wording is
 * worked out first, relative to the backup's date, and is then used in one of two arrangements.
 * Which one applies comes from an environment value that the surrounding list sets from its own
 * width, so the row does not measure itself.
 */
#include "Corvane/Browser/Changes/ChangeRow.h"

#include "Corvane/Browser/Changes/FileIcon.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {

std::string approximateTimeHelp()
{
    // tr: Help on a change time marked ≈.
    return UILanguage::localized(
        "About this time: Quillmere read this change from macOS’s file event history after the fact, so it placed it "
        "between the times it noted while running. Within a few minutes.");
}

Element ChangeRow::body() const
{
    const bool isApproximate = change.changedAt && change.changedAtIsApproximate;
    const std::string timeText = change.changedAt ? text.approximateTime(*change.changedAt, backupDate) : "";

    // Names are shortened in the middle, which keeps the extension visible. Folders are shortened
    // at the head, which keeps the innermost part.
    const Element name = Text(change.name()) | truncated(Truncation::middle);
    const Element folder = Text(text.pathDisplay(platform::paths::parent(change.path))) | font(11) |
                           foreground(Color::secondary) | truncated(Truncation::head);
    const Element kind = Text(BrowserText::changeKind(change)) | idealSize();
    // Without a time this part is left out. A long time shrinks to three quarters at most before
    // it is cut, and speech gets a full wording instead of the "≈" sign.
    const Element time = when(change.changedAt, [&] {
        return Text(isApproximate ? timeText + " ≈" : timeText) | equalDigits() | lineLimit(1) | shrinkable(0.75) |
               tooltip(isApproximate ? approximateTimeHelp() : "") |
               speech({.label = text.aboutTime(change, backupDate)});
    });
    // The wide form gives the time a fixed width of 84, so that the kinds line up from row to row.
    const Element kindAndTime =
        environment()[narrowChangeRows]
            ? VStack({.alignment = Horizontal::trailing, .spacing = 1}, {kind, time}) | font(11) | idealSize()
            : HStack({.spacing = 10}, {kind, time | frame({.width = 84, .alignment = Alignment::trailing})});

    return HStack({.spacing = 10},
               {
                   FileIcon{change.path, change.isFolder, 24},
                   VStack({.alignment = Horizontal::leading, .spacing = 1}, {name, folder}) |
                       fillWidth(Horizontal::leading),
                   kindAndTime | foreground(Color::secondary) | padding({.leading = 2}),
               }) |
           font(13) | padding({.vertical = 3}) | speech({.children = Speech::Children::combined});
}

} // namespace corvane
