#pragma once

#include "Sources/Backups/FileLookup.h"
#include "Sources/Backups/FileStat.h"
#include "Sources/Backups/FinderFlags.h"

#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// How the engine learns about items on this computer. Calls block and may come from any thread.
class FileSystemProbe {
public:
    virtual ~FileSystemProbe() = default;

    /// Nothing where the item can't be read. Links are not followed.
    virtual std::optional<FileStat> stat(const std::string& path) = 0;

    /// Whether this user may read the item's contents. The default implementation always says so.
    virtual bool isReadable(const std::string&) { return true; }

    /// The names in a folder; nothing where it can't be listed.
    virtual std::optional<std::vector<std::string>> contentsOfDirectory(const std::string& path) = 0;

    /// Like `stat`, but distinguishes a missing item from an unreadable one. The default implementation never returns
    /// `unknown`.
    virtual FileLookup lookup(const std::string& path);

    virtual std::optional<FinderFlags> finderFlags(const std::string& path) = 0;

    /// Whether the folder is shown as one item; false where that can't be read.
    virtual bool isPackage(const std::string& path) = 0;

    std::optional<bool> isDirectory(const std::string& path);
};

} // namespace corvane
