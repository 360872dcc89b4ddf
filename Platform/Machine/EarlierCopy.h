#pragma once

#include "Platform/Disks/FolderEntries.h"
#include "Platform/Foundation/Files.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <vector>

namespace platform::timemachine {

/// An earlier copy of a tree, in which the new copy looks for files to hard-link.
class EarlierCopy {
public:
    /// An empty or missing `root` holds nothing. `home` is the home folder's path in the new copy; the earlier one may
    /// have it elsewhere.
    EarlierCopy(const std::string& root, std::string home);

    /// Whether the file has changed since the copy was made, which then can't hold it.
    bool isOlderThan(const struct stat& source) const { return made_ < source.st_mtim.tv_sec; }

    struct File {
        int folder; // open until the next call of `find` or `list`
        std::string name;
        struct stat status;
    };
    /// The item at a relative path. A symbolic link on the way counts as a miss: it could lead to the live files.
    std::optional<File> find(std::string_view path);
    /// What the folder at a relative path with a slash at the end holds; nothing if it can't be read.
    std::vector<disks::FolderEntry> list(std::string_view folder);

private:
    void enter(std::string_view folder);

    Descriptor root_;
    std::int64_t made_ = 0; // by the disk's clock, in seconds since 1970
    std::string home_;
    std::string homeHere_;
    std::optional<std::string> folderPath_; // of the last call: files come folder by folder
    Descriptor folder_;
    std::string missingFolder_; // the last one that wasn't there: nothing below it needs a look
};

} // namespace platform::timemachine
