#pragma once

#include "Sources/Backups/ChangeEvent.h"
#include "Sources/Journal/PathSummary.h"

#include <string>
#include <unordered_map>
#include <vector>

namespace corvane {

/// Events as the journal sums them up when it is asked for summaries: one for each path, in any order of the events.
std::unordered_map<std::string, PathSummary> summarizeEvents(const std::vector<ChangeEvent>& events);

} // namespace corvane
