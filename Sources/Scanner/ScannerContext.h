#pragma once

#include "Sources/Scanner/BackupScannerConfiguration.h"
#include "Sources/Scanner/ScannerServices.h"
#include "Sources/Scanner/ScannerState.h"

#include <cstdint>
#include <exception>
#include <functional>
#include <optional>
#include <string>

namespace corvane {

/// What all parts of the scanner have in common, and whether it may work at all.
class ScannerContext {
public:
    using Phase = BackupScannerStatus::Phase;

    ScannerContext(BackupScannerConfiguration given, ScannerServices available);

    const BackupScannerConfiguration configuration;
    ScannerServices services;
    std::function<bool()> isIndexReady; // set before the scanner starts
    ScannerState state;

    platform::Time now() const { return services.now(); }
    void log(PipelineLogLevel level, const LogText& text) const { services.log(level, text); }
    /// Shows the error in the scanner's status.
    void recordError(const std::string& text);
    /// A value that the scan store keeps beside its scans; nothing if it has none or can't be read.
    std::optional<std::string> storedNote(const std::string& key) const;

    /// The gate (the reason to pause) that applies now, if any.
    std::optional<Phase> currentGate() const;
    /// The seconds to wait for this gate.
    double gateWait(Phase gate) const;
    /// Whether the start delay is still running and the user hasn't started a scan.
    bool waitsForAutomaticStart() const;

    /// The number of user-started scans that have ended. Long work reads it at its start and passes it to the tests
    /// below.
    std::int64_t sessionsEnded() const;
    /// For long work, between two folders.
    bool shouldStopWork(std::int64_t endedAtStart) const;
    /// Like `shouldStopWork`, for use within a folder: it ignores the reasons that can wait until the folder is done.
    bool mustStop(std::int64_t endedAtStart) const;
};

/// An error's text, with the user's paths marked as private.
LogText errorText(const std::exception& error);

} // namespace corvane
