#pragma once

#include "Sources/Backups/BackupPoint.h"
#include "Sources/Backups/DestinationTags.h"
#include "Sources/Index/ChangeSetRecord.h"
#include "Sources/Index/ListedBackup.h"

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

/// All that the change index says of its backups, read at one moment, for checks of its consistency.
struct IndexSnapshot {
    std::map<std::string, std::vector<ChangeSetRecord>> sets; // by scope, in the order of their newer keys
    std::vector<BackupPoint> backups;                         // in the order of their keys
    std::set<std::int64_t> readKeys;                          // backups that items were read in
    std::optional<std::vector<ListedBackup>> listed;          // like `tags` absent before several destinations were met
    std::optional<DestinationTags> tags;
};

} // namespace corvane
