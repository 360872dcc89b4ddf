/*
 * Keeps chosen backups from deletion for a time, by means of mark files that lie beside their
 * snapshots. The marks' modification times are the only state, so it outlasts the process. A new
 * mark is dated far ahead, which stands for a period that hasn't begun; `beginSparing` then puts a
 * real date in its place, and `sparedBackups` filters by the marks' age.
 */
#include "Platform/Machine/SparedBackups.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <cerrno>
#include <fcntl.h>
#include <optional>
#include <sys/stat.h>

namespace platform::timemachine {
namespace {

constexpr double sparedFor = 30 * durations::day;
/// Begins the time of a mark that waits for the next backup.
constexpr Time notBegun{4'000'000'000};

/// An empty file, which fits on a full disk. Its date is when the backup's 30 days begin.
std::string markOf(const StoredBackup& backup)
{
    return paths::append(paths::parent(backup.snapshot), concat("spared-", backup.name));
}

std::optional<Time> sparedSince(const StoredBackup& backup)
{
    int error = 0;
    const std::optional<FileInfo> mark = files::info(markOf(backup), &error);
    // Only a missing file means that there is no mark. Any other error is thrown, or a spared
    // backup would pass for an ordinary one.
    if (!mark && error != ENOENT)
        throw SystemError(error, concat("cannot read ", markOf(backup)));
    if (!mark || mark->kind != FileInfo::Kind::file)
        return std::nullopt;
    return Time{static_cast<double>(mark->modifiedNanoseconds) / 1e9};
}

void setDate(const StoredBackup& backup, Time date)
{
    const timespec time{static_cast<time_t>(date.floorSeconds()), 0};
    const timespec times[] = {time, time};
    if (::utimensat(AT_FDCWD, markOf(backup).c_str(), times, AT_SYMLINK_NOFOLLOW) != 0)
        throw SystemError(errno, concat("cannot date ", markOf(backup)));
}

void mark(const StoredBackup& backup)
{
    const std::string file = markOf(backup);
    const Descriptor made(::open(file.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644));
    // `errno` is saved first because `sparedSince` may change it. A mark that is there already is
    // taken over, and its period waits anew.
    if (const int error = errno; !made && (error != EEXIST || !sparedSince(backup)))
        throw SystemError(error, concat("cannot create ", file));
    setDate(backup, notBegun);
}

} // namespace

std::vector<StoredBackup> sparedBackups(const std::string& point, Time now)
{
    std::vector<StoredBackup> backups = backupsOn(point);
    std::erase_if(backups, [&](const StoredBackup& backup) {
        const std::optional<Time> since = sparedSince(backup);
        // A mark that waits is dated after `now`, so the difference is negative and the backup
        // stays. At exactly 30 days it is dropped.
        return !since || now - *since >= sparedFor;
    });
    return backups;
}

void spareLastBackup(const std::string& point, Time now)
{
    const std::vector<StoredBackup> backups = backupsOn(point);
    if (backups.empty())
        return;
    const StoredBackup* const last = newestBackup(backups, now);
    mark(*last);
    if (last != &backups.back())
        mark(backups.back());
}

void beginSparing(const std::string& point, Time date)
{
    for (const StoredBackup& backup : backupsOn(point)) {
        // A backup made while the clock is behind must not end the 30 days of an earlier loss.
        const std::optional<Time> since = sparedSince(backup);
        // A waiting mark takes the date given. One that has begun only moves back, and not to
        // before its own backup: with a mark of 10 June and a date of 5 June, it moves if the
        // backup is of 1 June, but not if it is of 7 June.
        if (since && *since > date && (*since == notBegun || date > backup.date))
            setDate(backup, date);
    }
}

} // namespace platform::timemachine
