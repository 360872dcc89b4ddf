#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Backups/Disks/LocalSnapshot.h"
#include "Sources/Backups/VersionSource.h"
#include "Sources/Browse/BrowseBackup.h"

#include <optional>
#include <vector>

namespace corvane {

/// When the local snapshot behind a backup was taken.
struct SnapshotDate {
    platform::Time date;
    bool isExact = false; // the backup's own event position is known, not estimated

    friend bool operator==(const SnapshotDate&, const SnapshotDate&) = default;
};

struct VersionSourcing {
    using Times = std::vector<platform::Time>;

    /// Where a backup's version of an item can be read. `listed`: the backups that Time Machine lists now, if that is
    /// known. `known`: the backups known from any source. Without the date of the snapshot from which the backup was
    /// made, it is the newest one between the previous backup and this one.
    static VersionSource source(const BrowseBackup& backup, bool isFolder, const std::optional<Times>& listed,
        const Times& known, const std::vector<LocalSnapshot>& snapshots,
        std::optional<platform::Time> exactSnapshotDate, const platform::Calendar& calendar);
    /// For snapshots of which only the dates are known.
    static VersionSource source(const BrowseBackup& backup, bool isFolder, const std::optional<Times>& listed,
        const Times& known, const Times& snapshotDates, std::optional<platform::Time> exactSnapshotDate,
        const platform::Calendar& calendar);

    static std::optional<platform::Time> exactDate(const std::optional<SnapshotDate>& date)
    {
        return date && date->isExact ? std::optional(date->date) : std::nullopt;
    }
};

} // namespace corvane
