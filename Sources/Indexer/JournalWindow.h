#pragma once

#include "Sources/Backups/BackupPoint.h"
#include "Sources/Base/EventRange.h"
#include "Sources/Index/ChangeSetRecord.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// The events between two consecutive backups, as far as the backups tell where they begin and end.
struct JournalWindow {
    const BackupPoint& older;
    const BackupPoint& newer;

    /// Where the window of a backup and the next one begins; with an estimate, as early as it can.
    static std::uint64_t lowerBound(const BackupPoint& older);
    /// Without an upper end it is open.
    EventRange range() const;

    struct Problem {
        ChangeSetRecord::Status status;
        std::string note;
    };
    /// Why no set can be made from the window's events; nothing where one can.
    std::optional<Problem> check(const std::optional<std::string>& currentStoreUUID) const;

    /// Holes are event IDs of the current event store: they say something about a window of that store alone.
    bool isOf(const std::optional<std::string>& currentStoreUUID) const;

    std::optional<EventRange> firstHole(const std::vector<EventRange>& holes) const;
    static std::string kernelDropNote(const EventRange& hole);
};

} // namespace corvane
