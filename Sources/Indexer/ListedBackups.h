#pragma once

#include "Sources/Backups/BackupPoint.h"

#include <vector>

namespace corvane {

/// The backups that have a date, oldest first, one per key. Of several within one second, the last with the best-known
/// boundary is kept, as in the index.
std::vector<BackupPoint> listedBackups(const std::vector<BackupPoint>& backups);

} // namespace corvane
