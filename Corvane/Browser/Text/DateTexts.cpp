#include "Corvane/Browser/Text/BrowserText.h"

#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Language/Dates.h"
#include "Platform/Language/Wording.h"
#include "Sources/WatchdogStatus/WatchdogStatus.h"

namespace corvane {

using namespace wording;
using platform::nonBreaking;
using platform::Time;

namespace {

bool isInCurrentYear(const BrowserText& text, Time date)
{
    return text.calendar.fields(date).year == text.calendar.fields(text.now).year;
}

std::string dayWithTime(const std::string& day, const std::string& time)
{
    // tr: A day and a time of day: “Thu 1 Oct, 14:10”.
    return nonBreaking(localized({"%@, %@", day, time}));
}

} // namespace

std::string BrowserText::formatted(Time date, std::string_view fields) const
{
    return platform::dateText(date, fields, calendar, locale);
}

BrowserText::DayOffset BrowserText::dayOffset(Time date) const
{
    switch (calendar.daysBetween(date, now).value_or(0)) {
    case 0: return DayOffset::today;
    case 1: return DayOffset::yesterday;
    default: return DayOffset::other;
    }
}

std::string BrowserText::dayDate(Time date) const
{
    return nonBreaking(formatted(date, isInCurrentYear(*this, date) ? "EEEdMMM" : "dMMMy"));
}

std::string BrowserText::shortDay(Time date) const
{
    return nonBreaking(formatted(date, isInCurrentYear(*this, date) ? "dMMM" : "dMMMy"));
}

std::string BrowserText::dayName(Time date) const
{
    const DayOffset offset = dayOffset(date);
    if (offset == DayOffset::today)
        return today();
    if (offset == DayOffset::yesterday)
        // tr: The day before the current one on its own: a group's header, a row's date.
        return localized({"Yesterday"});
    return dayDate(date);
}

std::string BrowserText::timeOfDay(Time date) const { return nonBreaking(formatted(date, "jmm")); }

std::string BrowserText::time(Time date) const
{
    return nonBreaking(WatchdogStatus::timePhrase(timeOfDay(date), date, calendar, locale));
}

std::string BrowserText::dateAndTime(Time date, DateForm form) const
{
    if (form == DateForm::standalone)
        return nonBreaking(backupName(date));

    const std::string clock = timeOfDay(date);
    const DayOffset offset = dayOffset(date);
    if (offset == DayOffset::today)
        // tr: A time of the current day inside a sentence: “Last backup today, 14:10”.
        return nonBreaking(localized({"today, %@", clock}));
    if (offset == DayOffset::yesterday)
        // tr: A time of the day before inside a sentence: “Last backup yesterday, 14:10”.
        return nonBreaking(localized({"yesterday, %@", clock}));
    return dayWithTime(dayDate(date), clock);
}

std::string BrowserText::dateInSentence(Time date) const
{
    const std::string text = dateAndTime(date, DateForm::inSentence);
    return dayOffset(date) == DayOffset::other ? nonBreaking(WatchdogStatus::dayInSentence(text)) : text;
}

std::string BrowserText::fullDateAndTime(Time date) const
{
    return dayWithTime(formatted(date, "EEEdMMMy"), timeOfDay(date));
}

std::string BrowserText::backupName(Time date) const
{
    const std::string clock = timeOfDay(date);
    const DayOffset offset = dayOffset(date);
    if (offset == DayOffset::today)
        // tr: A backup or a time of the current day on its own, as in a group's header: “Today, 14:10”.
        return localized({"Today, %@", clock});
    if (offset == DayOffset::yesterday)
        // tr: A backup or a time of the day before on its own, as in a group's header: “Yesterday, 14:10”.
        return localized({"Yesterday, %@", clock});
    return dayWithTime(dayDate(date), clock);
}

std::string BrowserText::removedSince(Time date, bool isApproximate, bool isThinned) const
{
    const std::string name = backupName(date) + (isApproximate ? " ≈" : "");
    // tr: After a backup's name and “ · ”: Time Machine has removed this backup since.
    return isThinned ? parts({name, localized({"since thinned"})}) : name;
}

std::string BrowserText::approximateTime(Time date, std::optional<Time> reference) const
{
    if (calendar.isSameDay(date, reference.value_or(now)))
        return timeOfDay(date);
    return nonBreaking(formatted(date, "EEE") + " " + formatted(date, "jmm"));
}

std::string BrowserText::aboutTime(const BrowseChange& change, std::optional<Time> reference) const
{
    if (!change.changedAt)
        return {};
    const std::string when = approximateTime(*change.changedAt, reference);
    // tr: What a screen reader says for the approximate time of a change; never abbreviated. %@: “13:40”, “Fri 23:50”.
    return change.changedAtIsApproximate ? localized({inContext("VoiceOver", "about %@"), when}) : when;
}

} // namespace corvane
