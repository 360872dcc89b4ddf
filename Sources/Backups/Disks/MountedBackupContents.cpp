#include "Sources/Backups/Disks/MountedBackupContents.h"

#include "Platform/Disks/FolderEntries.h"
#include "Platform/Disks/KernelMounts.h"
#include "Platform/Disks/SnapshotUse.h"
#include "Platform/Foundation/Attributes.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/OpenFolder.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Threads/Thread.h"
#include "Sources/Backups/Disks/DatalessFlag.h"
#include "Sources/Backups/Disks/MountedBackups.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Base/Locked.h"

#include <cerrno>
#include <chrono>
#include <cmath>
#include <fcntl.h>
#include <future>

namespace corvane {

namespace disks = platform::disks;
namespace files = platform::files;
namespace paths = platform::paths;
using platform::Descriptor;
using platform::FileInfo;
using platform::OpenFolder;

namespace {

using Stats = BackupContents::Stats;

/// "/Volumes/.timemachine/VOLUME", the system's own link to the disk.
std::string linkToDisk(const BackupPoint& backup) { return paths::parent(paths::parent(backup.root)); }

/// The folder that holds the data volume. No link on the disk is followed.
Descriptor openVolume(const BackupPoint& backup)
{
    const std::string disk = linkToDisk(backup);
    return disks::openFolderBelow(disks::openSubfolder(AT_FDCWD, (disk + "/.").c_str()).get(),
        paths::append(backup.root.substr(disk.size()), *backup.volumeFolder));
}

std::optional<Stats> lookUp(const std::vector<std::string>& paths, const BackupPoint& backup)
{
    if (!backup.volumeFolder || !MountedBackups::isMounted(backup))
        return std::nullopt;
    const disks::SnapshotHold hold(paths::parent(backup.root));
    const Descriptor volume = openVolume(backup);
    // The backup of another home folder, as before a move or on another computer's disk, tells nothing of this one.
    if (!volume || !disks::openFolderBelow(volume.get(), platform::machine::dataVolumeFolder()))
        return std::nullopt;
    // From the open folder on, an item that isn't found is absent. By its path it may only be out of reach.
    const std::string root = files::pathThrough(volume);
    Stats stats;
    std::optional<OpenFolder> folder;
    std::string folderPath;
    for (const std::string& path : paths) {
        const std::string item = JournalPath::normalize(path).substr(1);
        const std::string name = item.empty() ? "." : paths::lastComponent(item);
        int error = 0;
        try {
            if (std::string parent = paths::parent(item); !folder || parent != folderPath) {
                folder.reset();
                folder.emplace(root, parent);
                folderPath = std::move(parent);
            }
            if (const std::optional<FileInfo> info = folder->info(name.c_str(), &error))
                stats[path] = MountedBackupContents::stat(paths::append(root, item), *info);
        } catch (const platform::SystemError& failure) {
            error = failure.number();
        }
        if (error == ENOENT || error == ENOTDIR)
            stats[path] = std::nullopt;
    }
    // A disk that was removed meanwhile has told nothing, nor has a backup that another computer deletes.
    return openVolume(backup) ? std::optional(std::move(stats)) : std::nullopt;
}

/// Whoever asks a dead server for a file may wait for ever, beyond any signal. So a thread of its own does. Once that
/// one is late, nobody else asks until it has its answer.
std::optional<Stats> lookUpOnShare(
    const std::string& disk, const std::vector<std::string>& paths, const BackupPoint& backup)
{
    using Work = std::packaged_task<std::optional<Stats>()>;
    constexpr std::chrono::seconds patience{5};
    static auto& unanswered = *new Locked<std::map<std::string, std::weak_ptr<Work>>>; // by disk
    if (unanswered.with([&](auto& works) { return !works[disk].expired(); }))
        return std::nullopt;
    auto work = std::make_shared<Work>([paths, backup] { return lookUp(paths, backup); });
    std::future<std::optional<Stats>> answer = work->get_future();
    BlockingWork::startThread("Backup on a share", platform::currentThreadQuality(), [work] { (*work)(); });
    if (answer.wait_for(patience) == std::future_status::ready)
        return answer.get();
    unanswered.with([&](auto& works) { works[disk] = work; });
    return std::nullopt;
}

} // namespace

std::optional<Stats> MountedBackupContents::read(const std::vector<std::string>& paths, const BackupPoint& backup)
{
    try {
        const std::string disk = files::linkTarget(linkToDisk(backup));
        return disks::mayStopAnswering(disk) ? lookUpOnShare(disk, paths, backup) : lookUp(paths, backup);
    } catch (const std::exception&) {
        return std::nullopt; // it isn't mounted, for one
    }
}

FileStat MountedBackupContents::stat(const std::string& path, const FileInfo& item)
{
    FileStat stat;
    stat.state = item.kind == FileInfo::Kind::folder ? ItemState::directory : ItemState::file;
    stat.size = item.size;
    stat.mtime = {std::floor(static_cast<double>(item.modifiedNanoseconds) / 1e9)};
    stat.inode = item.inode;
    stat.isDataless = DatalessFlag::isSet(files::flags(path, item));
    return stat;
}

std::optional<ItemState> MountedBackupContents::state(const std::string& path, const BackupPoint& backup)
{
    const std::optional<Stats> stats = read({path}, backup);
    const auto found = stats ? stats->find(path) : Stats::const_iterator();
    if (!stats || found == stats->end())
        return std::nullopt;
    return found->second ? found->second->state : ItemState::absent;
}

} // namespace corvane
