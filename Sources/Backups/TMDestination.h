#pragma once

#include "Platform/Foundation/NewestItem.h"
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
    bool isForeign = false; // the backups are another computer's, and were not taken over

    std::optional<platform::Time> latestBackupDate() const
    {
        if (backupDates.empty())
            return std::nullopt;
        return *std::max_element(backupDates.begin(), backupDates.end());
    }
    /// What the last backup's age is counted from. A date far ahead, from a wrong clock, only where there is no other.
    std::optional<platform::Time> lastBackupDate(platform::Time now) const
    {
        std::optional<platform::Time> last;
        for (const platform::Time date : backupDates) {
            if (!platform::isFarAhead(date, now))
                last = std::max(last, std::optional(date));
        }
        return last ? last : latestBackupDate();
    }

    /// The name to show: the disk's, or the share's if the disk image has only the default name. Nothing if there is no
    /// name.
    std::optional<std::string> displayName() const;
    std::string nameInSentence() const; // "the backup disk" where there is none
    std::optional<std::string> networkShareName() const;

    friend bool operator==(const TMDestination&, const TMDestination&) = default;
};

/// Without the backups of other computers, which can be read but hold none of this computer's files.
std::vector<TMDestination> withoutForeignBackups(std::vector<TMDestination> destinations);

} // namespace corvane
