#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace corvane {

/// Identifies the running build, in one line. It changes with every installation.
std::string currentBuildIdentity();

/// How the scanner of older backups works. Times are in seconds.
struct BackupScannerConfiguration {
    std::vector<std::string> scopes; // normalised
    double horizon = 3 * 86'400;     // newer backups are the change indexer's

    double startDelay = 600;  // before automatic scanning begins
    double startRefresh = 30; // of the status, until then
    double indexWaitRecheck = 10;

    double sliceSeconds = 600; // the time slice for walking a pair
    std::int64_t batchFolders = 200;
    double batchSeconds = 2;
    double wantedCheckSeconds = 30;

    double pairCheckInterval = 3600;
    double relaxedPairCheckInterval = 86'400; // used after enough successful checks
    std::int64_t pairCheckRelaxAfter = 24;
    std::int64_t maxCheckVisits = 300'000;
    std::int64_t skippedCheckMaxEntries = 20'000;
    std::int64_t samplesPerCategory = 20;

    double gatedRecheck = 120; // while a gate holds the scanner back
    double readsRecheck = 15;
    double diskRecheck = 600;
    double indexRecheck = 900;
    double idleRecheck = 3600;
    double retryDelay = 600; // after the first failure; it doubles with each
    double saveRetry = 60;
    double lockRetry = 300;
    std::int64_t maxAttempts = 5; // counts permanent failures only
    double passingBackoffCap = 14'400;
    std::int64_t maxPassingFailures = 20;
    double stuckAfter = 86'400;
    std::int64_t stuckPairCheckAfter = 5;

    std::string build = currentBuildIdentity();
    bool manualOnly = false; // it opens backups only in scans that the user started

    double attachTimeout = 300;
    double networkWait = 120; // after a wake
    double networkPoll = 5;
    std::int64_t maxReconnectsWithoutProgress = 3;
    double ejectRetryDelay = 300;

    static BackupScannerConfiguration standard(const std::vector<std::string>& scopes);

    friend bool operator==(const BackupScannerConfiguration&, const BackupScannerConfiguration&) = default;
};

} // namespace corvane
