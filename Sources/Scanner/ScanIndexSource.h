#pragma once

#include "Sources/Index/ChangeEntry.h"
#include "Sources/Index/ChangeSetRecord.h"

#include <cstdint>
#include <string>
#include <vector>

namespace corvane {

/// What the scanner reads of the change index. Throws the errors of `ChangeIndexStore`.
class ScanIndexSource {
public:
    virtual ~ScanIndexSource() = default;

    /// In the order of their newer keys.
    virtual std::vector<ChangeSetRecord> changeSets(const std::string& scope) = 0;
    virtual std::vector<ChangeEntry> entries(std::int64_t setID) = 0;
};

} // namespace corvane
