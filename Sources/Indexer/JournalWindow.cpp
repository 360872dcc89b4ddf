/*
 * Turns the event boundaries of two backups into a range of journal events and tells why that
 * range cannot be used. `check` reports the first problem it meets, and `firstHole` looks for lost
 * events in the same window that `range` gives.
 */
#include "Sources/Indexer/JournalWindow.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Index/SetNotes.h"

#include <algorithm>

namespace corvane {

using Status = ChangeSetRecord::Status;

std::uint64_t JournalWindow::lowerBound(const BackupPoint& older)
{
    return older.boundaryEstimate ? older.boundaryEstimate->lower : older.lastEventID.value_or(0);
}

EventRange JournalWindow::range() const { return {lowerBound(older), newer.lastEventID.value_or(EventRange::open)}; }

std::optional<JournalWindow::Problem> JournalWindow::check(const std::optional<std::string>& currentStoreUUID) const
{
    std::vector<std::string> unknown;
    for (const BackupPoint* backup : {&older, &newer}) {
        if (!backup->lastEventID)
            unknown.push_back(backup->name);
    }
    // Missing IDs are reported before anything else, since the comparison further down
    // dereferences both.
    if (!unknown.empty())
        return Problem{Status::pending, platform::concat(SetNotes::boundaryUnknown, platform::join(unknown, ", "))};
    if (!isOf(currentStoreUUID))
        return Problem{Status::needsFallback, std::string(SetNotes::otherEventStore)};
    // Equal IDs pass; going from 700 back to 650 does not.
    if (*newer.lastEventID < *older.lastEventID)
        return Problem{Status::needsFallback, std::string(SetNotes::backwards)};
    return std::nullopt;
}

// False too when the current UUID is unknown, so that `check` then asks for a fallback.
bool JournalWindow::isOf(const std::optional<std::string>& currentStoreUUID) const
{
    return older.lastEventID && newer.lastEventID && currentStoreUUID && older.fsEventStoreUUID == currentStoreUUID &&
           newer.fsEventStoreUUID == currentStoreUUID;
}

std::optional<EventRange> JournalWindow::firstHole(const std::vector<EventRange>& holes) const
{
    const EventRange window = range();
    const auto hole = std::ranges::find_if(holes, [&](const EventRange& range) { return range.overlaps(window); });
    return hole == holes.end() ? std::nullopt : std::optional(*hole);
}

std::string JournalWindow::kernelDropNote(const EventRange& hole)
{
    return platform::concat(SetNotes::kernelDrop, hole.description());
}

} // namespace corvane
