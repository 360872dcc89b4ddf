#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Base/EventRange.h"

#include <cstdint>
#include <optional>
#include <string>

namespace corvane {

/// One backup, with its position (its boundary) in the data volume's sequence of events.
struct BackupPoint {
    std::string name;                            // the date in the backup's folder name
    std::string root;                            // where the backup is mounted; it holds the volumes' folders
    std::optional<platform::Time> date;          // when it was complete
    std::optional<std::string> volumeFolder;     // the folder in `root` that holds the data volume
    std::optional<std::uint64_t> lastEventID;    // the last event that the backup covers
    std::optional<std::string> fsEventStoreUUID; // the event store of that ID
    std::optional<std::uint64_t> attemptStartEventID;
    std::optional<platform::Time> snapshotDate;       // when its snapshot was taken
    std::optional<ClosedEventRange> boundaryEstimate; // where its boundary lies, if only an estimate is known
    std::optional<std::string> destinationID;

    /// Reads a mounted backup: its name and the extended attributes that the backup service sets. Of several volume
    /// folders it takes the one of `preferredStoreUUID`, else "Data", else the first by name. What can't be read stays
    /// empty. The caller fills in the estimate and the destination.
    static BackupPoint read(const std::string& root, const std::optional<std::string>& preferredStoreUUID);

    /// Where a path of the live data volume lies in this backup; nothing without a volume folder.
    std::optional<std::string> pathInBackup(const std::string& path) const;

    /// Whether the boundary is known exactly.
    bool hasAttributeBoundary() const { return lastEventID && !boundaryEstimate; }

    /// The backup's `epochKey`; nothing without a date.
    std::optional<std::int64_t> indexKey() const;

    /// Ignores the destination, since the same backup may be listed with and without one.
    friend bool operator==(const BackupPoint& a, const BackupPoint& b);
};

} // namespace corvane
