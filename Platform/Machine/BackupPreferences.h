#pragma once

#include "Platform/Foundation/Time.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace platform::timemachine {

/// One place that backups go to, with what is remembered of it while its disk is away.
struct Destination {
    std::string id;
    std::string volumeName;
    std::string volumeUUID;
    std::string networkURL;     // empty for a disk
    std::vector<Time> backups;  // the completed ones that it holds, ascending
    bool isForeign = false;     // they are another computer's: readable, but no protection for this one
    std::vector<Time> attempts; // the last ones begun, completed or not, ascending
    std::optional<Time> lastActivity;
    std::optional<Time> referenceSnapshot; // the local snapshot that its newest backup was made from
    std::optional<Time> previousSnapshot;  // the same for the backup before

    bool isNetwork() const { return !networkURL.empty(); }
};

/// Time Machine's preferences file, the same for all programs of the machine.
struct BackupPreferences {
    static constexpr double hourly = 3600;

    std::vector<Destination> destinations;
    bool isAutomatic = true;
    double interval = hourly;
    std::string lastDestinationID;
    std::optional<Time> lastActivity;
    std::string diskImageVolumeName;       // of network destinations
    std::vector<std::string> skippedPaths; // excluded by path: absolute, links resolved

    Destination* find(const std::string& id);

    /// What a damaged file has cost, for people, until the next backup begins.
    std::optional<std::string> loss() const;

    /// The defaults if there is no file yet, or if it was damaged.
    static BackupPreferences read();
    /// Read-modify-write under a lock that all processes share. Without `waitsForDisk` a power loss may damage the
    /// file.
    static void change(const std::function<void(BackupPreferences&)>& edit, bool waitsForDisk = true);
};

} // namespace platform::timemachine
