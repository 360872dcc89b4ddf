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
    /// The status shows it as the last thing that went wrong.
    void recordError(const std::string& text);

    /// What the store's notes hold; nothing also where they can't be read.
    std::optional<std::string> storedNote(const std::string& key) const;

    /// The reason to do nothing now, if there is one.
    std::optional<Phase> currentGate() const;
    /// How long to keep still for it.
    double gateWait(Phase gate) const;
    /// Whether the scanner has yet to begin by itself, and the user hasn't told it to.
    bool waitsForAutomaticStart() const;

    /// How many of the user's scans have ended. Work asks when it begins, and gives the number to the tests below.
    std::int64_t sessionsEnded() const;
    /// For long work, between two folders.
    bool shouldStopWork(std::int64_t endedAtStart) const;
    /// The same for within a folder: it leaves out the reasons that can wait until the folder is done.
    bool mustStop(std::int64_t endedAtStart) const;
};

/// What an error says, with the user's paths kept apart.
LogText errorText(const std::exception& error);

} // namespace corvane
