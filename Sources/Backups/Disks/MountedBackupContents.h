#pragma once

#include "Sources/Backups/Ports/BackupContents.h"

namespace corvane {

/// Looks into backups that Time Machine has already mounted. It caches nothing and mounts nothing.
class MountedBackupContents final : public BackupContents {
public:
    std::optional<ItemState> state(const std::string& path, const BackupPoint& backup) override;
    void prefetch(const std::vector<std::string>&, const BackupPoint&) override {}
    bool isPlaceholder(const std::string&, const BackupPoint&) override { return false; }
};

} // namespace corvane
