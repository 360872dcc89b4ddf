#include "Corvane/Browser/History/RestoreErrorText.h"

#include "Corvane/Browser/Compare/VersionReadErrorText.h"
#include "Sources/Base/ByteSize.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Versions/RestoreError.h"

namespace corvane {

std::string restoreErrorText(const std::exception& error, const BrowseBackup& backup, const BrowserText& text)
{
    using Kind = RestoreError::Kind;
    const auto* const known = dynamic_cast<const RestoreError*>(&error);
    switch (known ? known->kind() : Kind::failed) {
    case Kind::read: return versionReadErrorText(*known->cause(), backup, text);
    case Kind::thinned: return thinnedBackupText(backup, text);
    case Kind::notEnoughSpace:
        // tr: Restore error under the Restore button. %@: a size, “1.2 GB”.
        return UILanguage::localized({"Not enough space there: it needs %@.",
            ByteSize::string(known->neededBytes(), UILanguage::currentLocale())});
    case Kind::destinationMissing:
        // tr: Restore error under the Restore button.
        return UILanguage::localized("The folder to restore to no longer exists.");
    case Kind::destinationNotWritable:
        // tr: Restore error under the Restore button.
        return UILanguage::localized("Quillmere can’t write to that folder. Choose another one.");
    case Kind::destinationInsideSnapshot:
        // tr: Restore error under the Restore button.
        return UILanguage::localized(
            "That folder is inside a snapshot or backup, which can’t be written. Choose another one.");
    case Kind::failed:
    case Kind::cancelled: break;
    }
    // tr: Restore error. %@: the system's error text (not translated).
    return UILanguage::localized({"The restore failed: %@", error.what()});
}

std::string anotherRestoreText()
{
    // tr: Note under the Restore button.
    return UILanguage::localized("Another restore is running.");
}

} // namespace corvane
