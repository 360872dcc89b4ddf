#pragma once

#include "Platform/Foundation/Files.h"
#include "Platform/Machine/CopyRecord.h"

#include <optional>
#include <string>
#include <string_view>
#include <sys/stat.h>

namespace platform::timemachine {

/// The previous copy of a tree, in which the new copy looks for files to hard-link.
class EarlierCopy {
public:
    /// An empty or missing `root` holds nothing. `record` may be null.
    EarlierCopy(const std::string& root, const CopyRecord* record);

    std::optional<CopyRecord::Found> recorded(std::uint64_t identity) const;

    struct File {
        int folder; // open until the next call of `find`
        std::string name;
    };
    /// The item at a relative path, if its metadata are those of a copy of `source`. A symbolic link on the way counts
    /// as a miss: it could lead to the live files.
    std::optional<File> find(std::string_view path, const struct stat& source);

private:
    const Descriptor root_;
    const CopyRecord* const record_;
    std::optional<std::string> folderPath_; // of the last call: files come folder by folder
    Descriptor folder_;
};

} // namespace platform::timemachine
