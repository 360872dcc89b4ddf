#include "Sources/WatchdogStatus/StatusTexts.h"
#include "Sources/WatchdogStatus/WidgetContentBuilder.h"

#include <algorithm>

namespace corvane {

using platform::concat;
using platform::counted;
using platform::Time;

namespace {

constexpr int stripDays = 14;

std::int64_t sum(const std::vector<WidgetDay>& days, std::int64_t WidgetDay::*count)
{
    std::int64_t total = 0;
    for (const WidgetDay& day : days)
        total += day.*count;
    return total;
}

std::string backupCount(std::int64_t count)
{
    // tr: Widget VoiceOver: completed backups in the strip's days, after “Last 7 days: ”.
    return engineString({counted("%lld backup", "%lld backups"), count});
}

std::string unwatchedText(const std::vector<WidgetDay>& days)
{
    // tr: Widget VoiceOver: the strip's days Quillmere didn't watch completely and without a backup known, but with an
    // attempt that didn't finish, a stall or a running backup; those follow (“1 stalled”). Also the second count in “at
    // least %@ on
    // %@”.
    const std::string unwatched = engineString({counted("%lld day not watched", "%lld days not watched"), days.size()});
    const std::int64_t backups = sum(days, &WidgetDay::completed);
    if (backups < 1)
        return unwatched;
    // tr: Widget VoiceOver: the strip's days Quillmere didn't watch (it wasn't running yet, or not all day) but whose
    // completed backups it knows (Time Machine kept them). %1$@: those backups, a minimum, such as “2 backups”; %2$@:
    // those days, such as “3 days not watched”.
    return engineString({"at least %@ on %@", backupCount(backups), unwatched});
}

void addProblems(std::vector<std::string>& parts, const std::vector<WidgetDay>& days)
{
    if (const std::int64_t unfinished = sum(days, &WidgetDay::unfinished); unfinished > 0)
        // tr: Widget VoiceOver: backup attempts that didn't finish in the strip's days.
        parts.push_back(engineString({"%lld didn’t finish", unfinished}));
    if (const std::int64_t stalls = sum(days, &WidgetDay::stalls); stalls > 0)
        // tr: Widget VoiceOver: backups that stalled in the strip's days.
        parts.push_back(engineString({platform::counted("%lld stalled", "%lld stalled"), stalls}));
}

std::vector<WidgetDay> daysOf(
    const WidgetInputs& inputs, const BackupHealth::Report& report, const StatusFormatting& formatting)
{
    const std::optional<TMStatus>& status = inputs.timeMachine.status;
    const std::vector<TMDestination>& destinations = *inputs.timeMachine.destinations;
    const bool neverBackedUp = std::ranges::all_of(
        destinations, [](const TMDestination& destination) { return destination.backupDates.empty(); });
    const auto mayBeRunning = [&](const std::string& destination) {
        return !status || (status->running && status->destinationID.value_or(destination) == destination);
    };
    std::vector<WidgetDay> days;
    for (const BackupLog::Day& logged :
        inputs.log.days(formatting.now, stripDays, formatting.calendar, neverBackedUp, mayBeRunning)) {
        WidgetDay day;
        day.weekday = formatting.dateText(logged.start, "EEE");
        day.dayNumber = formatting.dateText(logged.start, "d");
        day.known = logged.known || neverBackedUp;
        day.completed = logged.completed;
        day.unfinished = logged.unfinished;
        day.stalls = logged.stalls;
        days.push_back(std::move(day));
    }
    if (days.empty())
        return days;
    WidgetDay& today = days.back();
    today.isToday = true;
    // tr: Widget backups strip: the label under today's column (the others are weekdays, such as “Fri”).
    today.weekday = engineString("Today");
    today.running = inputs.timeMachine.isRunning() || report.stall;
    if (report.stall && !inputs.log.hasStall(BackupLog::stallDestination(*report.stall, destinations, status)))
        ++today.stalls;
    return days;
}

} // namespace

WidgetStrip WidgetContentBuilder::strip(const WidgetInputs& inputs, const BackupHealth::Report& report, Time now,
    const platform::Calendar& calendar, const platform::Locale& locale)
{
    const StatusFormatting formatting{now, calendar, locale};
    WidgetStrip strip;
    strip.days = daysOf(inputs, report, formatting);
    // tr: Large widget: title of the strip of backups per day.
    strip.title = engineString("Last 14 days");
    const std::string first =
        formatting.dateText(calendar.adding(1 - stripDays, platform::Calendar::Unit::day, now).value_or(now), "MMM");
    const std::string last = formatting.dateText(now, "MMM");
    strip.months = first == last ? last : concat(first, statusTexts::partSeparator, last);
    // tr: Large widget: legend of the strip's bars (completed backups).
    strip.backupsLabel = engineString("Backups");
    // tr: Large widget: legend of the strip's rings (backup attempts that didn't finish, and backups that stalled).
    strip.problemsLabel = engineString("Didn’t finish or stalled");
    // tr: Large widget: legend of the strip's grey dotted ring, above the backups of a day Quillmere didn't watch (it
    // wasn't running yet, or not all day): its completed backups are known (Time Machine kept them), but not whether
    // attempts didn't finish.
    strip.attemptsUnknownLabel = engineString("Attempts not known");
    // tr: Large widget: legend of the strip's hatched days (no backup known, and Quillmere wasn't watching: before it
    // kept its log, or while it wasn't running).
    strip.unknownLabel = engineString("Not known");
    strip.weekAccessibility = stripAccessibility(strip.recentDays(7), 7);
    strip.twoWeeksAccessibility = stripAccessibility(strip.days, stripDays);
    return strip;
}

std::string WidgetContentBuilder::stripAccessibility(const std::vector<WidgetDay>& days, std::int64_t span)
{
    const auto ofKind = [&](WidgetDay::Kind kind) {
        std::vector<WidgetDay> found;
        std::ranges::copy_if(
            days, std::back_inserter(found), [&](const WidgetDay& day) { return day.dayKind() == kind; });
        return found;
    };
    const std::vector<WidgetDay> watched = ofKind(WidgetDay::Kind::watched);
    const std::vector<WidgetDay> keptOnly = ofKind(WidgetDay::Kind::keptOnly);
    std::vector<std::string> parts;
    if (!watched.empty() || keptOnly.empty()) {
        parts.push_back(backupCount(sum(watched, &WidgetDay::completed)));
        addProblems(parts, watched);
    }
    if (!keptOnly.empty()) {
        parts.push_back(unwatchedText(keptOnly));
        addProblems(parts, keptOnly);
    }
    if (const std::size_t unknown = days.size() - watched.size() - keptOnly.size(); unknown > 0)
        // tr: Widget VoiceOver: days of the strip with no backup known, from before Quillmere kept its log or while it
        // wasn't running.
        parts.push_back(engineString({counted("%lld day not known", "%lld days not known"), unknown}));
    // tr: Widget VoiceOver: the strip's span, before “: ” and its counts. %lld: 7 or 14.
    return concat(engineString({"Last %lld days", span}), ": ", platform::join(parts, ", "));
}

} // namespace corvane
