#pragma once

#include "Sources/Backups/BackupPoint.h"
#include "Sources/Base/EventRange.h"
#include "Sources/Index/ChangeSetRecord.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// The range of events between two consecutive backups, as far as their boundaries are known.
struct JournalWindow {
    const BackupPoint& older;
    const BackupPoint& newer;

    /// The start of the window that follows a backup; for an estimated boundary, its earliest possible value.
    static std::uint64_t lowerBound(const BackupPoint& older);
    /// Without an upper end it is open.
    EventRange range() const;

    struct Problem {
        ChangeSetRecord::Status status;
        std::string note;
    };
    /// Why no set can be made from the window's events; nothing where one can.
    std::optional<Problem> check(const std::optional<std::string>& currentStoreUUID) const;

    /// Whether the window belongs to the current event store. Holes apply only to such windows.
    bool isOf(const std::optional<std::string>& currentStoreUUID) const;

    std::optional<EventRange> firstHole(const std::vector<EventRange>& holes) const;
    static std::string kernelDropNote(const EventRange& hole);
};

} // namespace corvane
