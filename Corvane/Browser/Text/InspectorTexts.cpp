#include "Corvane/Browser/Text/BrowserText.h"

#include "Corvane/Browser/Text/Fact.h"
#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Backups/FileLookup.h"
#include "Sources/Base/ByteSize.h"

namespace corvane {

using namespace wording;

std::string BrowserText::visibility(const HiddenReason& reason)
{
    const std::string name = platform::paths::lastComponent(reason.path);
    switch (reason.kind) {
    // tr: The inspector's Visibility. %@: the name of the item or of a folder around it.
    case HiddenReason::Kind::dotName: return localized({"Hidden: “%@” starts with a dot", name});
    // tr: The inspector's Visibility. %@: the name of the item or of a folder around it.
    case HiddenReason::Kind::hiddenFlag: return localized({"Hidden: Finder hides “%@”", name});
    case HiddenReason::Kind::yourChoice: break;
    }
    // tr: The inspector's Visibility. %@: the name of the item or of a folder around it.
    return localized({"Hidden by your choice for “%@”", name});
}

std::string BrowserText::visibilityHelp(const HiddenReason& reason)
{
    if (reason.kind == HiddenReason::Kind::yourChoice)
        // tr: Tooltip of the inspector's Visibility. “it”: the item.
        return localized({"You chose to show it under Hidden. Control-click it in the list to change that."});
    // tr: Tooltip of the inspector's Visibility. “it”: the item.
    return localized({"Finder doesn’t show it, so Quillmere lists it under Hidden. Control-click it in the list to "
                      "show it, or its folder, with the visible files."});
}

std::string BrowserText::shownByChoice(const std::string& path)
{
    // tr: The inspector's Visibility. %@: the name of the item or of a folder around it.
    return localized({"Shown by your choice for “%@”", platform::paths::lastComponent(path)});
}

std::string BrowserText::insidePackage(const std::string& package)
{
    // tr: The inspector's Visibility. %@: the package's name.
    return localized({"Inside the package “%@”", nameWithoutExtension(package)});
}

std::string BrowserText::kindName(ContentKind kind)
{
    switch (kind) {
    // tr: The inspector's Kind.
    case ContentKind::document: return localized({"Document"});
    // tr: The inspector's Kind.
    case ContentKind::application: return localized({"Application"});
    // tr: The inspector's Kind: an item in a Library folder.
    case ContentKind::library: return localized({"Library"});
    // tr: The inspector's Kind.
    case ContentKind::folder: return localized({"Folder"});
    case ContentKind::data: break;
    }
    // tr: The inspector's Kind: a file that is neither a document nor an application.
    return localized({"Data"});
}

std::optional<std::string> BrowserText::certaintyHelp(BrowseChange::Certainty certainty)
{
    if (certainty == BrowseChange::Certainty::nearBoundary)
        // tr: Tooltip of the inspector's Certainty.
        return localized({"Changed close to the backup time; it may belong to the backup before or after."});
    if (certainty == BrowseChange::Certainty::inferred)
        // tr: Tooltip of the inspector's Certainty.
        return localized({"Not observed: Quillmere inferred this from file events, or from what the backup after it "
                          "says, rather than seeing the item’s state in the backup."});
    return std::nullopt;
}

Fact BrowserText::onThisMac(const FileLookup& lookup, const std::string& path) const
{
    // tr: Label of the inspector's fact that tells what the item is now.
    Fact fact{.label = localized({"On this Mac"}), .value = {}};
    const std::optional<FileStat>& stat = lookup.stat();
    if (lookup.kind() == FileLookup::Kind::missing) {
        // tr: The inspector's On this Mac.
        fact.value = localized({"Not on this Mac"});
    } else if (!stat) {
        // tr: The inspector's On this Mac: the location can't be read.
        fact.value = localized({"Can’t check"});
        // tr: Tooltip of “Can’t check”.
        fact.help = localized({"Quillmere can’t read this location. Full Disk Access may be missing."});
    } else if (stat->isDataless) {
        fact.value = onThisMacCloud(path);
        // tr: Tooltip of “Only in iCloud, not downloaded”.
        fact.help = localized({"Time Machine doesn’t back up files that aren’t downloaded: the backups made since its "
                               "download was removed don’t hold it. Quillmere can’t tell from which backup on."});
    } else if (stat->state == ItemState::file) {
        const std::string size = ByteSize::string(stat->size, UILanguage::currentLocale());
        // tr: The inspector's On this Mac for a file: “1.2 MB, changed today, 14:10”, “…, changed Thu 1 Oct, 14:10”.
        fact.value = localized({"%@, changed %@", size, dateInSentence(stat->mtime)});
    } else {
        // tr: The inspector's On this Mac for a folder. %@: “today, 14:10”, “Thu 1 Oct, 14:10” (with its article).
        fact.value = localized({"changed %@", dateInSentence(stat->mtime)});
    }
    return fact;
}

std::string BrowserText::onThisMacCloud(const std::string& path)
{
    if (isInCloudStorage(path))
        // tr: The inspector's On this Mac for a placeholder of a cloud provider other than iCloud.
        return localized({"Only in the cloud, not downloaded"});
    // tr: The inspector's On this Mac for a placeholder in iCloud Drive.
    return localized({"Only in iCloud, not downloaded"});
}

std::string BrowserText::cloudOnlyCaption(const std::string& path)
{
    if (isInCloudStorage(path))
        // tr: Caption of a version card or a row: a placeholder of a cloud provider other than iCloud.
        return localized({"Only in the cloud"});
    // tr: Caption of a version card or a row: a placeholder in iCloud Drive.
    return localized({"Only in iCloud"});
}

std::string BrowserText::cloudOnlyHelp(BrowseChange::Certainty certainty, bool wasNotDeleted)
{
    if (certainty != BrowseChange::Certainty::certain)
        // tr: Tooltip of “Only in iCloud” in a file's history. “It”: the file.
        return localized({"It is only in the cloud on this Mac now, and the backups since then don’t hold it: most "
                          "likely its download was removed to save space. Quillmere didn’t see that in a backup, so it "
                          "may also have been deleted and made again in between."});
    // tr: Tooltip of “Only in iCloud” in a file's history. “Its”: the file's.
    const std::string removed =
        localized({"Its download was removed from this Mac to save space, and the cloud kept it. Time Machine doesn’t "
                   "back up files that aren’t downloaded, so the backups since then don’t hold it."});
    // tr: Last sentence of the tooltip of “Only in iCloud”. “It”: the file.
    return wasNotDeleted ? sentences({removed, localized({"It wasn’t deleted."})}) : removed;
}

std::string BrowserText::versionCount(std::int64_t count, bool isLowerBound)
{
    if (count < 1 && isLowerBound)
        // tr: How many versions of a file the backups hold, where some backups are not indexed.
        return localized({"None known"});
    if (count < 1)
        // tr: How many versions of a file the backups hold.
        return localized({inContext("versions", "None")});
    if (isLowerBound)
        // tr: How many versions of a file the backups hold, where some backups are not indexed.
        return localized({counted("At least %lld version", "At least %lld versions"), count});
    // tr: How many versions of a file the backups hold.
    return localized({counted("%lld version", "%lld versions"), count});
}

} // namespace corvane
