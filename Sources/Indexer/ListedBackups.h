#pragma once

#include "Sources/Backups/BackupPoint.h"

#include <vector>

namespace corvane {

/// The backups with a date in the order of time, one for each key. Of several within one second it is the last one with
/// the best known boundary, as the index keeps it.
std::vector<BackupPoint> listedBackups(const std::vector<BackupPoint>& backups);

} // namespace corvane
