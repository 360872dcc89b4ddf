#pragma once

#include "Sources/Scan/BackfillPlan.h"
#include "Sources/Scanner/Disks/DestinationCheck.h"
#include "Sources/Scanner/ScannerContext.h"

#include <optional>

namespace corvane {

/// How many of the older backups are scanned: worked out from the index, kept in the store, and shown from there while
/// it can't be worked out.
class ScanProgress {
public:
    ScanProgress(ScannerContext& context, DestinationCheck& destination) : context_(context), destination_(destination)
    {}

    /// Backups before this time are left to the scanner.
    std::int64_t horizonStart(platform::Time now) const;
    /// Of the listed backups; nothing where the index can't be read.
    std::optional<BackfillPlan::Progress> plan(const ScanBackupList& list) const;
    void save(const BackfillPlan::Progress& progress);

    enum class Destination { isChecked, check };
    enum class Store { readOnly, writable };
    /// Lets the status show the stored progress if it has none, unless the list is about another destination.
    void showStored(Destination destination, Store store);

private:
    ScannerContext& context_;
    DestinationCheck& destination_;
    std::optional<BackfillPlan::Progress> saved_;
};

} // namespace corvane
