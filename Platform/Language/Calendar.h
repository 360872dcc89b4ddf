#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace platform {

/// Days, months and years in a time zone. A value that is cheap to copy and safe to use from several threads.
class Calendar {
public:
    enum class Unit { day, month, year };

    struct Fields {
        int year = 1970;
        int month = 1; // 1 to 12
        int day = 1;
        int hour = 0;
        int minute = 0;
        int second = 0;
        friend bool operator==(const Fields&, const Fields&) = default;
    };
    /// A week of ISO 8601: it begins on Monday, and week 1 holds the year's first Thursday.
    struct Week {
        int year;
        int number;
        friend auto operator<=>(const Week&, const Week&) = default;
    };

    /// `timeZone` such as "Europe/Berlin" or "GMT+2"; an unknown one counts as UTC.
    explicit Calendar(const std::string& timeZone);

    /// In the time zone that the computer has now.
    static Calendar current();

    const std::string& identifier() const; // "gregorian"
    const std::string& timeZone() const;

    /// The day's first moment (not always midnight).
    Time startOfDay(Time time) const;
    bool isSameDay(Time a, Time b) const;
    /// Calendar days from the day of `from` to the day of `to`; negative when `to` lies before. Nothing where a date is
    /// too far away to count.
    std::optional<std::int64_t> daysBetween(Time from, Time to) const;
    /// The same time of day `amount` units later; the day is clamped to the month's length (31 January plus a month is
    /// the last of February). Nothing where the result is too far away.
    std::optional<Time> adding(std::int64_t amount, Unit unit, Time time) const;
    /// That time of day on the day of `time`: the next valid time if daylight saving skips it, the first occurrence if
    /// it is repeated.
    Time settingTime(int hour, int minute, int second, Time time) const;

    Fields fields(Time time) const;
    /// Nothing where there is no such date ("30 February").
    std::optional<Time> date(const Fields& fields) const;
    Week isoWeek(Time time) const;

    friend bool operator==(const Calendar& a, const Calendar& b) { return a.timeZone() == b.timeZone(); }

private:
    struct Zone;
    std::shared_ptr<const Zone> zone_;
};

} // namespace platform
