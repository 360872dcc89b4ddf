#pragma once

#include "Sources/Scanner/ScannerContext.h"

#include <cstdint>
#include <optional>
#include <set>
#include <string>

namespace corvane {

/// Reads Time Machine's list of backups and ensures that the scans in the store were made from the destination that the
/// list is about.
class DestinationCheck {
public:
    using Phase = ScannerContext::Phase;

    explicit DestinationCheck(ScannerContext& context) : context_(context) {}

    struct Result {
        std::optional<ScanBackupList> list; // else `blocked` says why not
        std::optional<Phase> blocked;
    };
    /// With `mayWrite` the scans start over where their destination is gone for good.
    Result run(bool mayWrite);

    /// The backups that are listed now; nothing where that can't be told.
    std::optional<std::set<std::int64_t>> currentKeys();

private:
    Result accept(ScanBackupList list);
    Result wait(Phase phase, const std::string& reason);
    void store(const std::string& destinationID) const;
    void startOver(const ScanBackupList& list) const;

    ScannerContext& context_;
    std::optional<std::string> loggedReason_;
};

} // namespace corvane
