/*
 * Tests how moments and durations are worded, against the fixed clock of StatusTest. It covers the
 * choice between clock time, weekday and date, the cut to whole units, and the articles Spanish
 * needs before a time.
 */
#include "Sources/Base/UILanguage.h"
#include "Sources/WatchdogStatus/StatusTexts.h"
#include "Tests/Sources/WatchdogStatus/StatusTest.h"

using namespace corvane;

TEST_F(StatusTest, MomentsAreNamedByTheirDistance)
{
    struct Case {
        double offset;
        std::string inSentence, alone;
    };
    // Weekdays are used for less than a week either way. Seven days back is a Thursday like today,
    // so the date is given, and a date in another year also names the year.
    for (const Case& test : std::vector<Case>{
             {-1800, "13:40", "today\u00A013:40"},
             {-day, "yesterday\u00A014:10", "yesterday\u00A014:10"},
             {day, "tomorrow\u00A014:10", "tomorrow\u00A014:10"},
             {-3 * day, "Mon\u00A014:10", "Mon\u00A014:10"},
             {6 * day, "Wed\u00A014:10", "Wed\u00A014:10"},
             {-7 * day, "1 Oct", "1 Oct"},
             {-300 * day, "12 Dec 2025", "12 Dec 2025"},
         }) {
        EXPECT_EQ(formatting().dayAndTime(now + test.offset), test.inSentence);
        EXPECT_EQ(formatting().dayAndTime(now + test.offset, true), test.alone);
    }
    const StatusFormatting american{now, calendar, platform::Locale("en_US")};
    EXPECT_EQ(american.dayAndTime(now), "2:10\u00A0PM"); // whatever space the locale has there
}

TEST_F(StatusTest, DurationsAreWholeUnits)
{
    // Units are cut, not rounded, and hours run up to 47. The overdue headline never goes below 1
    // minute, even for 30 seconds.
    for (const auto& [seconds, ago, overdue] : std::vector<std::tuple<double, std::string, std::string>>{
             {30, "just now", "No backup for 1 minute"},
             {60, "1 min ago", "No backup for 1 minute"},
             {3599, "59 min ago", "No backup for 59 minutes"},
             {3600, "1 hour ago", "No backup for 1 hour"},
             {172799, "47 hours ago", "No backup for 47 hours"},
             {172800, "2 days ago", "No backup for 2 days"},
         }) {
        EXPECT_EQ(formatting().howLongAgo(seconds), ago);
        EXPECT_EQ(statusTexts::overdueHeadline(seconds), overdue);
    }
    // The placeholder replaces number and unit together, but only where minutes would be told.
    StatusFormatting counting = formatting();
    counting.minutesPlaceholder = "*";
    EXPECT_EQ(counting.howLongAgo(60), "* ago");
    EXPECT_EQ(counting.howLongAgo(3600), "1 hour ago");
}

TEST_F(StatusTest, MomentsKeepTheirArticleInSentences)
{
    const UILanguage::Override language("es");
    const auto since = [&](platform::Time date) {
        return plain(
            UILanguage::engineString({"Since %@", WatchdogStatus::dayAndTimePhrase(date, now, calendar, locale)}));
    };
    // Spanish takes "la" for one o'clock, "las" for other hours, "el" for a weekday and nothing
    // before "ayer".
    const platform::Time midnight = calendar.startOfDay(now);
    EXPECT_EQ(since(midnight + 1.5 * hour), "Desde la 01:30");
    EXPECT_EQ(since(midnight + 13.5 * hour), "Desde las 13:30");
    EXPECT_EQ(since(midnight - 13.5 * hour), "Desde ayer 10:30");
    EXPECT_EQ(since(midnight - 3 * day), "Desde el Mon 00:00"); // formats follow the locale, words the language
}
