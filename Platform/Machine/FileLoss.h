#pragma once

#include "Platform/Machine/CopyRecord.h"

#include <cstdint>
#include <string>

namespace platform::timemachine {

/// Whether the user has lost more than half of the files since an earlier copy of the data volume. Hidden files, and
/// those in hidden folders, don't count. A file that has moved isn't lost, unless to the Trash.
bool hasLostMostFiles(const CopyRecord& earlier, const CopyRecord& later);

/// Counts the files outside hidden folders.
std::int64_t countVisibleFiles(const CopyRecord& record);

/// Stands in for a copy's lost record: the paths of what lies below its root. Moved files then count as lost.
CopyRecord recordOfPaths(const std::string& root);

} // namespace platform::timemachine
