/*
 * Lists one folder of a mounted backup and turns its items into entries, with a signature where
 * the backup really holds a file or link. A failure on the folder itself ends the listing with a
 * `ReadError`, while an item without file info is just left out. Sorting works in place, and the
 * filters return pointers into `entries` in its current order, so sorting or changing that vector
 * afterwards makes earlier results stale.
 */
#include "Sources/Versions/BackupFolder.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Placeholders.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/NameOrder.h"
#include "Sources/Backups/Disks/DatalessFlag.h"
#include "Sources/Backups/ReadError.h"
#include "Sources/Base/FileExtension.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Browse/BrowseSearch.h"

#include <algorithm>
#include <cerrno>

namespace corvane {

namespace files = platform::files;
namespace paths = platform::paths;
using platform::FileInfo;

namespace {

constexpr int countedFolders = 100;

// macOS reports `EDEADLK` when a cloud placeholder would have to be downloaded but that is
// refused, so it must not end up among the general failures.
ReadError listingError(const platform::SystemError& error)
{
    switch (error.number()) {
    case EDEADLK: return ReadError::Kind::onlyInCloud;
    case ENOENT: return ReadError::Kind::fileNotInBackup;
    case EPERM:
    case EACCES: return ReadError::Kind::notPermitted;
    default: return ReadError::failed(platform::errorText(error.number()));
    }
}

// An unreadable folder gives nothing instead of 0, so that it can't pass for an empty one.
std::optional<std::int64_t> visibleItems(const std::string& folder)
{
    try {
        const std::vector<std::string> names = files::contents(folder);
        return std::count_if(names.begin(), names.end(), [](const std::string& name) { return name.front() != '.'; });
    } catch (const platform::SystemError&) {
        return std::nullopt;
    }
}

BackupFolderEntry entryOf(const std::string& name, const std::string& path, const FileInfo& info)
{
    using Kind = BackupFolderEntry::Kind;
    BackupFolderEntry entry;
    entry.name = name;
    // The file info counts nanoseconds and `Time` seconds: 1,500,000,000 becomes 1.5.
    entry.modified = {static_cast<double>(info.modifiedNanoseconds) / 1e9};
    entry.isOnlyInCloud = DatalessFlag::isSet(files::flags(path));
    const bool isFolder = info.kind == FileInfo::Kind::folder;
    if (isFolder) {
        // A placeholder with a package's extension stays a plain folder.
        entry.kind = !entry.isOnlyInCloud && isPackageExtension(name) ? Kind::package : Kind::folder;
    } else if (entry.isOnlyInCloud || info.kind != FileInfo::Kind::other) {
        // A placeholder that is no folder becomes a file, whatever kind its info names. It keeps
        // its size but gets no signature, so `observation` has nothing to offer for it.
        const bool isLink = !entry.isOnlyInCloud && info.kind == FileInfo::Kind::link;
        entry.kind = isLink ? Kind::symlink : Kind::file;
        entry.size = info.size;
        if (!entry.isOnlyInCloud)
            entry.signature = {isLink ? VersionSignature::Kind::symlink : VersionSignature::Kind::file, info.size,
                info.modifiedNanoseconds};
    } else {
        entry.kind = Kind::other;
    }
    return entry;
}

} // namespace

std::string BackupFolderEntry::path(const std::string& folder) const { return paths::append(folder, name); }

std::optional<BackupObservation> BackupFolderEntry::observation(const std::string& folder, const BrowseBackup& backup,
    BackupObservation::Source source, platform::Time readAt) const
{
    if ((kind != Kind::file && kind != Kind::symlink) || !signature || isOnlyInCloud)
        return std::nullopt;
    return BackupObservation(path(folder), backup.id, std::nullopt, BackupObservation::State::present, signature,
        std::nullopt, source, readAt);
}

std::vector<BackupFolderEntry> BackupFolderEntry::entries(
    const std::string& folder, const CountsItems& countsItems, const std::function<bool()>& isCancelled)
{
    std::vector<std::string> names;
    try {
        // This stands inside the `try` so that a `SystemError` from the check is translated like
        // one from the listing.
        files::checkPlaceholder(folder);
        names = files::contents(folder);
    } catch (const platform::SystemError& error) {
        throw listingError(error);
    }
    std::vector<BackupFolderEntry> entries;
    int counted = 0;
    for (const std::string& name : names) {
        // Cancelling throws away the entries collected so far; there is no partial result.
        if (isCancelled())
            throw ReadError(ReadError::Kind::cancelled);
        const std::string path = paths::append(folder, name);
        const auto info = files::info(path);
        if (!info)
            continue;
        BackupFolderEntry entry = entryOf(name, path, *info);
        // The limit applies to the folders that `countsItems` has accepted: if it wants 120 of
        // 150, the first 100 of those are counted. It is asked last, so not for files, packages or
        // placeholders, nor once the limit is reached. A folder whose count fails still uses up
        // one of the hundred.
        if (entry.kind == Kind::folder && !entry.isOnlyInCloud && counted < countedFolders && countsItems(name)) {
            ++counted;
            entry.itemCount = visibleItems(path);
        }
        entries.push_back(std::move(entry));
    }
    return entries;
}

BackupFolder BackupFolder::read(const std::string& path, const FileInfo& info, const std::function<bool()>& isCancelled,
    const BackupFolderEntry::CountsItems& countsItems, BackupObservation::Source source)
{
    if (info.kind != FileInfo::Kind::folder)
        throw ReadError(ReadError::Kind::fileNotInBackup);
    // This needs a name, since a temporary would be destroyed before the listing in the next
    // statement begins.
    const files::RefusingPlaceholders refusing;
    return {BackupFolderEntry::entries(path, countsItems, isCancelled), source};
}

void BackupFolder::sortByName()
{
    const auto nameOf = [](const BackupFolderEntry& entry) -> const std::string& { return entry.name; };
    platform::NameOrder(UILanguage::currentLocale()).sort(entries, nameOf);
}

std::vector<const BackupFolderEntry*> BackupFolder::visibleEntries(const std::string& typedName) const
{
    // Leading blanks are ignored, so " .g" shows the hidden entries just as ".g" does.
    const bool showsHidden = platform::trimmed(typedName).starts_with('.');
    std::vector<const BackupFolderEntry*> visible;
    for (const BackupFolderEntry& entry : entries) {
        if (showsHidden || !entry.name.starts_with('.'))
            visible.push_back(&entry);
    }
    return visible;
}

std::vector<const BackupFolderEntry*> BackupFolder::filteredEntries(const std::string& typedName) const
{
    std::vector<const BackupFolderEntry*> found = visibleEntries(typedName);
    // Blank text leaves all visible entries in place. With ".g", the hidden ones are let in first
    // and then have to match like the others.
    if (const std::string text = platform::trimmed(typedName); !text.empty())
        std::erase_if(found, [&](const BackupFolderEntry* entry) { return !BrowseSearch::matches(entry->name, text); });
    return found;
}

} // namespace corvane
