#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Backups/Disks/MountTable.h"
#include "Sources/Backups/TMDestination.h"
#include "Sources/Base/CaseNames.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Folders of old backups that Time Machine left on a backup disk and can't delete.
namespace corvane::BackupLeftovers {

/// The journal's meta key for the results of the last checks.
inline constexpr const char* metaKey = "backup_leftovers";

/// How such a folder's name ends.
enum class Kind { previous, interrupted };
constexpr auto caseNames(Kind) { return std::to_array<std::string_view>({"previous", "interrupted"}); }

struct Folder {
    std::string name; // "2024-03-05-141502.previous"
    platform::Time date;
    Kind kind = Kind::previous;

    /// Nothing where the name is not that of a leftover. Its date is read in the calendar's time zone.
    static std::optional<Folder> parse(const std::string& name, const platform::Calendar& calendar);

    friend bool operator==(const Folder&, const Folder&) = default;
};

/// The backup volume's stuck folders, oldest first: at least two backups came later and left them.
std::vector<Folder> check(const std::vector<std::string>& names, const std::vector<platform::Time>& backupDates,
    const platform::Calendar& calendar);

/// The outcome of one check of one destination.
struct Result {
    std::string destinationID;
    std::string volumeUUID; // as the destination lists it
    platform::Time checkedAt;
    std::optional<platform::Time> newestBackup; // at that time
    std::vector<std::string> folders;           // the stuck ones' names, oldest first

    Result() = default;
    /// Times are truncated to whole seconds, as they are stored.
    Result(std::string destination, std::string volume, platform::Time checked, std::optional<platform::Time> newest,
        std::vector<std::string> folderNames);

    /// Oldest first; names that can't be read are left out.
    std::vector<Folder> parsedFolders(const platform::Calendar& calendar) const;

    friend bool operator==(const Result&, const Result&) = default;
};

/// A destination is due once a backup has completed since its last check.
bool needsCheck(const TMDestination& destination, const std::optional<Result>& stored);

std::string encodeResults(std::vector<Result> results);
/// Empty where the text is missing or damaged.
std::vector<Result> decodeResults(const std::optional<std::string>& text);
/// The results whose volume still belongs to their destination.
std::vector<Result> keepCurrentDestinations(
    std::vector<Result> results, const std::vector<TMDestination>& destinations);

/// What Backup Health shows of one destination.
struct Report {
    /// Formats a time for display.
    using TimeText = std::function<std::string(platform::Time)>;

    std::string destinationID;
    std::vector<Folder> folders; // at least one; oldest first
    platform::Time checkedAt;
    std::optional<platform::Time> newestBackup;
    bool isMounted = false;

    /// Whether nothing can have changed since the check.
    bool isCurrent(const std::optional<platform::Time>& latestBackup) const;

    /// `day` writes "2 Sep".
    std::string line(const TimeText& day) const;
    std::string lineWithDiskName(const TimeText& day, const std::optional<std::string>& diskName) const;
    /// What the line means; `when` writes "today, 14:10".
    std::string detailText(const std::optional<platform::Time>& latestBackup, const TimeText& when) const;

    friend bool operator==(const Report&, const Report&) = default;
};

/// For every result with folders, by destination ID.
std::vector<Report> reports(std::vector<Result> results,
    const std::function<bool(const std::string& volumeUUID)>& isMounted, const platform::Calendar& calendar);

/// The first mounted volume that has one of these UUIDs.
std::optional<MountTable::Volume> mountedBackupVolume(const std::vector<std::string>& volumeUUIDs);

/// How a check reaches the disks. Any thread may call.
struct Sources {
    std::function<std::optional<MountTable::Volume>(const std::vector<std::string>& volumeUUIDs)> mounted;
    std::function<std::vector<std::string>(const std::string& folder)> list; // throws `platform::SystemError`

    static Sources live();
};

} // namespace corvane::BackupLeftovers
