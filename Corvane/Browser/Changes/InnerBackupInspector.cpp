/*
 * Builds the inspector page for a backup whose changes are listed with a later one. The header's
 * newest backup supplies the name and disk, and its `listedWith` stretch supplies the explanation
 * and the link's target. From here the user can go to the later backup or start a search in the
 * backups.
 */
#include "Corvane/Browser/Changes/InnerBackupInspector.h"

#include "Corvane/Browser/Find/FindInBackupsBanner.h"
#include "Corvane/Browser/Find/FindInBackupsFolder.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Text/BackupLink.h"
#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace corvane {

Element InnerBackupInspector::body() const
{
    const BrowseBackup* backup = newestBackup(header);
    // Both checks must come before the stretch is read: a header may give no backup, or one
    // without a stretch, and either makes the page empty.
    if (!backup || !backup->listedWith)
        return {};
    const SpanningSet& stretch = *backup->listedWith;
    const BrowserText text = model->text();

    const Element title =
        VStack({.spacing = 2}, {
                                   Symbol("clock.badge.questionmark") | font(34) | foreground(Color::tertiary) |
                                       unspoken() | padding({.bottom = 8}),
                                   Text(text.backupName(backup->date)) | font(17, Weight::semibold),
                                   when(backup->disk,
                                       [](const std::string& disk) {
                                           return Text(disk) | font(Font::callout) | foreground(Color::secondary);
                                       }),
                               });
    // The link in the first line passes its backup to the handler, which has the model reveal it.
    const Element description = VStack({
        Text(text.listedWithLine(stretch.until, true)) | weight(Weight::semibold) |
            onBackupLink([this](std::int64_t later) { model->revealBackup(later); }),
        Text(text.innerBackupHelp(stretch)),
    });
    return EmptyPage(title, description, {Button(findInBackupsButtonTitle(), [this] { findInChosenFolder(model); })});
}

} // namespace corvane
