#pragma once

#include "Sources/Scanner/Disks/DestinationCheck.h"
#include "Sources/Scanner/Disks/OpenBackups.h"
#include "Sources/Scanner/Pairs/PairFailures.h"
#include "Sources/Scanner/UserScans.h"

#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Opens a pair's backups. After a failure it decides whether that counts against the pair, and what to wait for.
class PairOpening {
public:
    PairOpening(ScannerContext& context, OpenBackups& backups, DestinationCheck& destination, UserScans& userScans,
        PairFailures& failures)
        : context_(context), backups_(backups), destination_(destination), userScans_(userScans), failures_(failures)
    {}

    struct Result {
        std::optional<PairTrees> trees; // else:
        ScannerOutcome outcome;
        std::optional<LogText> failure; // of the pair itself
    };
    /// `scopes`: those for which the pair is scanned. A check of a pair has none, and then no failure counts against
    /// it.
    Result open(const ScanPair& pair, const std::vector<std::string>* scopes);

private:
    void noteOpened(const ScanPair& pair, bool isScan);
    Result waitForDisk();
    Result fail(const ScanPair& pair, const std::vector<std::string>* scopes, const OpenBackups::Failure& failure);
    void logDiskLookup(const std::optional<BackupDiskLookup>& lookup);

    ScannerContext& context_;
    OpenBackups& backups_;
    DestinationCheck& destination_;
    UserScans& userScans_;
    PairFailures& failures_;
    std::optional<std::string> loggedLookup_; // its key; nothing while no disk is waited for
};

} // namespace corvane
