/*
 * Simulates months of hourly backups to check which of them thinning leaves, and checks that
 * backup names and dates convert both ways. The simulation passes the survivors of each round on
 * to the next, so the rules are tested as they add up over time and not just on one full list.
 */
#include "Platform/Machine/BackupName.h"
#include "Platform/Machine/Thinning.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <set>

using namespace platform;
using namespace platform::timemachine;

namespace {

using platform::durations::day;
using platform::durations::hour;

/// What is left after `days` days of hourly backups, each followed by a thinning.
std::vector<Time> thinnedHourly(Time begin, int days)
{
    std::vector<Time> backups;
    for (int index = 0; index <= days * 24; ++index) {
        const Time now = begin + hour * index;
        backups.push_back(now);
        for (const Time thinned : thinnedBackups(backups, now))
            backups.erase(std::find(backups.begin(), backups.end(), thinned));
    }
    return backups;
}

TEST(Thinning, KeepsHoursThenDaysThenWeeks)
{
    const Time begin = *dateOfName("2024-01-10-093000");
    const std::vector<Time> left = thinnedHourly(begin, 120);
    const Time now = left.back();
    EXPECT_EQ(left.front(), begin);

    std::set<int> days;
    int lastHours = 0;
    // Starts at 1 because the oldest backup is spared whatever its age, and a gap needs a
    // predecessor.
    for (std::size_t index = 1; index < left.size(); ++index) {
        const double age = now - left[index];
        const double gap = left[index] - left[index - 1];
        if (age <= day)
            ++lastHours;
        else if (monthAfter(left[index]) > now)
            EXPECT_TRUE(days.insert(dayOf(left[index])).second) << nameOfDate(left[index]);
        else
            EXPECT_TRUE(gap >= 7 * day && gap < 8 * day + hour) << nameOfDate(left[index]);
    }
    // Ages of 0 to 24 hours, both included, make 25.
    EXPECT_EQ(lastHours, 25);
    EXPECT_GE(days.size(), 28u);
}

TEST(Thinning, SparesTheOldestAndTheNewest)
{
    const Time begin = *dateOfName("2024-01-10-093000");
    EXPECT_THAT(thinnedBackups({begin, begin + 60}, begin + 400 * day), testing::IsEmpty());
    EXPECT_THAT(thinnedBackups({begin, begin + 60, begin + 120}, begin + 400 * day), testing::ElementsAre(begin + 60));
    EXPECT_THAT(thinnedBackups({}, begin), testing::IsEmpty());
}

TEST(BackupNames, ReadBackTheirDates)
{
    EXPECT_EQ(nameOfDate(*dateOfName("2024-02-29-235959.backup")), "2024-02-29-235959");
    for (const char* text : {"2024-02-29", "2024-02-29-23595x", "x2024-02-29-235959", "", "2023-02-29-120000",
             "2024-13-01-120000", "2024-01-01-240000"})
        EXPECT_FALSE(dateOfName(text)) << text;
    // February has no 31st, so the date falls back to the month's last day, the 29th in 2024.
    EXPECT_EQ(nameOfDate(monthAfter(*dateOfName("2024-01-31-120000"))), "2024-02-29-120000");
    EXPECT_EQ(nameOfDate(monthAfter(*dateOfName("2023-12-15-120000"))), "2024-01-15-120000");
}

} // namespace
