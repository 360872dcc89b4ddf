#pragma once

#include "Platform/Foundation/Time.h"

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// One backup destination as the backup service's preferences describe it.
struct TMDestination {
    std::string id;
    std::optional<std::string> volumeName;
    std::vector<platform::Time> backupDates; // ascending
    std::optional<platform::Time> lastActivity;
    std::optional<platform::Time> referenceLocalSnapshotDate;
    std::vector<platform::Time> attemptDates; // ascending
    std::optional<std::string> networkURL;
    std::vector<std::string> volumeUUIDs;
    std::optional<std::string> diskImageVolumeName;

    std::optional<platform::Time> latestBackupDate() const
    {
        if (backupDates.empty())
            return std::nullopt;
        return *std::max_element(backupDates.begin(), backupDates.end());
    }

    /// The name to show: the disk's, or the share's if the disk image has only the default name. Nothing if there is no
    /// name.
    std::optional<std::string> displayName() const;
    std::string nameInSentence() const; // "the backup disk" where there is none
    std::optional<std::string> networkShareName() const;

    friend bool operator==(const TMDestination&, const TMDestination&) = default;
};

} // namespace corvane
