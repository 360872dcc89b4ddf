#include "Sources/Health/BackupHealthTexts.h"

#include "Sources/Base/UILanguage.h"
#include "Sources/Health/BackupHealth.h"

#include <cmath>

namespace corvane::BackupHealth {

using platform::counted;
using platform::Time;

namespace {

using platform::durations::day;
using platform::durations::hour;
using platform::durations::minute;

std::int64_t whole(double number) { return Time{number}.floorSeconds(); }

} // namespace

namespace texts {

std::string unreadable()
{
    // tr: Notification text (Quillmere's backup report) when Time Machine's status can't be read.
    return engineString("Time Machine status could not be read.");
}

std::string noDestination()
{
    // tr: Notification text (Quillmere's backup report): no backup disk is set up.
    return engineString("Time Machine has no backup destination set up.");
}

std::string neverCompleted(const Name& name)
{
    if (name)
        // tr: Notification text: no backup has ever completed. %@ is the backup disk's name, such as “Studio NAS”.
        return engineString({"No backup to %@ has ever completed.", *name});
    // tr: Notification text: no backup has ever completed, when the backup disk's name isn't known.
    return engineString("No backup to the backup disk has ever completed.");
}

std::string firstIsRunning(const Name& name)
{
    if (name)
        // tr: Backup report (notification text) while the first backup runs. %@ is the backup disk's name, such as
        // “Studio NAS”.
        return engineString({"No backup to %@ has completed yet; the first one is running now.", *name});
    // tr: Backup report (notification text) while the first backup runs, when the backup disk's name isn't known.
    return engineString("No backup to the backup disk has completed yet; the first one is running now.");
}

std::string firstTakesLong(const Name& name, const std::string& agoFirstAttempt)
{
    if (name)
        // tr: Notification text when the first backup has been tried for long (a day or more, or several attempts
        // didn't finish) and one runs now. %1$@ is the backup disk's name, such as “Studio NAS”; %2$@ how long ago the
        // first attempt was, such as “2 days ago”.
        return engineString({"No backup to %@ has completed since the first attempt %@; a backup is running now.",
            *name, agoFirstAttempt});
    // tr: Notification text when the first backup has been tried for long and one runs now (the backup disk's name
    // isn't known). %@ is how long ago the first attempt was, such as “2 days ago”.
    return engineString({"No backup to the backup disk has completed since the first attempt %@; a backup is running "
                         "now.",
        agoFirstAttempt});
}

std::string attemptsFailed(std::int64_t attempts, const Name& name, const std::string& ago)
{
    if (name)
        return engineString(
            // tr: Notification text when several backup attempts in a row didn't finish though the last backup is
            // recent. %1$lld is how many (3 or more), %2$@ the backup disk's name, such as “Studio NAS”, %3$@ how long
            // ago the last backup was, such as “5 hours ago”.
            {"The last %lld backup attempts to %@ didn’t finish. Last backup %@.", attempts, *name, ago});
    return engineString(
        // tr: Notification text when several backup attempts in a row didn't finish (the backup disk's name isn't
        // known). %1$lld is how many (3 or more), %2$@ how long ago the last backup was, such as “5 hours ago”.
        {"The last %lld backup attempts to the backup disk didn’t finish. Last backup %@.", attempts, ago});
}

std::string lastBackup(const std::string& ago, const Name& name)
{
    if (name)
        // tr: Notification text (backup report). %1$@ is how long ago, such as “14 minutes ago” or “just now”; %2$@ is
        // the backup disk's name, such as “Studio NAS”.
        return engineString({"Last backup %@ to %@.", ago, *name});
    // tr: Notification text (backup report), when the backup disk's name isn't known. %@ is how long ago, such as “14
    // minutes ago” or “just now”.
    return engineString({"Last backup %@ to the backup disk.", ago});
}

std::string lastBackupWhileRunning(const std::string& ago, const Name& name)
{
    if (name)
        // tr: Notification text when backups are overdue and one runs now. %1$@ is how long ago, such as “3 days ago”;
        // %2$@ is the backup disk's name.
        return engineString({"Last backup %@ to %@; a backup is running now.", ago, *name});
    // tr: Notification text when backups are overdue and one runs now (disk name not known). %@ is how long ago, such
    // as “3 days ago”.
    return engineString({"Last backup %@ to the backup disk; a backup is running now.", ago});
}

std::string lastBackupNotConnected(const std::string& ago, const Name& name)
{
    if (name)
        // tr: Notification text when backups are overdue and the backup disk isn't attached. %1$@ is how long ago, such
        // as “30 hours ago”; %2$@ is the backup disk's name.
        return engineString({"Last backup %@ to %@; the backup disk is not connected.", ago, *name});
    // tr: Notification text when backups are overdue and the backup disk (name not known) isn't attached. %@ is how
    // long ago, such as “30 hours ago”.
    return engineString({"Last backup %@ to the backup disk; the backup disk is not connected.", ago});
}

} // namespace texts

std::string stallMessage(const BackupStall& stall, const std::optional<std::string>& name, Time now)
{
    const double standstill = stall.stalledFor.value_or(now - stall.since);
    const double seconds = standstill > 0 ? standstill : 0;
    if (seconds < 2 * hour) {
        const std::int64_t minutes = whole(seconds / minute);
        if (name)
            // tr: Notification text when a running backup stands still. %1$@ is the backup disk's name, such as “Studio
            // NAS”; %2$lld how many minutes.
            return engineString({counted("The backup to %@ has made no progress for %lld minute.",
                                     "The backup to %@ has made no progress for %lld minutes."),
                *name, minutes});
        // tr: Notification text when a running backup stands still (the backup disk's name isn't known). %lld is how
        // many minutes.
        return engineString({counted("The backup to the backup disk has made no progress for %lld minute.",
                                 "The backup to the backup disk has made no progress for %lld minutes."),
            minutes});
    }
    const std::int64_t hours = whole(seconds / hour);
    if (name)
        // tr: Notification text when a running backup stands still. %1$@ is the backup disk's name, such as “Studio
        // NAS”; %2$lld how many hours.
        return engineString({"The backup to %@ has made no progress for %lld hours.", *name, hours});
    // tr: Notification text when a running backup stands still (the backup disk's name isn't known). %lld is how many
    // hours.
    return engineString({"The backup to the backup disk has made no progress for %lld hours.", hours});
}

std::string agoText(double seconds)
{
    if (seconds < minute)
        // tr: How long ago the last backup was (header subtitle part or popover destination row): under a minute.
        return engineString("just now");
    if (seconds < hour)
        // tr: How long ago the last backup was, in minutes, inside the notification text “Last backup %@ to …”.
        return engineString({counted("%lld minute ago", "%lld minutes ago"), whole(seconds / minute)});
    if (seconds < 2 * day)
        // tr: How long ago the last backup was, in hours (header subtitle part, popover destination row, notification
        // text).
        return engineString({counted("%lld hour ago", "%lld hours ago"), whole(seconds / hour)});
    // tr: How long ago the last backup was, in days (header subtitle part, popover destination row, notification text).
    return engineString({"%lld days ago", whole(seconds / day)});
}

} // namespace corvane::BackupHealth
