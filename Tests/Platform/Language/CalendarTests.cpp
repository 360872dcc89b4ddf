/*
 * Checks calendar arithmetic against dates where it is easily wrong: days of 23 and 25 hours,
 * months of unequal length, weeks across the new year and numbers that are no time at all. The
 * helpers at() and text() turn written dates into times and back, by default in Berlin, so
 * expectations can be read as dates. They work to the minute, so seconds don't show in a
 * comparison.
 */
#include "Platform/Language/Calendar.h"

#include "Platform/Language/Dates.h"
#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>
#include <limits>

namespace {

using platform::Calendar;
using platform::FixedDateFormat;
using platform::Time;
using Unit = Calendar::Unit;

const Calendar berlin("Europe/Berlin");

Time at(const std::string& text, const Calendar& calendar = berlin)
{
    // A text that doesn't match the pattern throws here and fails the test.
    return FixedDateFormat("yyyy-MM-dd HH:mm", calendar).date(text).value();
}
std::string text(Time time, const Calendar& calendar = berlin)
{
    return FixedDateFormat("yyyy-MM-dd HH:mm", calendar).text(time);
}

TEST(CalendarTest, DaysFollowTheClocksNotTheSeconds)
{
    // Berlin skips an hour on 29 March 2026 and repeats one on 25 October, so these days aren't 24
    // hours long.
    EXPECT_EQ(at("2026-03-30 00:00") - at("2026-03-29 00:00"), 23 * 3600);
    EXPECT_EQ(at("2026-10-26 00:00") - at("2026-10-25 00:00"), 25 * 3600);
    EXPECT_EQ(text(berlin.startOfDay(at("2026-10-25 23:59"))), "2026-10-25 00:00");
    EXPECT_EQ(text(berlin.adding(1, Unit::day, at("2026-03-28 12:30")).value()), "2026-03-29 12:30");
    // Counts the midnights between the two, not the time: only 25 hours and a minute pass here,
    // but the date moves on by two.
    EXPECT_EQ(berlin.daysBetween(at("2026-10-24 23:59"), at("2026-10-26 00:00")), 2);
    EXPECT_EQ(berlin.daysBetween(at("2026-10-26 00:00"), at("2026-10-24 23:59")), -2);
    EXPECT_TRUE(berlin.isSameDay(at("2026-10-25 00:00"), at("2026-10-25 23:59")));
    // Noon in Berlin is 20:00 in Tokyo, but 20:00 in Berlin is already 04:00 on the next day
    // there.
    EXPECT_FALSE(Calendar("Asia/Tokyo").isSameDay(at("2026-10-25 12:00"), at("2026-10-25 20:00")));
}

TEST(CalendarTest, TimesThatTheClocksSkipOrRepeatHaveOneMeaning)
{
    // 02:30 doesn't exist on this day; the answer is the first moment after the gap, 03:00, and
    // not 03:30.
    EXPECT_EQ(text(berlin.settingTime(2, 30, 0, at("2026-03-29 12:00"))), "2026-03-29 03:00");
    const Time repeated = berlin.settingTime(2, 30, 0, at("2026-10-25 12:00"));
    // 02:30 comes twice on this day. An hour after the answer the clocks show 02:30 again, which
    // proves that the first one was chosen.
    EXPECT_EQ(text(repeated + 3600), "2026-10-25 02:30");
    const Calendar beirut("Asia/Beirut"); // its clocks skip midnight
    EXPECT_EQ(text(beirut.startOfDay(at("2021-03-28 12:00", beirut)), beirut), "2021-03-28 01:00");
}

TEST(CalendarTest, MonthsKeepTheirDayAsFarAsTheyHaveIt)
{
    const auto monthLater = [](const std::string& date) {
        return text(berlin.adding(1, Unit::month, at(date)).value());
    };
    EXPECT_EQ(monthLater("2026-01-31 14:10"), "2026-02-28 14:10");
    EXPECT_EQ(monthLater("2028-01-31 14:10"), "2028-02-29 14:10");
    EXPECT_EQ(text(berlin.adding(-1, Unit::month, at("2026-03-31 00:00")).value()), "2026-02-28 00:00");
}

TEST(CalendarTest, WeeksBeginOnMondayAndTheFirstHoldsAThursday)
{
    // The Thursday of a week decides its year. 3 January 2027 is a Sunday whose Thursday was 31
    // December 2026, and 30 December 2024 is a Monday whose Thursday is 2 January 2025.
    EXPECT_EQ(berlin.isoWeek(at("2027-01-03 23:00")), (Calendar::Week{2026, 53}));
    EXPECT_EQ(berlin.isoWeek(at("2027-01-04 00:00")), (Calendar::Week{2027, 1}));
    EXPECT_EQ(berlin.isoWeek(at("2024-12-30 00:00")), (Calendar::Week{2025, 1}));
}

TEST(CalendarTest, WhatIsNoDateIsNothing)
{
    EXPECT_EQ(berlin.date({2026, 2, 30, 0, 0, 0}), std::nullopt);
    EXPECT_EQ(berlin.date({2026, 13, 1, 0, 0, 0}), std::nullopt);
    EXPECT_EQ(berlin.date({2026, 1, 1, 24, 0, 0}), std::nullopt);
    EXPECT_EQ(text(berlin.date({2026, 3, 29, 2, 30, 0}).value()), "2026-03-29 03:00"); // skipped by the clocks
    for (const double seconds : {1e300, -1e300, std::numeric_limits<double>::quiet_NaN()}) {
        EXPECT_EQ(berlin.daysBetween({0}, {seconds}), std::nullopt);
        EXPECT_EQ(berlin.adding(1, Unit::day, {seconds}), std::nullopt);
        // The results of these two calls aren't compared; they only have to return for such
        // numbers.
        berlin.startOfDay({seconds});
        berlin.fields({seconds});
    }
    EXPECT_EQ(berlin.adding(INT64_MAX, Unit::year, {0}), std::nullopt);
    EXPECT_EQ(Calendar("Nowhere/Land").timeZone(), "UTC");
}

TEST(CalendarTest, TheCurrentZoneFollowsTheEnvironment)
{
    for (const char* zone : {"Asia/Tokyo", "America/New_York"}) {
        // The second zone would fail if the first one were remembered from the round before.
        const TestVariable variable("TZ", zone);
        EXPECT_EQ(Calendar::current().timeZone(), zone);
    }
}

TEST(FixedDateFormatTest, OnlyWholeDatesInThePatternAreRead)
{
    const FixedDateFormat names("yyyy-MM-dd-HHmmss", berlin);
    const std::string name = "2026-10-03-141022";
    EXPECT_EQ(names.text(names.date(name).value()), name);
    EXPECT_NE(names.date("2026-03-29-023000"), std::nullopt); // named in another zone, skipped in this one
    // Too short, too long, followed or preceded by something else, or a month or day that there
    // isn't: the whole text has to fit the pattern and name a real date.
    for (const char* wrong : {"", "2026-10-03", "2026-10-03-1410220", "2026-10-03-141022x", "2026-13-03-141022",
             "26-10-03-141022", "2026-02-30-141022", " 2026-10-03-141022"})
        EXPECT_EQ(names.date(wrong), std::nullopt) << wrong;
}

} // namespace
