#pragma once

#include "Platform/Language/Calendar.h"
#include "Sources/Backups/MergedBackupList.h"
#include "Sources/Backups/TMDestination.h"
#include "Sources/Backups/VersionSource.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// With several destinations: which one holds a backup, and how to recognise its disk.
struct DestinationRoute {
    std::vector<std::string> volumeUUIDs; // empty where the preferences don't have the destination
    std::string name;                     // empty where none is known
    bool isNetwork = false;
    bool isListed = false; // the backup is in the merged list, and so its destination is known

    friend bool operator==(const DestinationRoute&, const DestinationRoute&) = default;

    /// Nothing where there is nothing to choose: a single destination, or no backup at all.
    static std::optional<DestinationRoute> route(const VersionSource& source, const MergedBackupList& list,
        const std::vector<TMDestination>& destinations,
        const platform::Calendar& calendar = platform::Calendar::current());

    using Resolver = std::function<std::optional<DestinationRoute>(const VersionSource&)>;

    /// The resolver reads the preferences and the change index anew at each call. It is thread-safe and never throws:
    /// without the index the preferences alone decide.
    static Resolver makeResolver(const std::string& storePath, const std::string& preferencesPath);
};

} // namespace corvane
