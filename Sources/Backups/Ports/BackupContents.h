#pragma once

#include "Sources/Backups/BackupPoint.h"
#include "Sources/Backups/FileStat.h"

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// How the engine looks into backups. Paths are those of the live items. Calls block and may come from any thread.
class BackupContents {
public:
    /// By path. An empty value means that the item is absent; a path without an entry is unknown.
    using Stats = std::map<std::string, std::optional<FileStat>>;

    virtual ~BackupContents() = default;

    /// Nothing where no state can be had: not read, unreadable, or the backup can't be reached.
    virtual std::optional<ItemState> state(const std::string& path, const BackupPoint& backup) = 0;

    /// Says that `state` will be asked for these paths, so that they can be read in one go. Never fails.
    virtual void prefetch(const std::vector<std::string>& paths, const BackupPoint& backup) = 0;

    /// Whether the backup holds only a cloud placeholder there, without the content.
    virtual bool isPlaceholder(const std::string& path, const BackupPoint& backup) = 0;
};

} // namespace corvane
