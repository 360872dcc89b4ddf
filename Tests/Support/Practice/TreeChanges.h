#pragma once

#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Sources/Index/ChangeEntry.h"

#include <map>
#include <string>
#include <vector>

namespace corvane {

/// "added", "removed" or "changed", by the path on the live machine. A folder that came or went stands for all it
/// holds, and so does a path where one item took another's place.
using TreeChanges = std::map<std::string, std::string>;

TreeChanges foldEntries(const std::vector<ChangeEntry>& entries);

/// What a plain comparison of two backups finds, folded like these entries.
TreeChanges compareBackups(
    const PracticeBackup& older, const PracticeBackup& newer, const std::vector<ChangeEntry>& entries);

} // namespace corvane
