#pragma once

#include "Sources/Index/ChangeEntry.h"
#include "Tests/PracticeMachine/PracticeMachine.h"

#include <map>
#include <string>
#include <vector>

namespace corvane {

/// "added", "removed" or "changed", by the path on the live machine. A folder that came or went stands for all it
/// holds, and one that took a file's place, or gave way to one, likewise.
using TreeChanges = std::map<std::string, std::string>;

/// What a plain comparison of two backups finds.
TreeChanges compareBackups(const PracticeBackup& older, const PracticeBackup& newer);

/// The same of a change set's entries.
TreeChanges foldEntries(const std::vector<ChangeEntry>& entries);

} // namespace corvane
