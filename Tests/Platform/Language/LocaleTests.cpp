/*
 * Checks how numbers, dates, names and lists are written for readers of different languages, and
 * how the reader's locale is found. Expected texts are spelled out for a few fixed locales and a
 * calendar in UTC, so results don't depend on the settings of the computer that runs the tests.
 * Only the test of the environment looks at variables, and it sets those it needs itself. No-break
 * spaces are written as escapes, because they would look like plain ones here.
 */
#include "Platform/Language/Locale.h"

#include "Platform/Language/Dates.h"
#include "Platform/Language/NameOrder.h"
#include "Platform/Language/Numbers.h"
#include "Platform/Language/Wording.h"
#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

using namespace platform;

// These are shared by the tests below, and by several threads at once in one of them.
const Locale american("en_US");
const Locale british("en_GB");
const Locale german("de_DE");
const Locale spanish("es_ES");
const Calendar utc("UTC");

TEST(LocaleTest, IdentifiersOfEveryKindAreUnderstood)
{
    EXPECT_EQ(Locale("de-CH"), Locale("de_CH"));
    EXPECT_EQ(Locale("de_CH").language(), "de");
    EXPECT_EQ(Locale("de_CH").region(), "CH");
    // Only the language is exchanged. The region and the keyword after the @ stay.
    EXPECT_EQ(Locale("en_CH@hours=h23").withLanguage("de"), Locale("de_CH@hours=h23"));
    EXPECT_TRUE(Locale("ar").isRightToLeft());
}

TEST(LocaleTest, TheUsersLocaleAndLanguagesComeFromTheEnvironment)
{
    // LC_ALL outranks the other variables, and LC_MESSAGES outranks LANG for the language, so
    // values from outside must not get in here.
    const TestVariable all("LC_ALL"), messages("LC_MESSAGES");
    {
        // LC_TIME wins over LANG for the locale, and its encoding and "@euro" are dropped. The
        // languages are those of LANGUAGE in their order, followed by that of LANG, written with
        // hyphens.
        const TestVariable language("LANG", "en_US.UTF-8"), time("LC_TIME", "de_DE.UTF-8@euro");
        const TestVariable languages("LANGUAGE", "es_MX:de");
        EXPECT_EQ(Locale::current(), Locale("de_DE"));
        EXPECT_EQ(preferredLanguages(), (std::vector<std::string>{"es-MX", "de", "en-US"}));
    }
    // In the C locale LANGUAGE is ignored, as gettext does, so the "de" must not show up.
    const TestVariable plain("LC_ALL", "C.UTF-8"), languages("LANGUAGE", "de");
    EXPECT_EQ(Locale::current(), Locale("en"));
    EXPECT_EQ(preferredLanguages(), std::vector<std::string>{"en"});
}

TEST(LocaleTest, TheBestLanguageIsTheClosestToWhatTheReaderKnows)
{
    const std::vector<std::string> available{"de", "en", "es"};
    EXPECT_EQ(bestLanguage(available, {"de-AT"}), "de");
    // The reader's order decides: French isn't available, and es-MX, which "es" serves, comes
    // before "en".
    EXPECT_EQ(bestLanguage(available, {"fr", "es-MX", "en"}), "es");
    EXPECT_EQ(bestLanguage(available, {"en-GB", "de"}), "en");
    EXPECT_EQ(bestLanguage(available, {"ja"}), "");
    EXPECT_EQ(bestLanguage(available, {}), "");
    EXPECT_EQ(bestLanguage({}, {"de"}), "");
}

TEST(NumbersTest, FollowTheLocale)
{
    EXPECT_EQ(numberText(12400, american), "12,400");
    // The smallest value has no positive counterpart in 64 bits, so code that flips the sign first
    // would overflow.
    EXPECT_EQ(numberText(INT64_MIN, german), "-9.223.372.036.854.775.808");
    EXPECT_EQ(decimalText(2.14, 1, american), "2.1");
    EXPECT_EQ(decimalText(2, 1, german), "2,0");
    EXPECT_EQ(percentText(0.42, american), "42%");
    EXPECT_EQ(percentText(0.42, german), "42\u00A0%");
    // The argument is in seconds: 7505 / 60 is 125 and a bit, and the rest is dropped. Negative
    // times count as 0.
    EXPECT_EQ(minutesText(7505, american), "125 min");
    EXPECT_EQ(minutesText(-5, american), "0 min");
    EXPECT_EQ(numberText(12400, Locale("xx_YY")), "12,400") << "an unknown language is written like English";
    EXPECT_EQ(numberText(12400, Locale("not a locale at all")), "12,400");
}

TEST(NumbersTest, SizesChangeTheirUnitWhereTheyWouldReadAThousand)
{
    // The unit is chosen after rounding. 999'499 is 999.499 kB and reads 999, but 999'500 would
    // read 1,000 kB and so becomes 1 MB. With the one decimal of MB, 999'950'000 would read
    // 1,000.0 and becomes 1 GB. PB is the largest unit, so the last number grows past a thousand.
    const std::pair<std::int64_t, const char*> sizes[] = {{0, "Zero kB"}, {1, "1 byte"}, {999, "999 bytes"},
        {1000, "1 kB"}, {999'499, "999 kB"}, {999'500, "1 MB"}, {12'345'678, "12.3 MB"}, {999'950'000, "1 GB"},
        {1'234'567'890, "1.23 GB"}, {2'000'000'000'000, "2 TB"}, {-1500, "-2 kB"}, {INT64_MAX, "9,223.37 PB"}};
    for (const auto& [bytes, text] : sizes)
        EXPECT_EQ(byteCountText(bytes, american), text);
    EXPECT_EQ(byteCountText(0, german), "Null kB");
    EXPECT_EQ(byteCountText(12'345'678, spanish), "12,3 MB");
    EXPECT_EQ(byteCountText(0, Locale("fr")), "0\u202Fko");
}

TEST(DatesTest, FieldsStandInTheLocalesOrder)
{
    const Time time = utc.date({2025, 10, 8, 14, 10, 0}).value();
    struct Case {
        const char* fields;
        const char* american;
        const char* british;
        const char* german;
        const char* spanish;
    };
    // The fields say what to show, not in which order. The letter j stands for the hour in the
    // cycle that the locale prefers: 2 with PM for Americans, 14 for the others.
    const Case cases[] = {
        {"jmm", "2:10\u202FPM", "14:10", "14:10", "14:10"},
        {"j", "2\u202FPM", "14", "14 Uhr", "14"},
        {"EEE", "Wed", "Wed", "Mi", "mié"},
        {"d", "8", "8", "8", "8"},
        {"dMMM", "Oct 8", "8 Oct", "8. Okt.", "8 oct"},
        {"dMMMy", "Oct 8, 2025", "8 Oct 2025", "8. Okt. 2025", "8 oct 2025"},
    };
    for (const Case& one : cases) {
        EXPECT_EQ(dateText(time, one.fields, utc, american), one.american);
        EXPECT_EQ(dateText(time, one.fields, utc, british), one.british);
        EXPECT_EQ(dateText(time, one.fields, utc, german), one.german);
        EXPECT_EQ(dateText(time, one.fields, utc, spanish), one.spanish);
    }
    // The keyword overrides the twelve hours that are usual in the region.
    EXPECT_EQ(dateText(time, "jmm", utc, Locale("en_US@hours=h23")), "14:10");
    // Tokyo is 9 hours ahead of UTC: 14:10 becomes 23:10.
    EXPECT_EQ(dateText(time, "jmm", Calendar("Asia/Tokyo"), german), "23:10");
    // The usual calendar of Thailand is the Buddhist one, which would give 2568.
    EXPECT_EQ(dateText(time, "y", utc, Locale("th_TH")), "2025") << "every calendar here is the Gregorian one";
}

TEST(DatesTest, ManyThreadsMayFormatAtOnce)
{
    const Time time = utc.date({2025, 10, 8, 14, 10, 0}).value();
    // Declared after the time that the threads read, so they are joined before it goes away.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int day = 0; day < 500; ++day) {
                // UTC has no summer time, so adding days leaves the clock at 14:10.
                const Time later = utc.adding(day, Calendar::Unit::day, time).value();
                EXPECT_EQ(dateText(later, "jmm", utc, german), "14:10");
                // From 1.000 to 1.499, four digits and a point.
                EXPECT_EQ(numberText(1000 + day, german).size(), 5u);
                EXPECT_LT(NameOrder(german).compare("datei2", "Datei10"), 0);
            }
        });
}

TEST(NameOrderTest, IsThatOfAFileManager)
{
    // The last name isn't valid UTF-8. It still needs a fixed place, which is the end.
    std::vector<std::string> names{"file10", "zebra", "File2", "Äpfel", "file02", "file2", "apfel", "Öl", "\xff\xfe"};
    const NameOrder order(german);
    order.sort(names, [](const std::string& name) { return name; });
    EXPECT_EQ(names,
        (std::vector<std::string>{"apfel", "Äpfel", "file02", "file2", "File2", "file10", "Öl", "zebra", "\xff\xfe"}));
    // Each neighbour must be strictly less: "file02", "file2" and "File2" have the same letters
    // and number, yet none may count as equal to another, or their order would depend on where
    // they stood before.
    for (std::size_t i = 1; i < names.size(); ++i)
        EXPECT_LT(order.compare(names[i - 1], names[i]), 0) << names[i - 1] << " " << names[i];
    EXPECT_LT(NameOrder(Locale("sv")).compare("zebra", "Öl"), 0) << "the last letter of the Swedish alphabet";
}

TEST(WordingTest, ListsAndCapitals)
{
    EXPECT_EQ(listText({"a", "b", "c"}, american), "a, b, and c");
    EXPECT_EQ(listText({"a", "b", "c"}, german), "a, b und c");
    EXPECT_EQ(listText({"a", "b"}, spanish), "a y b");
    EXPECT_EQ(listText({}, german), "");
    EXPECT_EQ(capitalized("élan vital", spanish), "Élan vital");
    // Turkish has an i with a dot and one without, and the dot stays on the capital.
    EXPECT_EQ(capitalized("ist", Locale("tr")), "İst");
    EXPECT_EQ(capitalized("", german), "");
    EXPECT_EQ(nonBreaking("3 Oct 14:10"), "3\u00A0Oct\u00A014:10");
}

} // namespace
