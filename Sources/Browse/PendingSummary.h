#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>

namespace corvane {

/// What is not backed up yet, summed up.
struct GlancePending {
    std::int64_t documents = 0; // outside of software projects
    std::int64_t projects = 0;  // folders with such documents, each counted once
    /// After a gap in the record, or since a folder's documents or what the newest backup may hold are not counted.
    bool mayBeIncomplete = false;
    bool hasGap = false; // in the record

    friend bool operator==(const GlancePending&, const GlancePending&) = default;
};

struct PendingSummary {
    platform::Time backup; // the newest one, from which the changes are counted
    GlancePending pending;

    friend bool operator==(const PendingSummary&, const PendingSummary&) = default;
};

} // namespace corvane
