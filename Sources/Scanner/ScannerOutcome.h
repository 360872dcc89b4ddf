#pragma once

#include <optional>

namespace corvane {

/// What comes after a step of the scanner: the next one at once, or a wait of bounded length.
struct ScannerOutcome {
    std::optional<double> seconds;

    static ScannerOutcome again() { return {}; }
    static ScannerOutcome wait(double seconds) { return {seconds}; }

    friend bool operator==(const ScannerOutcome&, const ScannerOutcome&) = default;
};

} // namespace corvane
