#pragma once

#include "Sources/Backups/BackupPoint.h"
#include "Sources/Backups/CompareEntry.h"

#include <string>
#include <vector>

namespace corvane {

class CompareRunner {
public:
    virtual ~CompareRunner() = default;

    /// What the backup service itself says that differs below `path` between two backups. Throws on failure.
    virtual std::vector<CompareEntry> compare(
        const std::string& path, const BackupPoint& older, const BackupPoint& newer) = 0;
};

} // namespace corvane
