/*
 * Chooses how far back a glance reaches and which backups it takes in. window widens the query's
 * usual window until it spans enough distinct days with a kept backup, but no further than a cap
 * of days. windowBackups takes the start of a window and collects the backups from there on, plus
 * a limited number of thinned ones just before it. Both windowBackups and lastKnownBackupBefore
 * count on a list sorted newest first, while window accepts the dates in any order.
 */
#include "Sources/Browse/Glance/GlanceBuilder.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <set>

namespace corvane::GlanceBuilder {

using platform::Calendar;
using platform::Time;

namespace {

/// How far before the window removed backups are looked at, and how many of them.
constexpr double lookback = 86400;
constexpr std::size_t maximumRemoved = 48;

using Days = std::set<Time, std::greater<>>; // their first moments, newest first

Days daysOf(const std::vector<Time>& dates, Time since, const Calendar& calendar)
{
    // Two backups on one day share a first moment, so the set holds that day once.
    Days days;
    for (const Time date : dates) {
        if (date >= since)
            days.insert(calendar.startOfDay(date));
    }
    return days;
}

} // namespace

GlanceWindow window(const std::vector<BrowseBackup>& backups, const GlanceQuery& query)
{
    const GlanceWindow usual = query.defaultWindow();
    if (query.minimumBackupDays < 1 || query.maximumDays < 1)
        return usual;
    std::vector<Time> dates;
    for (const BrowseBackup& backup : backups) {
        if (!backup.isThinned && backup.date <= query.now)
            dates.push_back(backup.date);
    }
    const Calendar& calendar = query.calendar;
    const auto wanted = static_cast<std::size_t>(query.minimumBackupDays);
    const bool hasOlder = std::any_of(dates.begin(), dates.end(), [&](Time date) { return date < usual.since; });
    if (!hasOlder || daysOf(dates, usual.since, calendar).size() >= wanted)
        return usual;

    const Days days = daysOf(dates, Time::distantPast(), calendar);
    // There is at least one day here, since hasOlder was true, so the step is 0 or more. With 5
    // days wanted and 9 found, the start is the fifth newest; with 3 found it is the oldest.
    GlanceWindow wider{*std::next(days.begin(), static_cast<std::ptrdiff_t>(std::min(days.size(), wanted)) - 1)};
    const Time today = calendar.startOfDay(query.now);
    // Today is one of the days: a maximum of 30 puts the earliest start 29 days back.
    const auto earliest = calendar.adding(1 - query.maximumDays, Calendar::Unit::day, today);
    if (earliest && wider.since < *earliest) {
        wider.since = *earliest;
        wider.isCapped = true;
    }
    // The cap can move the start up to or past the usual one, and then nothing is gained by
    // widening.
    if (wider.since >= usual.since)
        return usual;
    wider.days = calendar.daysBetween(wider.since, today).value_or(0) + 1;
    wider.isExtended = true;
    return wider;
}

std::vector<GlanceBackupInput> windowBackups(const std::vector<BrowseBackup>& backups, Time since)
{
    std::vector<GlanceBackupInput> inputs;
    const auto add = [&](const BrowseBackup& backup, bool beforeWindow) {
        inputs.emplace_back().backup = backup;
        inputs.back().beforeWindow = beforeWindow;
    };
    auto next = backups.begin(); // the first one after the window's oldest
    for (auto backup = backups.begin(); backup != backups.end(); ++backup) {
        if (backup->date < since)
            continue;
        add(*backup, false);
        next = backup + 1;
    }
    if (inputs.empty())
        return inputs;
    const std::size_t inWindow = inputs.size();
    for (; next != backups.end() && next->isThinned; ++next) {
        if (next->date < since - lookback || inputs.size() - inWindow >= maximumRemoved)
            break;
        add(*next, true);
    }
    const bool hasRemoved = inputs.size() > inWindow;
    if (next != backups.end() && !next->isThinned) {
        if (hasRemoved)
            inputs.back().previousKept = next->date;
    } else {
        // No kept backup was reached. That leaves a gap if thinned ones were added, or if one was
        // left out by the limits; if the list simply ended, nothing is incomplete.
        inputs.back().incomplete = hasRemoved || next != backups.end();
    }
    return inputs;
}

std::optional<BrowseBackup> lastKnownBackupBefore(const std::vector<BrowseBackup>& backups, Time date)
{
    // The first match is the newest one in a list sorted newest first. A backup at exactly this
    // date does not match.
    const auto found = std::find_if(backups.begin(), backups.end(), [&](const BrowseBackup& backup) {
        return backup.date < date && backup.trust != BackupTrust::unknown && !backup.isThinned;
    });
    return found == backups.end() ? std::nullopt : std::optional(*found);
}

} // namespace corvane::GlanceBuilder
