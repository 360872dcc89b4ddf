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

    /// Whether the backup can be read without mounting it and without a turn at the backup disk.
    virtual bool isFreeToRead(const BrowseBackup& backup) = 0;

    /// With `quick`, a read that is not free throws `needsClick`. Throws `ReadError`.
    virtual BackupStat statItem(const std::string& readPath, const BrowseBackup& backup, bool quick,
        const std::function<bool()>& isCancelled) = 0;
};

} // namespace corvane
