#pragma once

#include "Sources/Scanner/ScannerContext.h"

#include <string>

namespace corvane {

/// Suspends scanning for a build that was seen to scan wrongly. The sets that it has saved stay.
class ScanSuspension {
public:
    explicit ScanSuspension(ScannerContext& context) : context_(context) {}

    void suspend(const LogText& reason);
    /// Whether this build is suspended.
    bool isSuspended() const;
    /// Like `isSuspended`, and clears a suspension that another build left.
    bool checkIsSuspended();

private:
    ScannerContext& context_;
    bool isSuspendedHere_ = false; // also where it couldn't be stored
};

} // namespace corvane
