#include "Platform/Machine/FileLoss.h"

#include "Platform/Disks/FolderEntries.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cstdint>
#include <fcntl.h>
#include <functional>
#include <map>
#include <string_view>
#include <sys/stat.h>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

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

/// A date ahead of the copy's tells nothing, so such a file counts like an old one.
bool isRecent(const CopyRecord::Item& file, Time date)
{
    const double age = date - Time{static_cast<double>(file.modified) / 1e9};
    return age >= 0 && age < 2 * durations::week;
}

struct VisibleFile {
    std::string_view path;
    bool isLost = false;
};

struct Tally {
    std::size_t files = 0;
    std::size_t lost = 0;

    bool hasLostMost() const { return 2 * lost > files; }
};

/// Whether most of the large folders at one level have lost most of their files. Large are the fewest folders that hold
/// nine tenths of the files; loose files count as one folder. A single large folder stands for its subfolders.
bool haveMostFoldersLostMostFiles(std::vector<VisibleFile> files)
{
    for (;;) {
        std::map<std::string_view, Tally> byFolder;
        const auto folderOf = [](const VisibleFile& file) {
            return file.path.substr(0, file.path.find('/') + 1); // "" without a slash
        };
        for (const VisibleFile& file : files) {
            Tally& tally = byFolder[folderOf(file)];
            ++tally.files;
            tally.lost += file.isLost ? 1 : 0;
        }
        std::vector<std::pair<std::string_view, Tally>> folders(byFolder.begin(), byFolder.end());
        std::ranges::stable_sort(folders, std::greater(), [](const auto& folder) { return folder.second.files; });
        std::size_t large = 0;
        for (std::size_t covered = 0; 10 * covered < 9 * files.size(); ++large)
            covered += folders[large].second.files;
        folders.resize(large);
        if (large != 1 || folders[0].first.empty()) {
            const auto hit =
                std::ranges::count_if(folders, [](const auto& folder) { return folder.second.hasLostMost(); });
            return 2 * static_cast<std::size_t>(hit) > large;
        }
        const std::string_view only = folders[0].first;
        std::erase_if(files, [&](const VisibleFile& file) { return folderOf(file) != only; });
        for (VisibleFile& file : files)
            file.path.remove_prefix(only.size());
    }
}

void addPaths(CopyRecord& record, int parent, const disks::FolderEntry& entry, const std::string& path)
{
    const Descriptor folder = entry.mayBeFolder ? disks::openSubfolder(parent, entry.name.c_str()) : Descriptor();
    record.add({.mode = folder ? mode_t{S_IFDIR} : mode_t{S_IFREG}}, path);
    for (const auto& inner : disks::folderEntries(folder.get()).value_or(std::vector<disks::FolderEntry>()))
        addPaths(record, folder.get(), inner, concat(path, "/", inner.name));
}

} // namespace

bool hasLostMostFiles(const CopyRecord& earlier, const CopyRecord& later, Time date)
{
    const std::string home = machine::dataVolumeFolder().substr(1);
    FileLookup lookup(later);
    std::vector<VisibleFile> files;
    std::size_t lost = 0;
    for (std::size_t index = 0; index < earlier.size(); ++index) {
        const CopyRecord::Found found = earlier[index];
        if (!isVisibleFile(found, home) || isRecent(found.item, date))
            continue;
        files.push_back({found.path, !lookup.has(found)});
        lost += files.back().isLost ? 1 : 0;
    }
    return Tally{files.size(), lost}.hasLostMost() && haveMostFoldersLostMostFiles(std::move(files));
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
