#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Machine/CopyRecord.h"

#include <string>

namespace platform::timemachine {

/// Whether the user has lost the files of the home folder since an earlier copy: more than half of them, and more than
/// half of those in most of its large folders, so that emptying one of these is no loss. Hidden files, and those in
/// hidden folders, don't count. Nor do those last modified in the two weeks before `date`, that of the later copy:
/// build folders and results come and go every week. A file that has moved isn't lost, unless to the Trash.
bool hasLostMostFiles(const CopyRecord& earlier, const CopyRecord& later, Time date);

/// Stands in for a copy's lost record: the paths of what lies below its root. Moved files then count as lost, and
/// recent ones as old.
CopyRecord recordOfPaths(const std::string& root);

} // namespace platform::timemachine
