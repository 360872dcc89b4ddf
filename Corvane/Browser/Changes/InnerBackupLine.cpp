/*
 * Writes a one-line entry for a backup whose changes are listed with a later one, with a link to
 * that backup.
 */
#include "Corvane/Browser/Changes/InnerBackupLine.h"

#include "Corvane/Browser/Text/BackupLink.h"
#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace corvane {

Element InnerBackupLine::body() const
{
    // No backup, or one without a stretch, gives an empty element, so the stretch below can be
    // read without another check.
    const BrowseBackup* backup = newestBackup(header);
    if (!backup || !backup->listedWith)
        return {};
    const SpanningSet& stretch = *backup->listedWith;
    return Text(StyledText(text.innerGroupTitle(header) + " · ") + text.listedWithLine(stretch.until, true)) |
           font(11, Weight::semibold) | foreground(Color::tertiary) | tooltip(text.innerBackupHelp(stretch)) |
           onBackupLink(reveal) | padding({.vertical = 2});
}

} // namespace corvane
