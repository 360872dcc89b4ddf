/*
 * Turns the facts of one check into a timeline: it collects the moments at which the content may
 * change, builds the content for each and keeps those that differ from the one before. `snapshot`
 * drives this twice, for the regular entries and for the stale ones, and moves the strips into a
 * list of their own once the regular entries are compared.
 */
#include "Sources/WatchdogStatus/WidgetPlanner.h"

#include "Sources/WatchdogStatus/WatchdogStatus.h"
#include "Sources/WatchdogStatus/WidgetContentBuilder.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace corvane {

using platform::Time;

namespace {

using platform::durations::day;
using platform::durations::hour;
constexpr double staleSpan = 7 * day;
constexpr double pendingExpiry = 1801; // a count is current for 1,800 seconds
constexpr double riskExpiry = day;

std::optional<Time> later(const std::optional<Time>& time, double seconds)
{
    return time ? std::optional(*time + seconds) : std::nullopt;
}

/// Takes each strip out of its entry; those that follow an equal one are left out.
std::vector<WidgetSnapshot::StripEntry> takeStrips(std::vector<WidgetSnapshot::Entry>& entries)
{
    std::vector<WidgetSnapshot::StripEntry> strips;
    for (WidgetSnapshot::Entry& entry : entries) {
        // Strips A, A, B give two entries, dated at the first A and at B. A missing strip is
        // recorded like any other value, so the list also tells from when there is none.
        if (strips.empty() || strips.back().strip != entry.content.strip)
            strips.push_back({entry.date, std::move(entry.content.strip)});
        // Moving from an optional leaves it engaged, so it has to be emptied explicitly.
        entry.content.strip.reset();
    }
    return strips;
}

} // namespace

std::vector<Time> WidgetPlanner::times(
    Time now, const Facts& facts, const BackupHealth::Thresholds& thresholds, const platform::Calendar& calendar)
{
    const Time end = now + horizon;
    // The set sorts the moments and drops duplicates; `add` lets in only those after `now` and up
    // to `end`.
    std::set<Time> moments{now};
    const auto add = [&](const std::optional<Time>& time) {
        if (time && *time > now && *time <= end)
            moments.insert(*time);
    };
    if (facts.latestBackup) {
        const Time latest = *facts.latestBackup;
        add(latest + 60);
        for (int hours = 1; hours < 48; ++hours)
            add(latest + hours * hour);
        // From two days on, one moment a day is enough. For a backup 5.5 days old this starts at
        // day 5, which is past and dropped; day 6 is 12 hours ahead and kept; day 7 lies beyond
        // the horizon. The extra day in the loop's limit makes up for the first one being past.
        const double daysAgo = std::max(2.0, std::floor((now - latest) / day));
        for (int next = 0; next * day <= horizon + day; ++next)
            add(latest + (daysAgo + next) * day);
    }
    // The limits count from the first attempt only while there is no backup.
    const std::optional<Time> age = facts.latestBackup ? facts.latestBackup : facts.firstAttempt;
    for (const double limit : {thresholds.warnAfter, thresholds.alertAfter, thresholds.unfinishedAttemptsMinAge})
        add(later(age, limit));
    add(facts.nextBackup);
    add(later(facts.pendingConfirmedAt, pendingExpiry));
    add(later(facts.riskCountedAt, riskExpiry));
    add(facts.switchAt);
    for (const Time start : dayStarts(now, end, calendar))
        add(start);
    return {moments.begin(), moments.end()};
}

std::vector<Time> WidgetPlanner::dayStarts(Time from, Time to, const platform::Calendar& calendar)
{
    std::vector<Time> starts;
    for (Time day = from;;) {
        // Steps by calendar day, not by 24 hours, so days made shorter or longer by a clock change
        // still count as one. The result is normalized again because a day may not begin at the
        // same hour as the one before.
        const std::optional<Time> next = calendar.adding(1, platform::Calendar::Unit::day, calendar.startOfDay(day));
        if (!next || calendar.startOfDay(*next) > to)
            break;
        day = calendar.startOfDay(*next);
        starts.push_back(day);
    }
    return starts;
}

std::vector<WidgetSnapshot::Entry> WidgetPlanner::entries(
    std::vector<Time> dates, const std::function<WidgetContent(Time)>& contentAt)
{
    std::ranges::sort(dates);
    std::vector<WidgetSnapshot::Entry> entries;
    for (const Time date : dates) {
        WidgetContent content = contentAt(date);
        // Only the last kept entry is compared, so contents A, B, A stay three entries. The first
        // date is always kept.
        if (entries.empty() || entries.back().content != content)
            entries.push_back({date, std::move(content)});
    }
    return entries;
}

bool WidgetPlanner::assumesBackupEnds(const WidgetInputs& inputs, const BackupHealth::Report& report)
{
    // A stalled or unhealthy backup, or a first one, is not assumed to end: its entries keep
    // showing it as read.
    return inputs.timeMachine.isRunning() && !report.stall && report.verdict == BackupHealth::Verdict::ok &&
           report.latestBackup;
}

WidgetSnapshot WidgetContentBuilder::snapshot(const WidgetInputs& inputs, const WidgetClock& clock,
    const platform::Calendar& calendar, const platform::Locale& locale)
{
    const Time now = inputs.checkedAt;
    const TimeMachineReading& reading = inputs.timeMachine;
    const BackupHealth::Report report = BackupHealth::evaluate(reading.destinations, reading.status,
        BackupHealth::attachedDestinations(reading.infos, reading.status), now, {}, inputs.stall);
    const std::optional<Time> switchAt = WidgetPlanner::assumesBackupEnds(inputs, report)
                                             ? std::optional(now + WidgetPlanner::runningGrace)
                                             : std::nullopt;
    WidgetInputs ended = inputs;
    ended.timeMachine.status.reset();
    // Returns a reference to one of two sets of inputs that outlive the lambda, so no date costs a
    // copy.
    const auto inputsAt = [&](Time date) -> const WidgetInputs& {
        return switchAt && date >= *switchAt ? ended : inputs;
    };

    // Where the backup is assumed to end, the next backup is taken from the reading without a
    // status, as that is what the entries from `switchAt` on are built from.
    const WatchdogStatus status = WatchdogStatus::make(
        inputsAt(switchAt.value_or(now)).timeMachine, report, WatchdogStatus::Formatting{now, calendar, locale});
    const std::vector<Time> dates = WidgetPlanner::times(now,
        {.latestBackup = report.latestBackup,
            .firstAttempt = report.firstAttempt,
            .nextBackup = status.nextBackup ? status.nextBackup->around : std::nullopt,
            .pendingConfirmedAt = inputs.pendingConfirmedAt,
            .riskCountedAt = inputs.riskCountedAt,
            .switchAt = switchAt},
        {}, calendar);

    WidgetSnapshot snapshot;
    snapshot.writtenAt = now;
    snapshot.clock = clock;
    snapshot.entries =
        WidgetPlanner::entries(dates, [&](Time date) { return content(inputsAt(date), date, calendar, locale); });
    // Has to follow `entries`: with the strips gone earlier, a change in the strip alone would not
    // make a new entry.
    snapshot.strips = takeStrips(snapshot.entries);
    // The stale headline words its time relative to the date shown, so “11:40” can become
    // “yesterday 11:40” at midnight. Hence an entry for `now` and one for each day start at which
    // the wording changes.
    std::vector<Time> days = WidgetPlanner::dayStarts(now, now + staleSpan, calendar);
    days.push_back(now);
    snapshot.staleEntries = WidgetPlanner::entries(
        std::move(days), [&](Time date) { return stale(inputs.checkedAt, date, calendar, locale); });
    snapshot.notRunning = notRunning();
    return snapshot;
}

} // namespace corvane
