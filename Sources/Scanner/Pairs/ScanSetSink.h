#pragma once

#include "Sources/Index/ChangeEntry.h"
#include "Sources/Index/ChangeSetRecord.h"

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// A scanned change set on its way into the index.
struct ScanSetSave {
    using Consumer = std::function<void(std::vector<ChangeEntry>)>;

    ChangeSetRecord record;
    /// Streams the set's entries to the consumer in batches. Producer and consumer may throw.
    std::function<void(const Consumer&)> entries;
};

/// Where the scanner's change sets go.
class ScanSetSink {
public:
    virtual ~ScanSetSink() = default;

    /// The number of entries by scope; a scope that had a complete set already is left out. Nothing where the index is
    /// busy, and then nothing was saved. Sets that were finished before a failure stay.
    virtual std::optional<std::map<std::string, std::int64_t>> save(const std::vector<ScanSetSave>& sets) = 0;
};

} // namespace corvane
