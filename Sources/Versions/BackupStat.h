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

    /// A package is looked through: it is as large as its files and as new as the newest thing in it. The source is the
    /// caller's to set. Throws `ReadError` (`cancelled`).
    static BackupStat fromStat(
        const std::string& path, const platform::FileInfo& info, const std::function<bool()>& isCancelled);

    friend bool operator==(const BackupStat&, const BackupStat&) = default;
};

} // namespace corvane
