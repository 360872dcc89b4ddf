#pragma once

#include "Sources/Backups/TimeMachine/TMSchedule.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// The destination whose older backups are scanned.
struct ScanDestination {
    std::optional<std::string> id;
    std::optional<std::string> name;
    bool isNetwork = false;
    std::optional<TMSchedule> schedule;

    friend bool operator==(const ScanDestination&, const ScanDestination&) = default;
};

/// The scan of older backups that the user started, if there is one.
struct ManualScanStatus {
    enum class State {
        waitingForIndex, // the newest backups come first after a launch
        waitingForPower,
        connecting,
        connected,
    };

    struct Failure {
        enum class Kind { couldNotConnect, connectionLost };

        Kind kind = Kind::couldNotConnect;
        std::string text; // in English

        friend bool operator==(const Failure&, const Failure&) = default;
    };

    std::optional<State> state; // absent: none is under way
    bool stopping = false;      // stopped by the user, but a backup is still open
    bool reconnecting = false;
    std::optional<Failure> failure;  // of the last one
    std::vector<double> scanSeconds; // what each backup took

    /// Whether a scan is under way or still stopping.
    bool isActive() const { return state || stopping; }

    /// 0 without any measurement.
    double medianScanSeconds() const;
    /// The estimated time for `remaining` more backups; nothing while too few have been scanned.
    std::optional<double> estimatedSeconds(std::int64_t remaining) const;

    friend bool operator==(const ManualScanStatus&, const ManualScanStatus&) = default;
};

} // namespace corvane
