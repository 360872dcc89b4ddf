#pragma once

#include "Examples/PracticeMachine/Indexed/IndexedMachine.h"

namespace demonstration {

/// Gives a new machine six weeks of somebody's life, in real files and real backups, and prepares its store as the
/// application would have: the indexer has built the change sets of the last days, the scanner all others but the
/// oldest. A few changes follow the last backup. Afterwards nothing records, so that the application can take over.
void liveAMonth(IndexedMachine& machine);

} // namespace demonstration
