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
    const std::string time = change.changedAt ? text.approximateTime(*change.changedAt, backupDate) : "";
    return HStack({.spacing = 10},
               {
                   FileIcon{change.path, change.isFolder, 24},
                   VStack({.alignment = Horizontal::leading, .spacing = 1},
                       {
                           Text(change.name()) | truncated(Truncation::middle),
                           Text(text.pathDisplay(platform::paths::parent(change.path))) | font(11) |
                               foreground(Color::secondary) | truncated(Truncation::head),
                       }) |
                       fillWidth(Horizontal::leading),
                   Text(BrowserText::changeKind(change)) | foreground(Color::secondary) | idealSize() |
                       padding({.leading = 2}),
                   Text(isApproximate ? time + " ≈" : time) | foreground(Color::secondary) | equalDigits() |
                       lineLimit(1) | shrinkable(0.75) | frame({.width = 84, .alignment = Alignment::trailing}) |
                       tooltip(isApproximate ? approximateTimeHelp() : "") |
                       speech({.label = text.aboutTime(change, backupDate)}),
               }) |
           font(13) | padding({.vertical = 3}) | speech({.children = Speech::Children::combined});
}

} // namespace corvane
