#include "Platform/Machine/DiskSpace.h"

#include "Platform/Disks/FolderEntries.h"
#include "Platform/Disks/SnapshotUse.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <optional>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unordered_map>

namespace platform::timemachine {
namespace {

constexpr std::uint64_t unlimited = 1ull << 60;
constexpr std::uint64_t largestReserve = 10ull << 30;

struct statvfs fileSystemStatus(const std::string& folder)
{
    struct statvfs status;
    if (::statvfs(folder.c_str(), &status) != 0)
        throw SystemError(errno, concat("cannot read ", folder));
    return status;
}

std::int64_t atMost(std::uint64_t limit, std::uint64_t amount)
{
    return static_cast<std::int64_t>(std::min(amount, limit));
}

/// Adds up what deleting some trees would free: their folders, and the files whose hard links all lie in these trees.
class ReclaimableSpace {
public:
    void add(int parent, const char* name)
    {
        struct stat status;
        if (::fstatat(parent, name, &status, AT_SYMLINK_NOFOLLOW) != 0)
            return;
        if (S_ISDIR(status.st_mode) || ++linksSeen_[status.st_ino] == status.st_nlink)
            total_ += {status.st_blocks * S_BLKSIZE, 1};
        if (!S_ISDIR(status.st_mode))
            return;
        const Descriptor folder = disks::openSubfolder(parent, name);
        for (const auto& entry : disks::folderEntries(folder.get()).value_or(std::vector<disks::FolderEntry>()))
            add(folder.get(), entry.name.c_str());
    }

    Space total() const { return total_; }

private:
    std::unordered_map<ino_t, nlink_t> linksSeen_;
    Space total_;
};

} // namespace

Space freeSpace(const std::string& folder)
{
    const struct statvfs status = fileSystemStatus(folder);
    // File systems that allocate inodes on demand report none at all.
    return {atMost(unlimited, status.f_bavail * status.f_frsize),
        atMost(unlimited, status.f_files == 0 ? unlimited : status.f_favail)};
}

Space userReserve(const std::string& folder)
{
    const struct statvfs status = fileSystemStatus(folder);
    return {atMost(largestReserve, status.f_blocks * status.f_frsize / 10), atMost(unlimited, status.f_files / 10)};
}

std::optional<std::vector<std::string>> deletionsFor(
    Space needed, const std::string& folder, std::vector<std::string> snapshots)
{
    const Space free = freeSpace(folder);
    if (needed.fitsIn(free))
        return std::vector<std::string>();
    std::erase_if(snapshots, disks::isSnapshotInUse);
    ReclaimableSpace reclaimable;
    const auto makesEnough = [&](const std::string& snapshot) {
        reclaimable.add(AT_FDCWD, snapshot.c_str());
        return needed.fitsIn(free + reclaimable.total());
    };
    const auto last = std::ranges::find_if(snapshots, makesEnough);
    if (last == snapshots.end())
        return std::nullopt;
    snapshots.erase(last + 1, snapshots.end());
    return snapshots;
}

bool deleteFor(Space needed, const std::string& folder, const std::vector<std::string>& snapshots,
    const std::function<void()>& willDelete)
{
    // The list decides how many go, not the free space afterwards: some file systems report freed blocks only later.
    for (const std::string& snapshot : snapshots) {
        if (needed.fitsIn(freeSpace(folder)))
            break;
        if (willDelete)
            willDelete();
        if (!disks::deleteSnapshot(snapshot))
            return false; // somebody has begun to read it: the others would go in vain
    }
    return true;
}

} // namespace platform::timemachine
