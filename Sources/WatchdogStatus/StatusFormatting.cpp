#include "Sources/WatchdogStatus/StatusFormatting.h"

#include "Platform/Language/Dates.h"
#include "Platform/Language/Wording.h"
#include "Sources/Health/BackupHealth.h"
#include "Sources/WatchdogStatus/StatusTexts.h"

#include <cstdlib>

namespace corvane {

using platform::counted;
using platform::inContext;
using platform::nonBreaking;
using platform::Time;
using namespace statusTexts;

namespace {

using platform::durations::day;
using platform::durations::hour;
using platform::durations::minute;

} // namespace

std::string StatusFormatting::dateText(Time date, std::string_view fields) const
{
    return replacing(platform::dateText(date, fields, calendar, locale), "\u202F", " ");
}

std::string StatusFormatting::dayAndTime(Time date, bool namesToday) const
{
    const std::string time = dateText(date, "jmm");
    const std::int64_t days = calendar.daysBetween(now, date).value_or(0);
    if (days == 0 && !namesToday)
        return timeInSentence(time, date);
    if (days == 0)
        // tr: A time on the current day where the day must be named. %@: the time, such as “14:10”.
        return nonBreaking(engineString({"today %@", time}));
    if (days == -1)
        // tr: A time on the day before. %@: the time, such as “14:10”.
        return nonBreaking(engineString({"yesterday %@", time}));
    if (days == 1)
        // tr: A time on the next day. %@: the time, such as “14:10”.
        return nonBreaking(engineString({"tomorrow %@", time}));
    if (days > -7 && days < 7) {
        // tr: A day within a week and a time. %1$@: the abbreviated weekday; %2$@: the time: “Mon 09:00”.
        const std::string text = nonBreaking(engineString({"%@ %@", dateText(date, "EEE"), time}));
        return namesToday ? text : nonBreaking(WatchdogStatus::dayInSentence(text));
    }
    const bool isThisYear = calendar.fields(date).year == calendar.fields(now).year;
    const std::string text = dateText(date, isThisYear ? "dMMM" : "dMMMy");
    return namesToday ? text : WatchdogStatus::dayInSentence(text);
}

std::string StatusFormatting::timeInSentence(const std::string& time, Time date) const
{
    const std::string hourText = dateText(date, "j");
    const bool isOne = std::strtol(hourText.c_str(), nullptr, 10) == 1;
    if (isOne)
        // tr: A time of day between one and two o’clock, after “since”, “until” or “around”, where another day would
        // read “yesterday 13:10”. English and German: the time alone; Spanish adds the singular article.
        return nonBreaking(engineString({inContext("one o’clock, a time of day inside a sentence", "%@"), time}));
    // tr: A time of day after “since”, “until” or “around”, where another day would read “yesterday 14:10”. English and
    // German: the time alone; Spanish adds the article.
    return nonBreaking(engineString({inContext("a time of day inside a sentence", "%@"), time}));
}

std::string StatusFormatting::howLongAgo(double seconds) const
{
    if (seconds < minute || seconds >= hour)
        return BackupHealth::agoText(seconds);
    if (minutesPlaceholder)
        // tr: How long ago the last backup was, in the widget's subtitle. %@: the minutes, such as “5 min”, which the
        // widget keeps counting itself. Read like “%lld min ago”.
        return engineString({"%@ ago", *minutesPlaceholder});
    // tr: How long ago the last backup was, 1 to 59 minutes, abbreviated.
    return engineString({"%lld min ago", whole(seconds, minute)});
}

std::string WatchdogStatus::dayAndTimePhrase(
    Time date, Time now, const platform::Calendar& calendar, const platform::Locale& locale)
{
    return Formatting{now, calendar, locale}.dayAndTime(date);
}

std::string WatchdogStatus::dayAndTimePhraseAtDate(
    Time date, const platform::Calendar& calendar, const platform::Locale& locale)
{
    return Formatting{date, calendar, locale}.dayAndTime(date);
}

std::string WatchdogStatus::timePhrase(
    const std::string& time, Time date, const platform::Calendar& calendar, const platform::Locale& locale)
{
    return Formatting{date, calendar, locale}.timeInSentence(time, date);
}

std::string WatchdogStatus::dayInSentence(const std::string& text)
{
    // tr: A day other than today, yesterday or tomorrow, after “since”, “until” or “around”: “Mon 09:00”, “8 Oct”.
    // English and German: the day alone; Spanish adds the article.
    return engineString({inContext("another day inside a sentence", "%@"), text});
}

// MARK: The next backup

std::string statusTexts::overdueHeadline(double seconds)
{
    if (seconds < hour)
        // tr: Popover/window headline when backups are overdue, in minutes.
        return engineString({counted("No backup for %lld minute", "No backup for %lld minutes"),
            std::max<std::int64_t>(1, whole(seconds, minute))});
    if (seconds < 2 * day)
        // tr: Popover/window headline when backups are overdue, in hours.
        return engineString({counted("No backup for %lld hour", "No backup for %lld hours"), whole(seconds, hour)});
    // tr: Popover/window headline when backups are overdue, in days (2 or more).
    return engineString({"No backup for %lld days", whole(seconds, day)});
}

std::optional<WatchdogStatus::NextBackup> statusTexts::expectedNextBackup(
    Time latestBackup, const std::optional<TMSchedule>& schedule, const std::optional<bool>& onBattery, Time now)
{
    if (!schedule || !schedule->automatic.value_or(false))
        return std::nullopt;
    if (schedule->requiresACPower.value_or(false) && onBattery.value_or(false))
        return WatchdogStatus::NextBackup{};
    if (!schedule->interval || !(*schedule->interval > 0))
        return std::nullopt;
    const Time next = latestBackup + *schedule->interval;
    return next > now ? std::optional(WatchdogStatus::NextBackup{next}) : std::nullopt;
}

std::optional<std::string> WatchdogStatus::nextBackupText(
    Time now, const platform::Calendar& calendar, const platform::Locale& locale) const
{
    if (!nextBackup)
        return std::nullopt;
    if (!nextBackup->around)
        // tr: Popover line: automatic backups wait until the Mac is on power.
        return engineString("Next backup when on power");
    if (*nextBackup->around <= now)
        return std::nullopt;
    // tr: Popover line: when the next automatic backup is expected. %@: a time, or a day and time, such as “15:10” or
    // “tomorrow 09:00”.
    return engineString({"Next backup around %@", dayAndTimePhrase(*nextBackup->around, now, calendar, locale)});
}

} // namespace corvane
