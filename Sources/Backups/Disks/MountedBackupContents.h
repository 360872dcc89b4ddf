#pragma once

#include "Platform/Foundation/Files.h"
#include "Sources/Backups/Ports/BackupContents.h"

namespace corvane {

/// Looks into backups that Time Machine has already mounted. It caches nothing and mounts nothing.
class MountedBackupContents final : public BackupContents {
public:
    /// Looks many paths up in one backup, which isn't thinned meanwhile. Nothing where the backup isn't mounted, or no
    /// longer is. Only what is surely absent counts as absent. Never fails, and waits only for disks of this computer:
    /// a share gets a few seconds, and isn't asked again before it has answered.
    static std::optional<Stats> read(const std::vector<std::string>& paths, const BackupPoint& backup);

    /// An item in a backup or a snapshot, found at `path`.
    static FileStat stat(const std::string& path, const platform::FileInfo& item);

    std::optional<ItemState> state(const std::string& path, const BackupPoint& backup) override;
    void prefetch(const std::vector<std::string>&, const BackupPoint&) override {}
    bool isPlaceholder(const std::string&, const BackupPoint&) override { return false; }
};

} // namespace corvane
