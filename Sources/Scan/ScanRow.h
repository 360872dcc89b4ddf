#pragma once

#include "Sources/Base/CaseNames.h"
#include "Sources/Scan/ScanItem.h"

#include <optional>
#include <string>

namespace corvane {

/// What a scan says of an item, always from the older backup to the newer one. Stored by its number.
enum class ScanChange {
    present, // inside of a folder that only one of the backups has
    added,
    removed,
    modified
};
constexpr auto caseNames(ScanChange)
{
    return std::to_array<std::string_view>({"present", "added", "removed", "modified"});
}

/// One item in which two backups differ.
struct ScanRow {
    std::string path;
    ScanChange change = ScanChange::present;
    ScanItem item;                     // in the target, or in the reference where only that has it
    bool isUnit = false;               // stands for all that is inside
    std::optional<ScanItem> reference; // of modified items
    std::optional<ScanChange> side;    // of present items: whether their folder was added or removed

    friend bool operator==(const ScanRow&, const ScanRow&) = default;
};

/// A folder that a scan still has to look at.
struct ScanJob {
    enum class Mode { // stored by their numbers
        walk,         // only the target has it
        compare,
        walkReference // only the reference has it
    };
    friend constexpr auto caseNames(Mode)
    {
        return std::to_array<std::string_view>({"walk", "compare", "walkReference"});
    }

    std::string path;
    Mode mode = Mode::walk;

    friend bool operator==(const ScanJob&, const ScanJob&) = default;
};

} // namespace corvane
