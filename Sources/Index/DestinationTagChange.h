#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/DestinationTags.h"
#include "Sources/Backups/MergedBackupList.h"

#include <map>
#include <string>
#include <vector>

namespace corvane {

/// One change of what the index remembers of a destination.
struct DestinationTagChange {
    enum class Kind {
        firstSeen, // at
        missing,   // since
        back,
        held, // since
        released,
    };

    Kind kind = Kind::firstSeen;
    std::string destinationID;
    platform::Time time; // none for `back` and `released`

    friend bool operator==(const DestinationTagChange&, const DestinationTagChange&) = default;
};

/// What the states of a merged list's destinations change in the rows that the index has.
std::vector<DestinationTagChange> destinationTagChanges(const std::vector<MergedBackupList::Destination>& destinations,
    platform::Time now, const std::map<std::string, DestinationTags::Row>& rows);

} // namespace corvane
