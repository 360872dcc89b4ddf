#pragma once

#include "Platform/Machine/BackupPreferences.h"

#include <cstdint>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace platform::timemachine {

/// What is not backed up:
///
/// - fixed places: the preferences' skipped paths, the caches, the machine root and the backup disks;
/// - items with the exclusion attribute, which moves with the item;
/// - other file systems mounted inside the data volume;
/// - what lies outside the data volume, also where a link in that leads there;
/// - what lies too deep (see `isTooDeep`);
/// - pipes, sockets and devices.
class Exclusions {
public:
    explicit Exclusions(const BackupPreferences& preferences);

    /// Whether this very path is one of the fixed places. Doesn't touch the file system.
    bool hasPlace(const std::string& path) const { return places_.contains(path); }
    /// Whether the item itself has the exclusion attribute.
    static bool isMarked(const std::string& path);
    static void mark(const std::string& path, bool isExcluded);

    /// Whether the item at an absolute, standardized path is excluded for any reason, itself or through a folder above
    /// it. Symbolic links above the item are followed. The answers for folders are cached.
    bool covers(const std::string& path) const;

    /// The visible links directly in the data volume that lead to folders outside it, unless they are excluded. Doesn't
    /// block on a dead mount.
    std::vector<std::string> linksToFoldersOutside() const;

private:
    struct Folder {
        std::string realPath;
        bool isExcluded = false;
    };
    const Folder& resolve(const std::string& path) const;
    /// A rule for single items belongs in `SourceWalk::examine` too, where a backup asks it of the open folder.
    bool excludesItem(const std::string& realPath) const;
    bool isOutside(const std::string& path) const;
    bool leadsToFolderOutside(std::string path) const;

    std::unordered_set<std::string> places_;
    std::string volume_;
    std::uint64_t device_;
    mutable std::unordered_map<std::string, Folder> folders_;
};

} // namespace platform::timemachine
