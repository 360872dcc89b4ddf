/*
 * Builds a backup's description from the extended attributes of its root and of the volume folders
 * in it. Small readers turn an attribute's text into a string, an event ID or a date, and give
 * nothing if it is missing or malformed, so one bad attribute doesn't spoil the rest. The last
 * event ID and the store UUID are taken from the same folder, because an ID only has a meaning
 * within its own store.
 */
#include "Sources/Backups/BackupPoint.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Backups/BackupDate.h"
#include "Sources/Base/EpochKey.h"
#include "Sources/Base/JournalPath.h"

#include <algorithm>
#include <string_view>
#include <tuple>
#include <vector>

namespace corvane {

namespace {

namespace files = platform::files;
namespace paths = platform::paths;

std::optional<std::string> readAttribute(const std::string& path, const std::string& name)
{
    std::optional<std::string> value = files::attribute(path, name);
    if (!value || value->empty())
        return std::nullopt;
    // Removes NUL bytes from the end. If there is nothing else, the search gives `npos`, and
    // adding one wraps to 0, so the whole value goes; the result is then an empty string, not
    // `nullopt`.
    value->erase(value->find_last_not_of('\0') + 1);
    return platform::trimmed(platform::repairedUTF8(*value));
}

// The number is parsed without its sign, since the result is unsigned. "-0" thus counts as 0,
// while "-5" gives nothing instead of wrapping to a huge ID.
std::optional<std::uint64_t> readEventID(const std::string& path, const std::string& name)
{
    const std::optional<std::string> text = readAttribute(path, name);
    if (!text)
        return std::nullopt;
    std::string_view digits = *text;
    const bool isNegative = digits.starts_with('-');
    if (isNegative)
        digits.remove_prefix(1);
    std::uint64_t eventID = 0;
    if (!platform::parseNumber(digits, eventID) || (isNegative && eventID != 0))
        return std::nullopt;
    return eventID;
}

// The attribute holds microseconds, and `Time` takes seconds: "1500000" becomes 1.5.
std::optional<platform::Time> readDate(const std::string& path, const std::string& name)
{
    const std::optional<std::string> text = readAttribute(path, name);
    double microseconds = 0;
    if (!text || !platform::parseNumber(*text, microseconds))
        return std::nullopt;
    return platform::Time{microseconds / 1'000'000};
}

std::string withoutBackupEndings(std::string name)
{
    constexpr std::string_view ending = ".backup";
    // The search goes on where the text was cut, because the rest has moved up to that place:
    // "A.backup.backup" loses both endings and becomes "A". The ending is removed wherever it
    // stands in the name.
    for (std::size_t at = name.find(ending); at != std::string::npos; at = name.find(ending, at))
        name.erase(at, ending.size());
    return name;
}

struct VolumeFolder {
    std::string name;
    std::optional<std::uint64_t> lastEventID;
    std::optional<std::string> storeUUID;
};

std::vector<VolumeFolder> volumeFolders(const std::string& root)
{
    std::vector<std::string> names;
    try {
        names = files::contents(root);
    } catch (const platform::SystemError&) { // a backup that can't be listed is known by its attributes alone
        return {};
    }
    // Hidden entries aren't volumes. The sorting makes the last resort in `chooseFolder`, the
    // first folder, independent of the order in which the entries are listed.
    std::erase_if(names, [](const std::string& name) { return name.starts_with('.'); });
    std::ranges::sort(names);

    std::vector<VolumeFolder> folders;
    for (const std::string& name : names) {
        const std::string path = paths::append(root, name);
        folders.push_back({name, readEventID(path, "com.apple.backupd.SnapshotVolumeLastFSEventID"),
            readAttribute(path, "com.apple.backupd.SnapshotVolumeFSEventStoreUUID")});
    }
    return folders;
}

// The result points into `folders`, so the list must outlive it. It is null only for an empty
// list.
const VolumeFolder* chooseFolder(
    const std::vector<VolumeFolder>& folders, const std::optional<std::string>& preferredStoreUUID)
{
    if (folders.empty())
        return nullptr;
    auto chosen = folders.end();
    // Folders without a store UUID can't match here, because the preferred one has a value.
    if (preferredStoreUUID)
        chosen = std::ranges::find(folders, preferredStoreUUID, &VolumeFolder::storeUUID);
    if (chosen == folders.end())
        chosen = std::ranges::find(folders, "Data", &VolumeFolder::name);
    return chosen == folders.end() ? &folders.front() : &*chosen;
}

} // namespace

BackupPoint BackupPoint::read(const std::string& root, const std::optional<std::string>& preferredStoreUUID)
{
    BackupPoint point;
    point.name = withoutBackupEndings(paths::lastComponent(root));
    point.root = root;
    point.attemptStartEventID = readEventID(root, "com.apple.timemachine.private.attemptstarteventid");
    point.snapshotDate = readDate(root, "com.apple.backupd.SnapshotStartDate");
    point.date = readDate(root, "com.apple.backupd.SnapshotCompletionDate");
    // Needs the name, which is therefore set above. A backup without a readable completion date
    // gets the one in its folder name.
    if (!point.date)
        point.date = TMUtil::backupDate(point.name);

    // Kept in a variable because `folder` points into it.
    const std::vector<VolumeFolder> folders = volumeFolders(root);
    // Without a volume folder, the three fields below stay empty, and `pathInBackup` then gives
    // nothing.
    if (const VolumeFolder* folder = chooseFolder(folders, preferredStoreUUID)) {
        point.volumeFolder = folder->name;
        point.lastEventID = folder->lastEventID;
        point.fsEventStoreUUID = folder->storeUUID;
    }
    return point;
}

std::optional<std::string> BackupPoint::pathInBackup(const std::string& path) const
{
    if (!volumeFolder)
        return std::nullopt;
    // The normalised path is added as it is, with no separator put in between.
    return paths::append(root, *volumeFolder) + JournalPath::normalize(path);
}

std::optional<std::int64_t> BackupPoint::indexKey() const
{
    return date ? std::optional(epochKey(*date)) : std::nullopt;
}

bool operator==(const BackupPoint& a, const BackupPoint& b)
{
    const auto compared = [](const BackupPoint& point) {
        // A new field takes part in the comparison only if it is added to this list. `tie` holds
        // references, so nothing is copied.
        return std::tie(point.name, point.root, point.date, point.volumeFolder, point.lastEventID,
            point.fsEventStoreUUID, point.attemptStartEventID, point.snapshotDate, point.boundaryEstimate);
    };
    return compared(a) == compared(b);
}

} // namespace corvane
