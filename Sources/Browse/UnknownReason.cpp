/*
 * Derives the reason from the wording of a change set's note. The tests run in order and the first
 * match decides.
 */
#include "Sources/Browse/UnknownReason.h"

#include "Sources/Index/ChangeSetRecord.h"
#include "Sources/Index/SetNotes.h"

namespace corvane {

UnknownReason unknownReasonForChangeSet(const ChangeSetRecord& set, const PrunedRangeTest& isPruned)
{
    const std::string note = set.note.value_or("");
    // Searched for anywhere in the note, while the later phrases must begin it.
    if (note.find(SetNotes::givenUp) != note.npos)
        return UnknownReason::givenUp;
    if (note.starts_with("FSEvents boundary unknown (not mounted, no samples)"))
        return UnknownReason::notRecorded;
    if (note.starts_with("FSEvents kernel drop"))
        return UnknownReason::hole;
    if (note.starts_with(SetNotes::otherEventStore))
        return UnknownReason::historyPurged;
    if (note.starts_with(SetNotes::historyTooShort)) {
        // The journal is asked only about a range with both ends in ascending order; otherwise the
        // history counts as purged.
        const bool hasWindow = set.lowerID && set.upperID && *set.lowerID < *set.upperID;
        return hasWindow && isPruned(*set.lowerID, *set.upperID) ? UnknownReason::pruned : UnknownReason::historyPurged;
    }
    return UnknownReason::other;
}

} // namespace corvane
