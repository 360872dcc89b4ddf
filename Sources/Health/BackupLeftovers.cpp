/*
 * Finds the folders on a backup disk that later backups have left behind, and turns the stored
 * outcome of such checks into reports. Names are parsed into dates and kinds, and `check` keeps
 * the folders that enough later backups passed over. A `Result` holds just the names, so `reports`
 * parses them again with the calendar it is given. Its constructor cuts times to whole seconds, so
 * comparisons with fresh backup dates must floor both sides.
 */
#include "Sources/Health/BackupLeftovers.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Backups/BackupDate.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <tuple>

namespace corvane::BackupLeftovers {

using platform::Calendar;
using platform::Time;

namespace {

// 17 characters; the dot before the kind is at index 17.
constexpr std::size_t dateLength = std::string_view("2024-03-05-141502").size();
constexpr double quarterHour = 900;
// From UTC-12 to UTC+14, which is 93,600 seconds.
constexpr double widestShift = 26 * 3600; // between two time zones
constexpr int leastLaterBackups = 2;

std::vector<Folder> parsed(const std::vector<std::string>& names, const Calendar& calendar)
{
    std::vector<Folder> folders;
    for (const std::string& name : names) {
        if (std::optional<Folder> folder = Folder::parse(name, calendar))
            folders.push_back(std::move(*folder));
    }
    // The name decides between equal dates, so the order does not depend on how the folders were
    // listed.
    std::sort(folders.begin(), folders.end(),
        [](const Folder& a, const Folder& b) { return std::tie(a.date, a.name) < std::tie(b.date, b.name); });
    return folders;
}

/// Folder names are in the time zone in which their backup was made. One that is whole quarter hours later may be the
/// folder's own.
bool isLaterBackup(Time backup, Time folder)
{
    if (backup <= folder)
        return false;
    // A backup 3,600 seconds later is exactly four quarter hours away and does not count; one
    // 3,601 seconds later does, and so does one more than 93,600 seconds later. Without the
    // floors, fractions of a second would make nearly every distance count.
    const double distance = std::floor(backup.seconds) - std::floor(folder.seconds);
    return distance > widestShift || std::fmod(distance, quarterHour) != 0;
}

std::optional<Time> wholeSecond(std::optional<Time> time)
{
    return time ? std::optional(Time{static_cast<double>(time->floorSeconds())}) : std::nullopt;
}

} // namespace

std::optional<Folder> Folder::parse(const std::string& name, const Calendar& calendar)
{
    // The size test comes first to keep the index in range. A name that ends with the dot still
    // gets through, and its kind is then looked up as empty text.
    if (name.size() <= dateLength || name[dateLength] != '.')
        return std::nullopt;
    const std::optional<Kind> kind = caseNamed<Kind>(std::string_view(name).substr(dateLength + 1));
    const std::optional<Time> date =
        kind ? TMUtil::backupDate(std::string_view(name).substr(0, dateLength), calendar) : std::nullopt;
    return date ? std::optional(Folder{name, *date, *kind}) : std::nullopt;
}

std::vector<Folder> check(
    const std::vector<std::string>& names, const std::vector<Time>& backupDates, const Calendar& calendar)
{
    std::vector<Folder> folders = parsed(names, calendar);
    const auto isStuck = [&](const Folder& folder) {
        return std::count_if(backupDates.begin(), backupDates.end(),
                   [&](Time backup) { return isLaterBackup(backup, folder.date); }) >= leastLaterBackups;
    };
    std::erase_if(folders, std::not_fn(isStuck));
    return folders;
}

Result::Result(std::string destination, std::string volume, Time checked, std::optional<Time> newest,
    std::vector<std::string> folderNames)
    : destinationID(std::move(destination)),
      volumeUUID(std::move(volume)),
      checkedAt(*wholeSecond(checked)),
      newestBackup(wholeSecond(newest)),
      folders(std::move(folderNames))
{}

std::vector<Folder> Result::parsedFolders(const Calendar& calendar) const { return parsed(folders, calendar); }

bool needsCheck(const TMDestination& destination, const std::optional<Result>& stored)
{
    if (destination.backupDates.empty() || destination.volumeUUIDs.empty())
        return false;
    // A result stored without a newest backup stays due. In whole seconds, a backup at 100.7 is
    // not later than the 100 stored for it; compared exactly, it would make the destination due at
    // every call.
    return !stored || !stored->newestBackup ||
           destination.latestBackupDate()->floorSeconds() > stored->newestBackup->floorSeconds();
}

std::vector<Result> keepCurrentDestinations(std::vector<Result> results, const std::vector<TMDestination>& destinations)
{
    // A result goes when its destination is gone or no longer lists the volume. UUIDs are compared
    // in lower case because their hex digits may be written either way.
    const auto isCurrent = [&](const Result& result) {
        const std::string uuid = platform::lowercased(result.volumeUUID);
        return std::any_of(destinations.begin(), destinations.end(), [&](const TMDestination& destination) {
            const std::vector<std::string>& uuids = destination.volumeUUIDs;
            return destination.id == result.destinationID &&
                   std::any_of(uuids.begin(), uuids.end(),
                       [&](const std::string& listed) { return platform::lowercased(listed) == uuid; });
        });
    };
    std::erase_if(results, std::not_fn(isCurrent));
    return results;
}

std::vector<Report> reports(
    std::vector<Result> results, const std::function<bool(const std::string&)>& isMounted, const Calendar& calendar)
{
    std::stable_sort(results.begin(), results.end(),
        [](const Result& a, const Result& b) { return a.destinationID < b.destinationID; });
    std::vector<Report> reports;
    for (const Result& result : results) {
        std::vector<Folder> folders = result.parsedFolders(calendar);
        // Names that can't be parsed have dropped out by now, so a result may hold names and still
        // give no report. `isMounted` is asked just for results that give one.
        if (!folders.empty())
            reports.push_back({result.destinationID, std::move(folders), result.checkedAt, result.newestBackup,
                isMounted(result.volumeUUID)});
    }
    return reports;
}

bool Report::isCurrent(const std::optional<Time>& latestBackup) const
{
    if (!isMounted)
        return false;
    // With no known latest backup, nothing speaks against the check. A known one makes the report
    // out of date if it is later than the newest backup at the check, or if none was noted then.
    return !latestBackup || (newestBackup && latestBackup->floorSeconds() <= newestBackup->floorSeconds());
}

std::optional<MountTable::Volume> mountedBackupVolume(const std::vector<std::string>& volumeUUIDs)
{
    // The mount table is read anew at each call, so a disk connected since the last call can be
    // found.
    return MountTable::apfsVolume(volumeUUIDs, MountTable::current(), corvane::volumeUUID);
}

Sources Sources::live() { return {mountedBackupVolume, platform::files::contents}; }

} // namespace corvane::BackupLeftovers
