#pragma once

#include "Platform/Interface/Element.h"
#include "Sources/WatchdogStatus/WatchdogStatus.h"

#include <vector>

namespace corvane {

/// One row for each backup destination, indented to line up with the headline of the `VerdictHeader` above.
struct DestinationList {
    std::vector<WatchdogStatus::DestinationLine> lines;

    platform::ui::Element body() const;

    friend bool operator==(const DestinationList&, const DestinationList&) = default;
};

} // namespace corvane
