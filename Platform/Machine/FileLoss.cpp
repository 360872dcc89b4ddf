#include "Platform/Machine/FileLoss.h"

#include "Platform/Disks/FolderEntries.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <fcntl.h>
#include <string_view>
#include <sys/stat.h>
#include <unordered_map>
#include <unordered_set>

namespace platform::timemachine {
namespace {

/// Finds the files of another record in this one.
class FileLookup {
public:
    explicit FileLookup(const CopyRecord& record) : record_(record)
    {
        byIdentity_.reserve(record.size());
        for (std::size_t index = 0; index < record.size(); ++index) {
            const CopyRecord::Found found = record[index];
            if (!S_ISDIR(found.item.mode) && !paths::isInside(found.path, trash_))
                byIdentity_.emplace(found.item.identity, index);
        }
    }

    bool has(const CopyRecord::Found& file)
    {
        // Some file systems give the identity of a deleted file to a new one.
        const auto same = byIdentity_.find(file.item.identity);
        if (same != byIdentity_.end()) {
            const CopyRecord::Item& item = record_[same->second].item;
            if (item.size == file.item.size && item.modified == file.item.modified)
                return true;
        }
        for (; pathsSeen_ < record_.size(); ++pathsSeen_)
            paths_.insert(record_[pathsSeen_].path);
        return paths_.contains(file.path);
    }

private:
    const CopyRecord& record_;
    const std::string trash_ = paths::append(folders::applicationSupport(), "Trash").substr(1);
    std::unordered_map<std::uint64_t, std::size_t> byIdentity_;
    std::unordered_set<std::string_view> paths_; // filled when a file isn't found by its identity
    std::size_t pathsSeen_ = 0;
};

/// Whether this is a file outside hidden folders, and not hidden itself.
bool isVisibleFile(const CopyRecord::Found& found, std::string_view home)
{
    std::string_view path = found.path;
    if (paths::isInside(path, home))
        path.remove_prefix(home.size());
    return !S_ISDIR(found.item.mode) && !path.starts_with('.') && path.find("/.") == path.npos;
}

void addPaths(CopyRecord& record, int parent, const disks::FolderEntry& entry, const std::string& path)
{
    const Descriptor folder = entry.mayBeFolder ? disks::openSubfolder(parent, entry.name.c_str()) : Descriptor();
    record.add({.mode = folder ? mode_t{S_IFDIR} : mode_t{S_IFREG}}, path);
    for (const auto& inner : disks::folderEntries(folder.get()).value_or(std::vector<disks::FolderEntry>()))
        addPaths(record, folder.get(), inner, concat(path, "/", inner.name));
}

} // namespace

bool hasLostMostFiles(const CopyRecord& earlier, const CopyRecord& later)
{
    const std::string home = machine::dataVolumeFolder().substr(1);
    FileLookup lookup(later);
    std::size_t lost = 0;
    std::size_t kept = 0;
    for (std::size_t index = 0; index < earlier.size(); ++index) {
        const CopyRecord::Found found = earlier[index];
        if (isVisibleFile(found, home))
            ++(lookup.has(found) ? kept : lost);
    }
    return lost > kept;
}

std::int64_t countVisibleFiles(const CopyRecord& record)
{
    const std::string home = machine::dataVolumeFolder().substr(1);
    std::int64_t count = 0;
    for (std::size_t index = 0; index < record.size(); ++index)
        count += isVisibleFile(record[index], home) ? 1 : 0;
    return count;
}

CopyRecord recordOfPaths(const std::string& root)
{
    CopyRecord record;
    const Descriptor folder = disks::openSubfolder(AT_FDCWD, root.c_str());
    for (const auto& entry : disks::folderEntries(folder.get()).value_or(std::vector<disks::FolderEntry>()))
        addPaths(record, folder.get(), entry, entry.name);
    return record;
}

} // namespace platform::timemachine
