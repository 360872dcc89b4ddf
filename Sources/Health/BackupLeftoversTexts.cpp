#include "Platform/Foundation/Text.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Health/BackupLeftovers.h"

namespace corvane::BackupLeftovers {

std::string Report::line(const TimeText& day) const
{
    if (folders.empty())
        return "";
    const std::string oldest = day(folders.front().date);
    if (folders.size() == 1)
        // tr: Backup Health: one folder an old Time Machine backup left on the backup disk that Time Machine can't
        // delete. %@: its day, such as “2 Sep”.
        return engineString({"1 leftover from an old backup is stuck (from %@)", oldest});
    return engineString(
        // tr: Backup Health: folders old Time Machine backups left on the backup disk that Time Machine can't delete.
        // %1$lld: how many (2 or more); %2$@ and %3$@: the oldest and newest one's day, such as “24 Jan” and “2 Sep”.
        {"%lld leftovers from old backups are stuck (%@ – %@)", folders.size(), oldest, day(folders.back().date)});
}

std::string Report::lineWithDiskName(const TimeText& day, const std::optional<std::string>& diskName) const
{
    const std::string line = this->line(day);
    if (!diskName || line.empty())
        return line;
    // tr: Backup Health, when several backup disks have stuck leftovers: the disk's name before its line. %1$@: the
    // name, such as “Studio NAS”; %2$@: the line, such as “16 leftovers from old backups are stuck (24 Jan – 2 Sep)”.
    return engineString({"%@: %@", *diskName, line});
}

std::string Report::detailText(const std::optional<platform::Time>& latestBackup, const TimeText& when) const
{
    const std::string meaning =
        folders.size() == 1
            // tr: Backup Health, under “1 leftover from an old backup is stuck”: what it means.
            ? engineString("Time Machine can’t delete it; it takes up space on the backup disk.")
            // tr: Backup Health, under “16 leftovers from old backups are stuck”: what it means.
            : engineString("Time Machine can’t delete them; they take up space on the backup disk.");
    if (isCurrent(latestBackup))
        return meaning;
    // tr: When something was last checked: the index (the window, while it builds), the backup disk for stuck leftovers
    // (Backup Health). %@ is a day and time inside a sentence, such as “today, 14:10”.
    const std::string lastCheck = engineString({"Last checked %@.", when(checkedAt)});
    return platform::concat(meaning, " ", lastCheck);
}

} // namespace corvane::BackupLeftovers
