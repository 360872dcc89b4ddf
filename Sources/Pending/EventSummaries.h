#pragma once

#include "Sources/Backups/ChangeEvent.h"
#include "Sources/Journal/PathSummary.h"

#include <string>
#include <unordered_map>
#include <vector>

namespace corvane {

/// Summarises events per path, as `JournalStore::pathSummaries` does. The events may be in any order.
std::unordered_map<std::string, PathSummary> summarizeEvents(const std::vector<ChangeEvent>& events);

} // namespace corvane
