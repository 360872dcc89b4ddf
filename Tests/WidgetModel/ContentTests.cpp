/*
 * Checks the widget's content model without drawing anything: elapsed times put into texts, the
 * key that decides about a reload, the day strip and the links. The tests build values by hand or
 * take the full sample, call one method and compare the whole result. Times are passed in as
 * arguments, so no test depends on the clock.
 */
#include "Tests/WidgetModel/Samples.h"

#include <gmock/gmock.h>

using namespace corvane;
using testing::ElementsAre;

TEST(WidgetElapsed, WritesWholeMinutesInItsOwnLocale)
{
    // U+FFFC marks the place of the elapsed time, and each one in a text is replaced. Here 12 * 60
    // seconds give "12 min" twice.
    const platform::Time since{1'700'000'000};
    const WidgetElapsed english{since, "en_US"};
    EXPECT_EQ(english.resolve("Studio · \uFFFC ago, \uFFFC", since + 12 * 60), "Studio · 12 min ago, 12 min");
    EXPECT_EQ(english.resolve("\uFFFC", since + 125 * 60), "125 min") << "never in hours";
    // A date before `since` counts as no time at all, not as a negative number.
    EXPECT_EQ(english.resolve("\uFFFC", since - 500), "0 min");
    EXPECT_EQ(english.resolve("no marker", since), "no marker");
    EXPECT_EQ((WidgetElapsed{since, "de_DE"}).resolve("vor \uFFFC", since + 720), "vor 12 Min.");
    // An unknown locale gets the English form instead of an error.
    EXPECT_EQ((WidgetElapsed{since, "xx_Nowhere"}).resolve("\uFFFC", since + 720), "12 min");
}

TEST(WidgetContent, ReadsAsOfADate)
{
    const WidgetContent content = samples::fullContent();
    const WidgetContent later = content.asOf(content.elapsed->since + 12 * 60);
    // The first and third texts are resolved, while the second keeps its marker.
    EXPECT_EQ(later.subtitle, (WidgetText{"Studio · 12 min ago", "Studio \uFFFC", "12 min ago"}));
    EXPECT_EQ(later.wideSubtitle, (WidgetText{"Backed up to Studio 12 min ago", {}, {}}));
    EXPECT_EQ(later.accessibilityLabel, "Backed up, Studio, 12 min ago");
    EXPECT_EQ(later.elapsed, std::nullopt);
    EXPECT_EQ(later.lines, content.lines);
    // The first call dropped `elapsed`, so a second one has nothing to count from and changes
    // nothing, however late its date.
    EXPECT_EQ(later.asOf(content.elapsed->since + 9999), later);

    WidgetContent timeless = content;
    timeless.elapsed.reset();
    EXPECT_EQ(timeless.asOf({2e9}), timeless) << "markers included";
}

TEST(WidgetContent, RenderKeyTellsWhatIsWorthAReload)
{
    WidgetContent content;
    content.badge = WidgetContent::Badge::attention;
    content.attention = true;
    content.footLine = WidgetLine{"north", "clock", "", true, WidgetLink::health};
    content.lines = {{"east", "clock", "", true, WidgetLink::health}, {"west", "clock", "", false, WidgetLink::health}};
    // The parts are kind, badge, attention, first backup, then the names of the foot line and of
    // the lines whose flag is set. "west" has its flag unset and is left out.
    EXPECT_EQ(content.renderKey(), "status|attention|!|-|north|east");

    WidgetContent running;
    running.badge = WidgetContent::Badge::inProgress;
    running.headline = "Backing up";
    running.strip = samples::fullContent().strip;
    // A running backup has the same key as a protected state, and neither headline nor strip is
    // part of it. So the start of a backup alone does not change the key.
    EXPECT_EQ(running.renderKey(), "status|protected|-|-");
    running.firstBackup = true;
    running.kind = WidgetContent::Kind::stale;
    running.badge = WidgetContent::Badge::stale;
    EXPECT_EQ(running.renderKey(), "stale|stale|-|first");
}

TEST(WidgetStrip, KindsOfDays)
{
    const auto kind = [](bool known, int completed, int unfinished, int stalls, bool running) {
        return WidgetDay{"", "", known, completed, unfinished, stalls, running, true}.dayKind();
    };
    // A known day is watched even if nothing happened on it. On other days a running or unfinished
    // backup is enough for `keptOnly`.
    EXPECT_EQ(kind(true, 0, 0, 0, false), WidgetDay::Kind::watched);
    EXPECT_EQ(kind(false, 0, 0, 0, true), WidgetDay::Kind::keptOnly);
    EXPECT_EQ(kind(false, 0, 1, 0, false), WidgetDay::Kind::keptOnly);
    EXPECT_EQ(kind(false, 0, 0, 0, false), WidgetDay::Kind::notKnown);
    // Negative counts are treated like zero, not as a sign that something was recorded.
    EXPECT_EQ(kind(false, -3, -1, -1, false), WidgetDay::Kind::notKnown);
}

TEST(WidgetStrip, LegendScaleAndRecentDays)
{
    using Item = WidgetStrip::LegendItem;
    const WidgetDay watched{"", "1", true, 8};
    const WidgetDay keptOnly{"", "2", false, 3};
    const WidgetDay notKnown{"", "3", false};
    WidgetStrip strip;
    strip.days = {watched, watched};
    // Backups and problems are in the legend even if no day has a problem. The other two items
    // appear only when a day of their kind is in the strip.
    EXPECT_THAT(strip.legendItems(), ElementsAre(Item::backups, Item::problems));
    strip.days = {notKnown, keptOnly, watched};
    EXPECT_THAT(strip.legendItems(), ElementsAre(Item::backups, Item::problems, Item::attemptsUnknown, Item::notKnown));

    // The days are taken from the end and stay in their order. Asking for more than there are
    // gives them all.
    EXPECT_THAT(strip.recentDays(2), ElementsAre(keptOnly, watched));
    EXPECT_THAT(strip.recentDays(7), ElementsAre(notKnown, keptOnly, watched));
    EXPECT_TRUE(strip.recentDays(0).empty());

    // The scale does not fall below 16, so the counts 8 and 3 leave it there and only 40 raises
    // it.
    EXPECT_EQ(WidgetStrip::barScale({}), 16);
    EXPECT_EQ(WidgetStrip::barScale(strip.days), 16);
    strip.days[1].completed = 40;
    EXPECT_EQ(WidgetStrip::barScale(strip.days), 40);
}

TEST(WidgetLink, RequestsFromURLs)
{
    using Request = WidgetLink::Request;
    for (const WidgetLink link :
        {WidgetLink::glance, WidgetLink::health, WidgetLink::notBackedUpYet, WidgetLink::lastCopyAtRisk})
        EXPECT_EQ(WidgetLink::parseRequest(link.openURL()), Request{link}) << link.openURL();
    EXPECT_EQ(WidgetLink(WidgetLink::health).openURL(), "quillmere://open/health");

    // `Request{}` means that the app is to open with no particular place, `nullopt` that the URL
    // is not a request at all. Letter case, extra slashes, queries, fragments and percent escapes
    // don't matter. A second path part, an unknown name, a broken escape, or another host or
    // scheme makes the URL invalid.
    const std::pair<const char*, std::optional<Request>> cases[] = {
        {"quillmere://open", Request{}},
        {"quillmere://open/", Request{}},
        {"quillmere://open?from=widget", Request{}},
        {"QUILLMERE://OPEN/NOT-BACKED-UP-YET", Request{WidgetLink::notBackedUpYet}},
        {"quillmere://open//health/", Request{WidgetLink::health}},
        {"quillmere://open/health?a=/b#c", Request{WidgetLink::health}},
        {"quillmere://open/%68ealth", Request{WidgetLink::health}},
        {"quillmere://open/glance/health", std::nullopt},
        {"quillmere://open/settings", std::nullopt},
        {"quillmere://open/%6", std::nullopt},
        {"quillmere://close/health", std::nullopt},
        {"quillmere:///health", std::nullopt},
        {"quillmere:open/health", std::nullopt},
        {"https://open/health", std::nullopt},
        {"open/health", std::nullopt},
        {"", std::nullopt},
    };
    for (const auto& [url, request] : cases)
        EXPECT_EQ(WidgetLink::parseRequest(url), request) << url;
}
