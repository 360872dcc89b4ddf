#pragma once

#include <cstdint>
#include <functional>

namespace corvane {

struct ChangeSetRecord;

/// Why the changes of a backup are not known, in the order in which reasons are shown.
enum class UnknownReason : unsigned char {
    inLongerSet,         // it lies inside a longer change set, known only as a whole
    notScannedYet,       // it has not been compared with the backup before it
    severalDestinations, // scanning older backups waits, since there are several destinations
    givenUp,             // where its changes begin or end stayed unknown
    notRecorded,         // nothing was recorded then, and the disk was not there
    hole,                // the system dropped events
    historyPurged,       // the system's history no longer reaches back, or is another one
    pruned,              // the record of that time was deleted
    notIndexedYet,
    other,
};

/// Whether the journal has deleted events between two event IDs.
using PrunedRangeTest = std::function<bool(std::uint64_t lower, std::uint64_t upper)>;

/// The reason that the set's note gives. `inLongerSet`, `notScannedYet`, `severalDestinations` and `notIndexedYet` are
/// in no note: the code that lists the backups sets them.
UnknownReason unknownReasonForChangeSet(const ChangeSetRecord& set, const PrunedRangeTest& isPruned);

} // namespace corvane
