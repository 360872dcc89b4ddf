#pragma once

#include "Sources/Browse/FileHistory.h"
#include "Sources/Samples/SampleData.h"

namespace corvane {

/// The history of one path in the sample data. Observations of other paths are ignored.
FileHistory sampleHistory(
    const SampleData& data, const std::string& path, const std::vector<BackupObservation>& observations);

/// The item on the sample Mac now. A cloud placeholder has a size and a date, but is dataless.
FileLookup sampleLookup(const SampleData& data, const std::string& path);

} // namespace corvane
