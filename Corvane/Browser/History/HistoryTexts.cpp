#include "Corvane/Browser/History/HistoryTexts.h"

#include "Corvane/Browser/Text/BrowserText.h"
#include "Sources/Base/UILanguage.h"

namespace corvane::HistoryTexts {

std::string deleted()
{
    // tr: File history: label of the fact, and title of the card, that says when the item was deleted.
    return UILanguage::localized("Deleted");
}

std::string notOnThisMac()
{
    // tr: The inspector's “On this Mac” value: the item isn't there.
    return UILanguage::localized("Not on this Mac");
}

std::string placeholderHelp()
{
    // tr: File history: help of This Mac, for a file whose download was removed.
    return UILanguage::localized(
        "Time Machine doesn’t back up files that aren’t downloaded: the backups made since its "
        "download was removed don’t hold it. Quillmere can’t tell from which backup on.");
}

std::string cancel()
{
    // tr: Button that stops a restore, or the reading of the backups.
    return UILanguage::localized("Cancel");
}

std::string thisMac()
{
    // tr: Caption of the preview of the file as it is on this Mac now.
    return UILanguage::localized("This Mac");
}

std::string tryAgain()
{
    // tr: Button that repeats a read of the backups that failed.
    return UILanguage::localized("Try Again");
}

std::string opening(const BrowseBackup& backup, bool fromBackupDisk, const BrowserText& text)
{
    if (fromBackupDisk)
        // tr: Restore or version progress. %@: the backup's date in-sentence form (“today, 14:10”).
        return UILanguage::localized({"Opening the backup from %@…", text.dateInSentence(backup.date)});
    // tr: Restore or version progress.
    return UILanguage::localized("Opening the local snapshot…");
}

} // namespace corvane::HistoryTexts
