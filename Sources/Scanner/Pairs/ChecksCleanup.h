#pragma once

#include "Sources/Base/Locked.h"
#include "Sources/Scanner/BackupScanner.h"
#include "Sources/Scanner/ScannerContext.h"

#include <optional>

namespace corvane {

/// Deletes the records of old checks that are no longer needed, once a day.
class ChecksCleanup {
public:
    explicit ChecksCleanup(ScannerContext& context) : context_(context) {}

    /// Does nothing while it isn't due. Never fails.
    void run();
    /// May be asked from any thread.
    std::optional<BackupScanner::ChecksCleanup> last() const { return last_.value(); }

private:
    bool isDue(platform::Time now) const;

    ScannerContext& context_;
    std::optional<platform::Time> failedAt_;
    Locked<std::optional<BackupScanner::ChecksCleanup>> last_;
};

} // namespace corvane
