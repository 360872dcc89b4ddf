#pragma once

#include "Sources/Base/Hashing.h"
#include "Sources/Browse/BrowseBackup.h"

#include <cstddef>
#include <functional>
#include <string>

namespace corvane {

/// One version of one path. Of the backup only the ID counts, so a key stays the same when more becomes known about
/// its backup.
struct VersionKey {
    std::string path;
    BrowseBackup backup;
    bool isFolder = false;

    friend bool operator==(const VersionKey& a, const VersionKey& b)
    {
        return a.backup.id == b.backup.id && a.isFolder == b.isFolder && a.path == b.path;
    }
};

} // namespace corvane

template <>
struct std::hash<corvane::VersionKey> {
    std::size_t operator()(const corvane::VersionKey& key) const noexcept
    {
        return corvane::hashOf(key.path, key.backup.id, key.isFolder);
    }
};
