#pragma once

#include "Sources/Backups/VersionSource.h"

#include <cstdint>
#include <optional>

namespace corvane {

/// Whether the preview of a version is read at once.
struct AutomaticPreview {
    enum class Kind { read, waitForClick, unavailable };

    /// `readsBackupDiskAtOnce`: the user wants no click for the backup disk. `size`: the version's, where it is known.
    /// `limit`: the largest size that is read from there without one.
    static AutomaticPreview decide(
        const VersionSource& source, bool readsBackupDiskAtOnce, std::optional<std::int64_t> size, std::int64_t limit);

    Kind kind = Kind::unavailable;
    bool userClicked = false;              // `read`: what the reader is told; it refuses backup disks without a click
    std::optional<std::int64_t> sizeLimit; // `read`
    std::optional<std::int64_t> size;      // `waitForClick`: for the user to know beforehand
    std::optional<VersionSource::Unavailable> whyNot;

    friend bool operator==(const AutomaticPreview&, const AutomaticPreview&) = default;
};

} // namespace corvane
