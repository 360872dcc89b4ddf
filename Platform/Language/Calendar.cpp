/*
 * Does calendar arithmetic with ICU's Gregorian calendar. Each time zone has one prepared ICU
 * calendar, cached and left unchanged once built; a query clones it, sets the clone to a time, and
 * reads or changes fields there, so threads don't disturb each other. Computed times pass a check
 * that turns ICU errors and far-away results into nothing.
 */
#include "Platform/Language/Calendar.h"

#include "Platform/Language/Unicode.h"

#include <unicode/gregocal.h>
#include <unicode/timezone.h>

#include <cmath>
#include <cstdlib>
#include <mutex>
#include <sys/stat.h>

namespace platform {

struct Calendar::Zone {
    std::string name;
    std::unique_ptr<const icu::Calendar> calendar;

    explicit Zone(const std::string& timeZone) : name(timeZone)
    {
        UErrorCode status = U_ZERO_ERROR;
        std::unique_ptr<icu::TimeZone> zone(icu::TimeZone::createTimeZone(unicode::wide(timeZone)));
        // ICU answers an unknown name with a zone of its own that has no offset. Calling it UTC
        // makes such a calendar equal to one made for UTC, as comparison goes by name.
        if (*zone == icu::TimeZone::getUnknown())
            name = "UTC";
        auto made = std::make_unique<icu::GregorianCalendar>(zone.release(), icu::Locale::getRoot(), status);
        made->setRepeatedWallTimeOption(UCAL_WALLTIME_FIRST);
        made->setSkippedWallTimeOption(UCAL_WALLTIME_NEXT_VALID);
        // These two make ICU's weeks those of ISO 8601: a week from Monday with four days in the
        // new year includes its Thursday.
        made->setFirstDayOfWeek(UCAL_MONDAY);
        made->setMinimalDaysInFirstWeek(4);
        calendar = std::move(made);
    }

    /// A calendar of the caller's own, since the library's can't be shared while it works.
    std::unique_ptr<icu::Calendar> at(Time time) const
    {
        UErrorCode status = U_ZERO_ERROR;
        std::unique_ptr<icu::Calendar> copy(calendar->clone());
        // ICU counts milliseconds. Rounding down, not towards zero, keeps times before 1970 in
        // line: -0.0004 s becomes -1 ms, not 0.
        copy->setTime(std::floor(time.seconds * 1000), status);
        return copy;
    }
};

namespace {

/// Some three million years to either side: beyond, the library's days overflow.
bool isCountable(Time time) { return std::fabs(time.seconds) < 1e14; }

int field(const icu::Calendar& calendar, UCalendarDateFields which)
{
    UErrorCode status = U_ZERO_ERROR;
    return calendar.get(which, status);
}

std::optional<Time> moment(const icu::Calendar& calendar)
{
    UErrorCode status = U_ZERO_ERROR;
    const Time time{calendar.getTime(status) / 1000};
    return U_SUCCESS(status) && isCountable(time) ? std::optional(time) : std::nullopt;
}

void setTimeOfDay(icu::Calendar& calendar, int hour, int minute, int second)
{
    calendar.set(UCAL_HOUR_OF_DAY, hour);
    calendar.set(UCAL_MINUTE, minute);
    calendar.set(UCAL_SECOND, second);
    calendar.set(UCAL_MILLISECOND, 0);
}

/// Finding the zone may mean comparing "/etc/localtime" with every zone there is, so it is done once for each change.
std::string hostTimeZone()
{
    struct Found {
        std::string variable;
        timespec changed{};
        std::string name;
    };
    static std::mutex lock;
    static Found& found = *new Found;

    const char* variable = std::getenv("TZ");
    struct stat file {};
    // Looks at the link itself, so pointing it at another zone counts as a change. Without such a
    // file the zeroed struct stands for it.
    lstat("/etc/localtime", &file);
    const std::lock_guard guard(lock);
    if (found.name.empty() || found.variable != (variable ? variable : "") ||
        found.changed.tv_sec != file.st_ctim.tv_sec || found.changed.tv_nsec != file.st_ctim.tv_nsec) {
        const std::unique_ptr<icu::TimeZone> zone(icu::TimeZone::detectHostTimeZone());
        icu::UnicodeString name;
        found = {variable ? variable : "", file.st_ctim, unicode::narrow(zone->getID(name))};
    }
    return found.name;
}

} // namespace

Calendar::Calendar(const std::string& timeZone)
{
    static auto& zones = *new unicode::Cache<Zone>;
    zone_ = zones.get(timeZone, [&] { return std::make_shared<const Zone>(timeZone); });
}

Calendar Calendar::current() { return Calendar(hostTimeZone()); }

const std::string& Calendar::identifier() const
{
    static const std::string& name = *new std::string("gregorian");
    return name;
}

const std::string& Calendar::timeZone() const { return zone_->name; }

Time Calendar::startOfDay(Time time) const { return settingTime(0, 0, 0, time); }

// Also false for a time too far away to count, even against itself, as nothing is not equal to 0.
bool Calendar::isSameDay(Time a, Time b) const { return daysBetween(a, b) == 0; }

std::optional<std::int64_t> Calendar::daysBetween(Time from, Time to) const
{
    if (!isCountable(from) || !isCountable(to))
        return std::nullopt;
    // Julian days change at local midnight, so 23:59 to 00:01 is one day, and a day of 23 hours
    // counts in full. About 1.16 billion days lie on either side of 1970, so the difference can
    // exceed 32 bits.
    return std::int64_t{field(*zone_->at(to), UCAL_JULIAN_DAY)} - field(*zone_->at(from), UCAL_JULIAN_DAY);
}

std::optional<Time> Calendar::adding(std::int64_t amount, Unit unit, Time time) const
{
    // Keeps the amount within the 32 bits that ICU's `add` takes.
    constexpr std::int64_t most = 1'000'000'000;
    if (!isCountable(time) || amount > most || amount < -most)
        return std::nullopt;
    const auto fieldOf = [](Unit one) {
        return one == Unit::day ? UCAL_DATE : one == Unit::month ? UCAL_MONTH : UCAL_YEAR;
    };
    const std::unique_ptr<icu::Calendar> calendar = zone_->at(time);
    UErrorCode status = U_ZERO_ERROR;
    calendar->add(fieldOf(unit), static_cast<std::int32_t>(amount), status);
    return U_SUCCESS(status) ? moment(*calendar) : std::nullopt;
}

Time Calendar::settingTime(int hour, int minute, int second, Time time) const
{
    if (!isCountable(time))
        return time;
    const std::unique_ptr<icu::Calendar> calendar = zone_->at(time);
    setTimeOfDay(*calendar, hour, minute, second);
    return moment(*calendar).value_or(time);
}

Calendar::Fields Calendar::fields(Time time) const
{
    const std::unique_ptr<icu::Calendar> calendar = zone_->at(time);
    // ICU's months start at 0. The extended year runs on through zero, where the plain year would
    // count within an era.
    return {field(*calendar, UCAL_EXTENDED_YEAR), field(*calendar, UCAL_MONTH) + 1, field(*calendar, UCAL_DATE),
        field(*calendar, UCAL_HOUR_OF_DAY), field(*calendar, UCAL_MINUTE), field(*calendar, UCAL_SECOND)};
}

std::optional<Time> Calendar::date(const Fields& wanted) const
{
    const auto isWithin = [](int value, int low, int high) { return value >= low && value <= high; };
    // Needed because only the day is compared below: ICU would quietly turn 10:75 into 11:15 of
    // the same day.
    if (!isWithin(wanted.hour, 0, 23) || !isWithin(wanted.minute, 0, 59) || !isWithin(wanted.second, 0, 59))
        return std::nullopt;
    const std::unique_ptr<icu::Calendar> calendar = zone_->at({});
    calendar->clear();
    calendar->set(UCAL_EXTENDED_YEAR, wanted.year);
    calendar->set(UCAL_MONTH, wanted.month - 1);
    calendar->set(UCAL_DATE, wanted.day);
    setTimeOfDay(*calendar, wanted.hour, wanted.minute, wanted.second);
    const std::optional<Time> time = moment(*calendar);
    if (!time)
        return std::nullopt;
    const Fields got = fields(*time);
    // ICU carries 30 February over into March, which shows when the date is read back. The time is
    // left out, since one that the clocks skip is meant to move to the next valid one.
    const bool isThatDay = got.year == wanted.year && got.month == wanted.month && got.day == wanted.day;
    return isThatDay ? time : std::nullopt;
}

Calendar::Week Calendar::isoWeek(Time time) const
{
    const std::unique_ptr<icu::Calendar> calendar = zone_->at(time);
    // The year belongs to the week, not to the date: 1 January 2021 lies in week 53 of 2020.
    return {field(*calendar, UCAL_YEAR_WOY), field(*calendar, UCAL_WEEK_OF_YEAR)};
}

} // namespace platform
