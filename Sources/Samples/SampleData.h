#pragma once

#include "Platform/Language/Calendar.h"
#include "Sources/Browse/BrowseChange.h"
#include "Sources/Browse/UnknownReason.h"
#include "Sources/Samples/FixtureNames.h"

#include <array>
#include <map>
#include <set>
#include <string_view>
#include <vector>

namespace corvane {

/// The scenarios share their change records and differ in their backups.
enum class SampleScenario {
    normal,         // hourly backups; a few of them, and the oldest ones, are not indexed
    needsAttention, // the same, but the last backup was made yesterday at noon
    empty,          // no backups, locations or changes
    rare,           // a backup every few days
    rareCapped,     // so few backups that At a Glance reaches its maximum of days
    rareGap,        // today's backup is the first in three weeks
    rareSingle,     // one backup, made before recording began
    rareInstall,    // recording began today
};

constexpr auto caseNames(SampleScenario)
{
    return std::to_array<std::string_view>(
        {"normal", "needsAttention", "empty", "rare", "rareCapped", "rareGap", "rareSingle", "rareInstall"});
}

constexpr bool isRare(SampleScenario scenario) { return scenario >= SampleScenario::rare; }

struct SampleBackup {
    std::int64_t key = 0;
    std::map<std::string, BackupTrust> trust;     // by location; a location without an entry is `exact`
    std::map<std::string, UnknownReason> reasons; // by location, where the trust is `unknown`

    platform::Time date() const { return {static_cast<double>(key)}; }
    /// The combined trust over these locations.
    BackupTrust trustIn(const std::vector<std::string>& scopes) const;
};

/// One change, as the change index would hold it.
struct SampleRecord {
    std::string path;
    BrowseChange::Kind kind = BrowseChange::Kind::modified;
    bool isFolder = false;
    bool isUnit = false;
    std::optional<std::string> movedFrom;
    platform::Time changedAt;
    BrowseChange::Certainty certainty = BrowseChange::Certainty::certain;
    std::optional<std::int64_t> backupKey; // absent while the change is not backed up yet
    bool approximate = false;

    bool isDeletion() const { return kind == BrowseChange::Kind::deleted; }
};

/// The invented home folder with its backups. The same arguments always give the same data.
struct SampleData {
    static constexpr const char* home = "/Users/jorin";

    /// Without `now` it is 3 October 2026, 14:22, in the calendar's time zone.
    SampleData(SampleScenario scenario, std::optional<platform::Time> now, const platform::Calendar& calendar,
        FixtureNames names);

    /// The absolute, mapped form of a path that is relative to the home folder.
    std::string path(const std::string& relative) const { return home + ("/" + names.relative(relative)); }
    /// The records of one path, oldest first.
    std::vector<const SampleRecord*> recordsOf(const std::string& path) const;

    SampleScenario scenario;
    platform::Time now;
    FixtureNames names;
    std::vector<std::string> locationPaths; // in the sidebar's order
    std::vector<SampleBackup> backups;      // newest first
    std::vector<SampleRecord> records;
    std::map<std::string, std::int64_t> liveSizes; // of files on this Mac now
    std::set<std::string> placeholders;            // files whose content is only in the cloud
    std::optional<std::int64_t> scannedBefore;     // older backups were indexed by a scan
};

} // namespace corvane
