#pragma once

#include "Sources/Samples/SampleClock.h"
#include "Sources/Samples/SampleData.h"

namespace corvane {

/// Adds three weeks of invented work to `data`: the change records, the live sizes and the cloud placeholders. Each
/// record is assigned to the first of `data.backups` that is later than the change.
void addSampleRecords(SampleData& data, const SampleClock& clock);

} // namespace corvane
