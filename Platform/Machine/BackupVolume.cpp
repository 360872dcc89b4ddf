#include "Platform/Machine/BackupVolume.h"

#include "Platform/Disks/Disks.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupName.h"
#include "Platform/Machine/TreeCopy.h"

#include <algorithm>
#include <unordered_map>

namespace platform::timemachine {
namespace {

constexpr const char* ending = ".backup";
constexpr const char* unfinished = ".inProgress";

std::optional<Time> completionDate(const std::string& backup)
{
    double microseconds = 0;
    const std::optional<std::string> text = files::attribute(backup, attribute::completionDate);
    if (!text || !parseNumber(*text, microseconds))
        return std::nullopt;
    return Time{microseconds / 1e6};
}

/// How many names of each file are met, and how many it has.
class FileNames {
public:
    void addTree(const std::string& folder)
    {
        for (const std::string& name : files::contents(folder)) {
            const std::string path = paths::append(folder, name);
            const std::optional<FileInfo> info = files::info(path);
            if (!info)
                continue;
            if (info->kind == FileInfo::Kind::folder)
                addTree(path);
            else if (++names_[info->inode] == info->links)
                bytesOfCompleteFiles_ += info->size;
        }
    }

    std::int64_t bytesOfCompleteFiles() const { return bytesOfCompleteFiles_; }

private:
    std::unordered_map<std::uint64_t, std::uint64_t> names_;
    std::int64_t bytesOfCompleteFiles_ = 0;
};

} // namespace

std::vector<StoredBackup> backupsOn(const std::string& point)
{
    std::vector<StoredBackup> backups;
    for (const disks::Snapshot& snapshot : disks::snapshots(point)) {
        const std::string folderName = paths::lastComponent(snapshot.tree);
        const std::optional<Time> named = dateOfName(folderName);
        if (!named || !folderName.ends_with(ending))
            continue;
        const std::string folder = paths::append(snapshot.tree, folderName);
        backups.push_back({.name = paths::withoutExtension(folderName),
            .date = completionDate(folder).value_or(*named),
            .snapshot = snapshot.tree,
            .folder = folder});
    }
    std::sort(
        backups.begin(), backups.end(), [](const StoredBackup& a, const StoredBackup& b) { return a.date < b.date; });
    return backups;
}

void deleteBackup(const StoredBackup& backup)
{
    // Under its own name it is whole or gone.
    const std::string leaving =
        paths::append(paths::parent(paths::parent(backup.snapshot)), concat(backup.name, unfinished));
    files::move(backup.snapshot, leaving);
    removeTree(leaving);
}

std::int64_t reclaimableBytes(const std::vector<StoredBackup>& backups)
{
    FileNames names;
    for (const StoredBackup& backup : backups)
        names.addTree(backup.folder);
    return names.bytesOfCompleteFiles();
}

void removeUnfinishedBackups(const std::string& point)
{
    for (const std::string& name : files::contents(point)) {
        if (name.ends_with(unfinished) && dateOfName(name))
            removeTree(paths::append(point, name));
    }
}

std::string unfinishedBackupFolder(const std::string& point, Time begun)
{
    return paths::append(point, concat(nameOfDate(begun), unfinished));
}

} // namespace platform::timemachine
