#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/TimeMachine/TMSchedule.h"

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

class ChangeIndexStore;

/// Time Machine's backups as the scanner sees them: those of the destination that was backed up to last.
struct ScanBackupList {
    std::optional<std::string> destinationID; // nothing where there is none, or only other computers'
    std::vector<platform::Time> dates;
    std::int64_t destinationsWithBackups = 0;
    std::set<std::string> removedDestinations;
    std::optional<std::set<std::string>> knownDestinations; // nothing where the index doesn't remember any
    std::set<std::int64_t> mergedKeys;                      // the backups of all destinations
    bool isNetwork = false;
    std::optional<std::string> volumeName;
    std::optional<TMSchedule> schedule;

    std::set<std::int64_t> keys() const;

    /// From Time Machine's preferences file and, if there is one, the change index. Throws what either throws.
    static ScanBackupList read(const std::string& preferences, ChangeIndexStore* index, platform::Time now);

    friend bool operator==(const ScanBackupList&, const ScanBackupList&) = default;
};

} // namespace corvane
