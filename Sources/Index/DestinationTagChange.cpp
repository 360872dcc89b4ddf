/*
 * Compares the state of each destination in a merged list with the row that the index has for it,
 * and returns the differences as changes, in the order of the destinations. The rows themselves
 * stay untouched.
 */
#include "Sources/Index/DestinationTagChange.h"

namespace corvane {

std::vector<DestinationTagChange> destinationTagChanges(const std::vector<MergedBackupList::Destination>& destinations,
    platform::Time now, const std::map<std::string, DestinationTags::Row>& rows)
{
    using Kind = DestinationTagChange::Kind;
    using State = MergedBackupList::State;
    std::vector<DestinationTagChange> changes;
    for (const MergedBackupList::Destination& destination : destinations) {
        const auto row = rows.find(destination.id);
        const bool isMarkedMissing = row != rows.end() && row->second.missingSince;
        switch (destination.state) {
        case State::added: changes.push_back({Kind::firstSeen, destination.id, now}); break;
        case State::missing:
            // The first time a destination is missing gives a change with `now`. Once its row has
            // `missingSince`, later calls add nothing, so the first time stands.
            if (!isMarkedMissing)
                changes.push_back({Kind::missing, destination.id, now});
            break;
        case State::removed: break;
        case State::moving:
        case State::notMoving:
        case State::empty:
            // A destination in one of these three states is present, so a missing mark in its row
            // is out of date.
            if (isMarkedMissing)
                changes.push_back({Kind::back, destination.id, {}});
            break;
        }
    }
    return changes;
}

} // namespace corvane
