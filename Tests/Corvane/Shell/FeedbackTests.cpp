/*
 * Tests the texts and addresses that feedback and release links are made of. Website turns a
 * version into a page and a pre-release kind, and FeedbackMail turns diagnostics into a subject, a
 * body and a mailto URL, with limits on the length of its lines.
 */
#include "Corvane/Shell/Feedback/FeedbackMail.h"
#include "Corvane/Shell/Feedback/Website.h"
#include "Platform/Services/SystemInfo.h"

#include <gmock/gmock.h>

using namespace corvane;
using platform::Time;
using testing::ElementsAre;

TEST(Website, OnlyWellFormedVersionsHaveAPageAndAPreReleaseKind)
{
    // German gets a folder of its own in the path, while French falls back to the path without a
    // language.
    EXPECT_EQ(Website::releases("1.4.2-rc.1", "de"), Website::base() + "/de/releases/1.4.2-rc.1/");
    EXPECT_EQ(Website::releases("0.0.10", "fr"), Website::base() + "/releases/0.0.10/");
    EXPECT_EQ(Website::preReleaseKind("2.1.0-beta.3"), "beta");
    EXPECT_EQ(Website::preReleaseKind("2.1.0"), std::nullopt);
    // Each of these breaks the form in one way, such as a missing part, a leading zero or a
    // pre-release without a positive number. They lead to the list of releases and have no kind.
    for (const char* version : {"", "1.4", "1.4.2.", "01.4.2", "1..2", "1.4.2-", "1.4.2-beta", "2.1.0-beta.0",
             "2.1.0-beta.3x", "2.1.0-dev.1", "1.2.3/../x"}) {
        EXPECT_EQ(Website::releases(version, "es"), Website::base() + "/es/releases/") << version;
        EXPECT_EQ(Website::preReleaseKind(version), std::nullopt) << version;
    }
}

TEST(FeedbackMail, NothingInItCanAddAFieldToTheURL)
{
    // The spaces around the build number are trimmed, while the 41 digits and the model with an
    // ampersand are both replaced by "unknown".
    const FeedbackMail mail{.to = "help+q@x.example",
        .diagnostics = {"1.2.0-beta.3", " 7 ", {"Debian GNU/Linux", "12", std::string(41, '6'), "a&cc=b"}},
        .backupDisk = {"ü&bcc=@"}};
    EXPECT_EQ(mail.subject(), "Quillmere feedback (1.2.0-beta.3, build 7)");
    EXPECT_EQ(mail.body(), "\r\n\r\n\r\n\r\n--\r\nQuillmere 1.2.0-beta.3 (build 7), beta\r\n"
                           "Debian GNU/Linux 12 (unknown)\r\nMac model: unknown\r\n\r\nü&bcc=@\r\n");
    EXPECT_THAT(mail.url(), testing::StartsWith("mailto:help%2Bq@x.example?subject=Quillmere%20feedback%20%281.2.0-"));
    // In the body "&" and "=" become %26 and %3D, so they stay text and cannot begin another
    // field.
    EXPECT_THAT(mail.url(), testing::EndsWith("%0D%0A%C3%BC%26bcc%3D%40%0D%0A"));
}

TEST(FeedbackMail, LongDiagnosticsAreCutByCharacters)
{
    std::string accents;
    // Each round adds one visible character made of two code points, three bytes in UTF-8.
    for (int count = 0; count < 199; ++count)
        accents += "e\u0301";
    std::vector<std::string> text(20, accents + "x");
    text[0] += "y";
    const std::vector<std::string> lines = FeedbackMail::backupDiskLines(text);
    ASSERT_EQ(lines.size(), 15u);
    EXPECT_EQ(lines[0], accents + "…");
    EXPECT_EQ(lines[1], accents + "x");
}

TEST(FeedbackMail, TheIndexCheckTellsItsAgeAndTheCountsThatAreNotZero)
{
    const Time now{1'700'000'000};
    const auto lines = [&](double minutesAgo, const IndexInvariants::Report& report) {
        return FeedbackMail::indexCheckLines({{now - minutesAgo * 60, report}}, now);
    };
    EXPECT_THAT(FeedbackMail::indexCheckLines(std::nullopt, now), ElementsAre("Index check: not run yet"));
    // A check dated five minutes in the future counts as 0 minutes old. Ages are rounded down:
    // 119.9 gives 119 minutes, and 150 minutes give 2 hours.
    EXPECT_THAT(lines(-5, {}), ElementsAre("Index check (0 min ago): clean", ""));
    EXPECT_THAT(lines(119.9, {}), ElementsAre("Index check (119 min ago): clean", ""));
    EXPECT_THAT(lines(150, {.overlaps = 2, .tagProblems = 10}),
        ElementsAre("Index check (2 h ago): NOT clean", "overlapping sets 2, tag problems 10"));
}
