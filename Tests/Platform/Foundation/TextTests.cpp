/*
 * Checks number formatting and parsing, the cutting and joining of texts, Unicode repair and
 * folding, hashes and UUIDs. Several inputs are deliberately not valid UTF-8, as file names on
 * Linux may be arbitrary bytes.
 */
#include "Platform/Foundation/Text.h"

#include <gmock/gmock.h>
#include <limits>

using namespace platform;
using testing::ElementsAre;

TEST(TextTest, DoublesAreWrittenShortAndAlwaysWithAFraction)
{
    const std::pair<double, const char*> cases[] = {{10, "10.0"}, {2.5, "2.5"}, {0, "0.0"}, {-0.1, "-0.1"},
        {100'000'000, "100000000.0"}, {0.30000000000000004, "0.30000000000000004"}, {1e300, "1e+300"}};
    for (const auto& [number, text] : cases)
        EXPECT_EQ(concat(number), text);
}

TEST(TextTest, NumbersAreReadOnlyFromWholeTexts)
{
    double real = -1;
    EXPECT_TRUE(parseNumber("+86400.5", real));
    EXPECT_EQ(real, 86400.5);
    for (const char* text : {"", " 1", "1 ", "1,5", "nan", "inf", "0x10", "+-1", "1e999"})
        EXPECT_FALSE(parseNumber(text, real)) << text;
    // Failed parsing leaves the variable untouched, so a caller may put a default there first.
    EXPECT_EQ(real, 86400.5);

    std::int64_t whole = 0;
    EXPECT_TRUE(parseNumber("-9223372036854775808", whole));
    EXPECT_EQ(whole, INT64_MIN);
    EXPECT_FALSE(parseNumber("9223372036854775808", whole));
    std::uint64_t large = 0;
    EXPECT_TRUE(parseNumber("18446744073709551615", large));
    EXPECT_FALSE(parseNumber("-1", large));
}

TEST(TextTest, TextsAreCutAndJoined)
{
    EXPECT_THAT(split("a,,b,", ','), ElementsAre("a", "", "b", ""));
    EXPECT_EQ(join({"a", "", "b"}, ", "), "a, , b");
    // Unicode blanks such as the no-break space go too, while the stray byte \xff stays, as it is
    // no blank.
    EXPECT_EQ(trimmed(" \t\u00a0\u2028 a b\xff \r\n"), "a b\xff");
    EXPECT_EQ(trimmed(" \n"), "");
}

TEST(TextTest, UnicodeIsFoldedAndRepairedWithoutLosingNames)
{
    // The sigma at the end of a word becomes ς and not σ, so lowercasing has to look at
    // neighbouring letters.
    EXPECT_EQ(lowercased("LIVE-Record ÄÉΣ"), "live-record äéς");
    EXPECT_EQ(lowercased("Ä\xff\xfeÄ"), "ä\xff\xfeä");
    // The cut-off sequence e2 82 gives one replacement character, not one for each byte.
    EXPECT_EQ(repairedUTF8("a\xff\xe2\x82z\xe2\x82\xac"), "a\uFFFD\uFFFDz€");
    EXPECT_FALSE(isValidUTF8("\xed\xa0\x80")); // half of a surrogate pair
    EXPECT_EQ(composed("e\u0301"), "é");
}

TEST(TextTest, HashesAndUUIDs)
{
    EXPECT_EQ(fnv1a32(""), 0x811c9dc5u);
    EXPECT_EQ(fnv1a32("abc") & 0xffff, 0xe90bu);
    EXPECT_EQ(fnv1a64("a"), 0xaf63dc4c8601ec8cu);
    EXPECT_THAT(newUUID(), testing::MatchesRegex("[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}"));
    EXPECT_NE(newUUID(), newUUID());
}
