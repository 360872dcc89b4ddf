#pragma once

#include "Platform/Foundation/Files.h"
#include "Sources/Index/BackupObservation.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace corvane {

/// What one look at an item in a backup tells.
struct BackupStat {
    BackupObservation::State state = BackupObservation::State::absent;
    std::optional<VersionSignature> signature;
    std::optional<std::uint64_t> inode;
    BackupObservation::Source source = BackupObservation::Source::backupDisk;

    /// A package is walked: its size is the sum of its files, and its time that of its newest item. The caller sets the
    /// source. Throws `ReadError` (`cancelled`).
    static BackupStat fromStat(
        const std::string& path, const platform::FileInfo& info, const std::function<bool()>& isCancelled);

    friend bool operator==(const BackupStat&, const BackupStat&) = default;
};

} // namespace corvane
