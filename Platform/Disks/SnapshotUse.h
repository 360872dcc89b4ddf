#pragma once

#include "Platform/Foundation/Files.h"

#include <string>

/// Keeps snapshots, local ones and backups alike, from being deleted under their readers. A snapshot is named by its
/// folder (`Snapshot::tree`).
namespace platform::disks {

/// Marks a snapshot as in use for as long as it lives (a shared `flock` on its folder). Whoever reads through the
/// machine's standing mounts of backups takes one, since nothing else shows such a reader between two files.
class SnapshotHold {
public:
    SnapshotHold() = default;
    /// Holds nothing if the folder is gone; the reader's next access then fails by itself.
    explicit SnapshotHold(const std::string& tree);

private:
    Descriptor folder_;
};

/// Whether the snapshot is held, is mounted by `mountSnapshot` in any mount namespace, or contains a process's open
/// file or working directory.
bool isSnapshotInUse(const std::string& tree);

/// Deletes the snapshot unless it is in use, and returns whether it did. It is renamed first, so that it is either
/// whole or gone under its own name. Throws `SystemError`.
bool deleteSnapshot(const std::string& tree);

/// Finishes the deletions that a crash interrupted in a volume's snapshot folder.
void finishDeletions(const std::string& snapshotFolder);

} // namespace platform::disks
