#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// A backup named inside a stretch.
struct BackupMention {
    std::int64_t id = 0; // the backup's key
    platform::Time date;
    std::optional<std::string> disk;

    friend bool operator==(const BackupMention&, const BackupMention&) = default;
};

/// A stretch of backups whose changes are known only as a whole: one change set spans them, as happens where several
/// backup disks take turns.
struct SpanningSet {
    BackupMention since;
    BackupMention until; // carries the stretch's changes
    std::vector<BackupMention> inner;

    friend bool operator==(const SpanningSet&, const SpanningSet&) = default;
};

} // namespace corvane
