#pragma once

#include "Sources/Browse/FileHistory.h"

#include <cstdint>
#include <span>

namespace corvane {

/// The version whose first and last backup span this backup; null where there is none.
const FileVersion* versionInBackup(const FileHistory& history, std::int64_t backupID);

/// The unknown backups strictly between two backups, oldest first.
std::span<const BrowseBackup> unknownBackupsBetween(
    const FileHistory& history, std::int64_t after, std::int64_t before);

/// Whether this is the newest version, it ended only in the cloud, and the file is gone from this Mac although no
/// backup shows its deletion.
bool isMissingAfterOnlyInCloud(const FileHistory& history, const FileVersion& version);

} // namespace corvane
