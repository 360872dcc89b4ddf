#pragma once

#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Versions/BackupStat.h"

#include <functional>
#include <string>

namespace corvane {

/// How a file's full history looks into single backups. Blocks.
class BackupStatReading {
public:
    virtual ~BackupStatReading() = default;

    /// Without a mount of a backup and without a turn at the backup disk.
    virtual bool isFreeToRead(const BrowseBackup& backup) = 0;

    /// `quick`: only if that is free, else `ReadError` `needsClick`. Throws `ReadError`.
    virtual BackupStat statItem(const std::string& readPath, const BrowseBackup& backup, bool quick,
        const std::function<bool()>& isCancelled) = 0;
};

} // namespace corvane
