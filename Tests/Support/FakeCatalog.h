#pragma once

#include "Sources/Backups/Ports/BackupCatalog.h"

#include <optional>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

namespace corvane {

/// A catalog that lists the backups that the test gives it.
struct FakeCatalog : BackupCatalog {
    explicit FakeCatalog(std::vector<BackupPoint> points = {}) : backups(std::move(points)) {}

    std::vector<BackupPoint> backups;
    std::optional<MergedBackupList> merged;
    std::string error; // if not empty, `list` throws it

    std::vector<BackupPoint> list() override
    {
        if (!error.empty())
            throw std::runtime_error(error);
        return backups;
    }
    std::optional<MergedBackupList> lastList() const override { return merged; }
};

} // namespace corvane
