#pragma once

#include "Sources/Backups/VersionSource.h"

#include <cstdint>
#include <optional>

namespace corvane {

/// Decides whether a version's preview is read automatically or only after a click.
struct AutomaticPreview {
    enum class Kind { read, waitForClick, unavailable };

    /// `readsBackupDiskAtOnce`: the user allows reads of the backup disk without a click. `size`: the version's size,
    /// if known. `limit`: the largest size that is read from that disk without a click.
    static AutomaticPreview decide(
        const VersionSource& source, bool readsBackupDiskAtOnce, std::optional<std::int64_t> size, std::int64_t limit);

    Kind kind = Kind::unavailable;
    bool userClicked = false;              // `read`: passed to the reader, which needs it for backup disks
    std::optional<std::int64_t> sizeLimit; // `read`
    std::optional<std::int64_t> size;      // `waitForClick`: shown to the user beforehand
    std::optional<VersionSource::Unavailable> whyNot;

    friend bool operator==(const AutomaticPreview&, const AutomaticPreview&) = default;
};

} // namespace corvane
