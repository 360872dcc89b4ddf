#include "Corvane/Browser/Find/FindInBackupsTexts.h"

#include "Corvane/Browser/Compare/VersionReadErrorText.h"
#include "Corvane/Browser/History/HistoryTexts.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Corvane/Browser/Text/TextPieces.h"
#include "Sources/Backups/ReadError.h"
#include "Sources/Base/UILanguage.h"

namespace corvane::FindInBackupsTexts {

std::string folderName(const std::string& path, const BrowserText& text)
{
    const std::string shown = text.pathDisplay(path);
    const std::size_t separator = shown.rfind(wording::crumbSeparator);
    return separator == std::string::npos ? shown : shown.substr(separator + wording::crumbSeparator.size());
}

std::string status(const FindLooking& looking, const BrowserText& text)
{
    if (!looking.backup)
        // tr: Find in Backups: progress.
        return UILanguage::localized("Finding the backup to start in…");
    if (looking.source == BackupObservation::Source::mountedBackup)
        // tr: Find in Backups: progress. %@: the backup's date in-sentence form (“today, 14:10”).
        return UILanguage::localized(
            {"Reading the backup from %@, which Time Machine has open…", text.dateInSentence(looking.backup->date)});
    return HistoryTexts::opening(*looking.backup, looking.source != BackupObservation::Source::localSnapshot, text);
}

std::string header(const FindListing& listing, const BrowserText& text)
{
    const std::string folder = folderName(listing.folder, text);
    const platform::Time date = listing.backup.date;
    switch (text.dayOffset(date)) {
    case BrowserText::DayOffset::today:
        // tr: Find in Backups, above the listing. First %@: the folder's name; second: the backup's time of day.
        return UILanguage::localized({"In “%@” today, %@", folder, text.timeOfDay(date)});
    case BrowserText::DayOffset::yesterday:
        // tr: Find in Backups, above the listing. First %@: the folder's name; second: the backup's time of day.
        return UILanguage::localized({"In “%@” yesterday, %@", folder, text.timeOfDay(date)});
    case BrowserText::DayOffset::other: break;
    }
    // tr: Find in Backups, above the listing. First %@: the folder's name; second: the backup's date, “Tue 7 Oct,
    // 14:10”.
    return UILanguage::localized({"In “%@” on %@", folder, text.dateAndTime(date, BrowserText::DateForm::standalone)});
}

std::string noMatch(const std::string& name, const FindListing& listing, const BrowserText& text)
{
    const std::string folder = folderName(listing.folder, text);
    const platform::Time date = listing.backup.date;
    switch (text.dayOffset(date)) {
    case BrowserText::DayOffset::today:
        // tr: Find in Backups. The three %@: the name typed, the folder's name, the backup's time of day.
        return UILanguage::localized({"No match for “%@” in “%@” today, %@", name, folder, text.timeOfDay(date)});
    case BrowserText::DayOffset::yesterday:
        // tr: Find in Backups. The three %@: the name typed, the folder's name, the backup's time of day.
        return UILanguage::localized({"No match for “%@” in “%@” yesterday, %@", name, folder, text.timeOfDay(date)});
    case BrowserText::DayOffset::other: break;
    }
    // tr: Find in Backups. The three %@: the name typed, the folder's name, the backup's date (“Tue 7 Oct, 14:10”).
    return UILanguage::localized(
        {"No match for “%@” in “%@” on %@", name, folder, text.dateAndTime(date, BrowserText::DateForm::standalone)});
}

std::string problem(const FindProblem& problem, const BrowserText& text)
{
    const BrowseBackup& backup = problem.backup;
    const std::string date = text.dateInSentence(backup.date);
    switch (problem.kind) {
    case FindProblem::Kind::folderNotThere:
        // tr: Find in Backups. First %@: the folder's name; second: the backup's date in-sentence form (“today,
        // 14:10”).
        return UILanguage::localized({"“%@” isn’t in the backup from %@.", folderName(problem.folder, text), date});
    case FindProblem::Kind::onlyInCloud:
        // tr: Find in Backups. First %@: the folder's name; second: the backup's date in-sentence form (“today,
        // 14:10”).
        return UILanguage::localized(
            {"“%@” was only in iCloud in the backup from %@, so the backup doesn’t hold what was in it.",
                folderName(problem.folder, text), date});
    case FindProblem::Kind::diskNotConnected:
        return versionReadErrorText(
            ReadError::otherDiskNotConnected(backup.disk.value_or(""), backup.diskIsNetwork), backup, text);
    case FindProblem::Kind::notReadable:
        // tr: Find in Backups. %@: the backup's date in-sentence form (“today, 14:10”).
        return UILanguage::localized({"Quillmere can’t read this folder in the backup from %@. Full Disk Access may be "
                                      "missing, or the folder is protected.",
            date});
    case FindProblem::Kind::failed: return versionReadErrorText(ReadError::failed(problem.text), backup, text);
    case FindProblem::Kind::noBackups:
        // tr: Find in Backups.
        return UILanguage::localized(
            "There are no backups to look in: Time Machine’s list of backups is empty or can’t be read.");
    case FindProblem::Kind::notOnStartupDisk:
        // tr: Find in Backups, for a folder on another disk.
        return UILanguage::localized("Quillmere looks only at this Mac’s startup disk in your backups.");
    case FindProblem::Kind::noBackupLeft: break;
    }
    // tr: Find in Backups.
    return UILanguage::localized("That backup was removed meanwhile, and there is no older one.");
}

} // namespace corvane::FindInBackupsTexts
