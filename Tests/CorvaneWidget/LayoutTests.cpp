/*
 * Checks what the widget shows, whether it fits and what a click opens, in three sizes. The view
 * is either laid out in a Shown, where texts, child views and clicks can be examined, or drawn to
 * an image whose margin is searched for stray pixels. The clock stands still at samples::now
 * unless a test replaces it, so texts such as "12 min ago" can be compared exactly. Altered copies
 * of named samples force the layouts that leave something out.
 */
#include "CorvaneWidget/Timeline/QuillmereWidget.h"
#include "CorvaneWidget/Views/WidgetBadge.h"
#include "CorvaneWidget/Views/WidgetEnvironment.h"
#include "CorvaneWidget/Views/WidgetLegend.h"
#include "CorvaneWidget/Views/WidgetLines.h"
#include "CorvaneWidget/Views/WidgetStripView.h"
#include "CorvaneWidget/Views/WidgetTexts.h"
#include "CorvaneWidget/Views/WidgetView.h"
#include "Platform/Interface/Nodes/Toolkit.h"
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"
#include "Platform/Widgets/WidgetPicture.h"
#include "Sources/Base/UILanguage.h"
#include "Tests/CorvaneWidget/Samples.h"

#include <QImage>
#include <gmock/gmock.h>

using namespace corvane;
using namespace platform::ui;
using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr WidgetFamily families[] = {WidgetFamily::systemSmall, WidgetFamily::systemMedium, WidgetFamily::systemLarge};
constexpr double margin = 16;

WidgetContent sample(const std::string& name)
{
    for (const auto& one : samples::contents())
        if (one.name == name)
            return one.content;
    // A misspelt name ends the test here rather than letting it check an empty widget.
    throw std::invalid_argument(name);
}

// The order of the members matters: building shown uses size and a callback that writes to opened.
// That callback holds this, so a Widget must stay where it was made and not be copied or moved.
struct Widget {
    Widget(WidgetContent content, WidgetFamily family)
        : size{widgetSize(family).width - 2 * margin, widgetSize(family).height - 2 * margin},
          shown(WidgetView{std::move(content), family}, {size.width, size.height}, environment())
    {}

    Environment environment()
    {
        Environment environment;
        environment.now = [] { return samples::now.seconds; };
        environment.openURL = [this](const std::string& url) {
            opened = url.substr(url.rfind('/') + 1);
            return true;
        };
        return environment;
    }
    std::string clickOn(const std::string& spoken)
    {
        // Cleared first, so a click that opens nothing returns an empty string and not the page of
        // the click before.
        opened.clear();
        shown.click(shown.frameOf(spoken).center());
        return opened;
    }
    std::string clickAt(Point point)
    {
        opened.clear();
        shown.click(point);
        return opened;
    }

    std::string opened;
    Size size;
    Shown shown;
};

/// The texts that are drawn, without the characters that only keep words together or apart.
std::vector<std::string> plainTexts(Shown& shown)
{
    std::vector<std::string> texts = shown.texts();
    // A no-break space takes two bytes in UTF-8 and an isolate mark three, so the length to
    // replace is taken from the pair. The search may begin at the front again because no
    // replacement contains the character it replaces.
    for (std::string& text : texts)
        for (const auto& [special, plain] : {std::pair("\u00A0", " "), {"\u2068", ""}, {"\u2069", ""}})
            for (std::size_t at = text.find(special); at != std::string::npos; at = text.find(special))
                text.replace(at, std::string_view(special).size(), plain);
    return texts;
}

/// Whether anything is drawn in the room around the content.
bool reachesIntoMargin(const WidgetContent& content, WidgetFamily family)
{
    needToolkit();
    const WidgetPicture picture =
        drawWidget(WidgetEntryView{{samples::now, content}}, {.family = family, .now = samples::now});
    const QImage& image = picture.image.image();
    // The corner pixel stands for the whole background, so this works only while the background
    // has one colour.
    const QRgb background = image.pixel(0, 0);
    const QRect inside = image.rect().adjusted(15, 15, -15, -15); // a letter's edge may be soft
    // In an image 100 pixels wide, columns 0 to 14 and 85 to 99 are compared over the full height,
    // and likewise the rows at top and bottom.
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            if (!inside.contains(x, y) && image.pixel(x, y) != background)
                return true;
    return false;
}

} // namespace

TEST(WidgetLayout, EveryLanguageFits)
{
    // Translations differ in length, so each is drawn in every size; the message tells which
    // sample, language and size failed.
    for (const std::string& language : UILanguage::supportedLanguages())
        for (const auto& one : samples::translatedContents(language))
            for (const WidgetFamily family : families)
                EXPECT_FALSE(reachesIntoMargin(one.content, family))
                    << one.name << " in " << language << ", size " << static_cast<int>(family);
}

TEST(WidgetLayout, SaysHowLongAgoAndKeepsCounting)
{
    const WidgetContent content = sample("normal");
    Widget widget(content, WidgetFamily::systemSmall);
    EXPECT_THAT(plainTexts(widget.shown), Contains("Studio SSD · 12 min ago"));
    EXPECT_THAT(widget.shown.spoken(), HasSubstr("Backed up, Studio SSD · 12 min ago"));
    Environment later = widget.shown.environment();
    // One hour more makes 12 + 60 minutes, and the text stays in minutes instead of turning to
    // hours.
    later.now = [] { return samples::now.seconds + 3600; };
    widget.shown.setEnvironment(later);
    widget.shown.tick();
    EXPECT_THAT(plainTexts(widget.shown), Contains("Studio SSD · 72 min ago"));

    // The frozen time wins over the clock set above: 300 seconds after the start is 5 minutes,
    // though the clock would give 72.
    later.set(widgetFrozenNow, std::optional(content.elapsed->since + 300));
    widget.shown.setEnvironment(later);
    EXPECT_THAT(plainTexts(widget.shown), Contains("Studio SSD · 5 min ago"));

    WidgetContent german = content;
    // The locale shapes only the duration. The word after it belongs to the content's own text and
    // stays as it was.
    german.elapsed->locale = "de_DE";
    const auto textsOf = [](const WidgetContent& other) {
        Widget small(other, WidgetFamily::systemSmall);
        return plainTexts(small.shown);
    };
    EXPECT_THAT(textsOf(german), Contains("Studio SSD · 12 Min. ago"));
    WidgetContent nowhere = content;
    // An unknown locale gives the same text as the unaltered sample.
    nowhere.elapsed->locale = "xx_Nowhere";
    EXPECT_THAT(textsOf(nowhere), Contains("Studio SSD · 12 min ago"));
    WidgetContent timeless = content;
    // Without a start time there is nothing to fill in, so the placeholder character U+FFFC stays
    // in the text.
    timeless.elapsed.reset();
    EXPECT_THAT(textsOf(timeless), Contains("Studio SSD · \uFFFC ago"));
}

TEST(WidgetLayout, NamesOfDisksArePlainTextAndFit)
{
    const std::vector<std::string> names = samples::hardNames();
    for (const std::string& name : names) {
        const WidgetContent content = samples::onDiskNamed(name);
        for (const WidgetFamily family : families)
            EXPECT_FALSE(reachesIntoMargin(content, family)) << name << ", size " << static_cast<int>(family);
    }
    // The first name shares one text with the time. The second is so long that even in the large
    // widget name and time become separate texts.
    Widget plain(samples::onDiskNamed(names[0]), WidgetFamily::systemMedium);
    EXPECT_THAT(plainTexts(plain.shown), Contains(names[0] + " · 12 min ago"));
    Widget tooLong(samples::onDiskNamed(names[1]), WidgetFamily::systemLarge);
    EXPECT_THAT(plainTexts(tooLong.shown), AllOf(Contains(names[1]), Contains("12 min ago")))
        << "the rest stays readable";
}

TEST(WidgetLayout, LeavesOutWhatDoesNotFit)
{
    WidgetContent content = sample("late");
    // The small size has room for one line under this headline, and for none once the headline
    // grows longer.
    EXPECT_THAT(Widget(content, WidgetFamily::systemSmall).shown.all<WidgetLineView>(), testing::SizeIs(1));
    content.headline = "A headline that needs four lines of the small widget";
    EXPECT_FALSE(Widget(content, WidgetFamily::systemSmall).shown.has<WidgetLineView>());

    content = sample("late");
    content.lines.resize(5, content.lines.back());
    // The added lines are copies of the last one and would share its id, so all are numbered anew.
    for (std::size_t index = 0; index < content.lines.size(); ++index)
        content.lines[index].id = std::to_string(index);
    Widget medium(content, WidgetFamily::systemMedium);
    // Five lines compete with the strip for the height: the strip stays with its seven days, and
    // three lines go.
    EXPECT_THAT(medium.shown.all<WidgetLineView>(), testing::SizeIs(2));
    EXPECT_EQ(medium.shown.only<WidgetStripView>().days.size(), 7u);
    EXPECT_EQ(medium.shown.only<WidgetStripView>().labels.back(), "Today");
    // Two lines of 120 wide letters need so much room that here the strip gives way instead.
    content.lines[0].text = content.lines[1].text = std::string(120, 'm');
    Widget crowded(content, WidgetFamily::systemMedium);
    EXPECT_FALSE(crowded.shown.has<WidgetStripView>());

    Widget large(content, WidgetFamily::systemLarge);
    // The large size shows four of the five lines and gives up its legend for them.
    EXPECT_THAT(large.shown.all<WidgetLineView>(), testing::SizeIs(4));
    EXPECT_FALSE(large.shown.has<WidgetLegend>());
    EXPECT_EQ(Widget(sample("late"), WidgetFamily::systemLarge).shown.only<WidgetStripView>().labels.front(), "5");
}

TEST(WidgetLayout, AClickOpensThePageOfWhatIsThere)
{
    const WidgetContent content = sample("normal");
    const Point corner{1, 1};
    // In the small widget even the headline opens glance; in the larger ones the headline leads to
    // health and the lines to their own pages.
    EXPECT_EQ(Widget(content, WidgetFamily::systemSmall).clickOn("Backed up, Studio SSD · 12 min ago"), "glance");

    for (const WidgetFamily family : {WidgetFamily::systemMedium, WidgetFamily::systemLarge}) {
        Widget widget(content, family);
        EXPECT_EQ(widget.clickOn("Backed up, Studio SSD · 12 min ago"), "health");
        EXPECT_EQ(widget.clickOn(content.lines[0].text), "not-backed-up-yet");
        EXPECT_EQ(widget.clickOn(content.lines[1].text), "last-copy-at-risk");
        // The strip is spoken as a week in the medium size and as two weeks in the large one, and
        // its text is how the click finds it.
        EXPECT_EQ(widget.clickOn(family == WidgetFamily::systemLarge ? "two weeks" : "week"), "glance");
        EXPECT_EQ(widget.clickAt({1, widget.size.height - 1}), "glance");
    }
    Widget linkless(sample("late"), WidgetFamily::systemMedium);
    Environment environment = linkless.shown.environment();
    // With links off, the strip no longer opens glance: a click there leads to health, the same
    // page as a click in the corner.
    environment.set(widgetLinksEnabled, false);
    linkless.shown.setEnvironment(environment);
    EXPECT_EQ(linkless.clickAt(corner), "health") << "the widget's own page";
    EXPECT_EQ(linkless.clickOn("week"), "health");
}

TEST(WidgetLayout, ANoteStandsWhereTheStripWould)
{
    for (const WidgetFamily family : {WidgetFamily::systemMedium, WidgetFamily::systemLarge}) {
        Widget widget(sample("unreadable"), family);
        EXPECT_EQ(widget.shown.only<WidgetStripNote>().note, "Needs Full Disk Access");
    }
    EXPECT_THAT(Widget(sample("stale"), WidgetFamily::systemLarge).shown.spoken(), Not(HasSubstr("Checked")));
}
