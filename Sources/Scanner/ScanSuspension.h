#pragma once

#include "Sources/Scanner/ScannerContext.h"

#include <string>

namespace corvane {

/// Keeps a build that was seen to scan wrongly from scanning any more. What it has saved stays.
class ScanSuspension {
public:
    explicit ScanSuspension(ScannerContext& context) : context_(context) {}

    void suspend(const LogText& reason);
    /// Whether this build is suspended.
    bool isSuspended() const;
    /// The same; the suspension of another build ends with it.
    bool checkIsSuspended();

private:
    ScannerContext& context_;
    bool isSuspendedHere_ = false; // also where it couldn't be stored
};

} // namespace corvane
