#include "Corvane/Browser/Compare/VersionReadErrorText.h"

#include "Corvane/Browser/Text/BrowserText.h"
#include "Sources/Backups/ReadError.h"
#include "Sources/Base/ByteSize.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Browse/BrowseBackup.h"

namespace corvane {
namespace {

std::string otherDiskText(const std::string& date, const std::string& disk, bool isNetwork)
{
    if (isNetwork)
        // tr: Error under a version that can't be read, with several backup disks: the backup is on a network backup
        // disk (a NAS) whose backup isn't open (Time Machine opens it when it backs up; Quillmere opens nothing). First
        // %@: the backup's date in-sentence form (“today, 14:10”); second: the network disk's name.
        return UILanguage::localized({"The backup from %@ is on %@, whose backup isn’t open right now. Open Time "
                                      "Machine (or wait for its next backup), then try again.",
            date, disk});
    // tr: Error under a version that can't be read, with several backup disks: the backup's own disk isn't connected
    // (nothing is connected by Quillmere). First %@: the backup's date in-sentence form (“today, 14:10”); second: the
    // disk's name.
    return UILanguage::localized(
        {"The backup from %@ is on %@, which isn’t connected. Connect it, then try again.", date, disk});
}

} // namespace

std::string versionReadErrorText(const std::exception& error, const BrowseBackup& backup, const BrowserText& text)
{
    using Kind = ReadError::Kind;
    const std::string date = text.dateInSentence(backup.date);
    const auto* const known = dynamic_cast<const ReadError*>(&error);
    switch (known ? known->kind() : Kind::failed) {
    case Kind::otherDiskNotConnected:
        if (const std::string disk = known->text().value_or(""); !disk.empty())
            return otherDiskText(date, disk, known->isNetwork());
        [[fallthrough]];
    case Kind::destinationNotConnected: return diskNotConnectedText();
    case Kind::tooLarge:
        // tr: Error under a version that can't be read. %@: a file size, “1.2 GB”.
        return UILanguage::localized(
            {"Too large to preview (%@).", ByteSize::string(known->size().value_or(0), UILanguage::currentLocale())});
    case Kind::needsClick:
    case Kind::cancelled:
        // tr: Error under a version that can't be read. %@: the backup's date in-sentence form (“today, 14:10”).
        return UILanguage::localized({"The backup from %@ wasn’t read.", date});
    case Kind::backupNotOnDestination:
        // tr: Error under a version that can't be read. %@: the backup's date in-sentence form (“today, 14:10”).
        return UILanguage::localized(
            {"The backup disk no longer holds the backup from %@. Time Machine may have removed it.", date});
    case Kind::snapshotGone:
        // tr: Error under a version that can't be read. %@: the backup's date in-sentence form (“today, 14:10”).
        return UILanguage::localized({"The local snapshot of the backup from %@ was removed meanwhile.", date});
    case Kind::fileNotInBackup:
        // tr: Error under a version that can't be read. %@: the backup's date in-sentence form (“today, 14:10”).
        return UILanguage::localized({"The backup from %@ doesn’t hold this file.", date});
    case Kind::isFolder:
        // tr: Error under a version that can't be read.
        return UILanguage::localized("Folders aren’t previewed.");
    case Kind::notPermitted:
        // tr: Error under a version that can't be read. %@: the backup's date in-sentence form (“today, 14:10”).
        return UILanguage::localized(
            {"Quillmere isn’t allowed to read the backup from %@. Full Disk Access may be missing.", date});
    case Kind::onlyInCloud:
        // tr: Error under a version that can't be read, and a restore error: the backup's local snapshot holds only a
        // placeholder (“Optimize Mac Storage” had removed the download). %@: the backup's date in-sentence form
        // (“today, 14:10”).
        return UILanguage::localized({"The backup from %@ doesn’t hold this file: it was only in the cloud then, and "
                                      "Time Machine doesn’t back up files that aren’t downloaded.",
            date});
    case Kind::failed: break;
    }
    // tr: Error under a version that can't be read. First %@: the backup's date in-sentence form (“today, 14:10”);
    // second: the reason, lowercase, or the system's error text.
    return UILanguage::localized({"The backup from %@ can’t be read: %@", date, error.what()});
}

std::string diskNotConnectedText()
{
    // tr: Error under a version that can't be read.
    return UILanguage::localized(
        "The backup disk isn’t connected. Open Time Machine (or wait for the next backup), then try again.");
}

std::string thinnedBackupText(const BrowseBackup& backup, const BrowserText& text)
{
    // tr: Restore error, and a note where a version can't be shown. %@: the backup's date in-sentence form (“today,
    // 14:10”).
    return UILanguage::localized({"Time Machine has removed the backup from %@, and no local snapshot of it is left.",
        text.dateInSentence(backup.date)});
}

} // namespace corvane
