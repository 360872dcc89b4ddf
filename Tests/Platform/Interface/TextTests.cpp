/*
 * Checks how texts are measured, wrapped, cut and painted, and how pictures come out. Sizes are
 * compared with textSize() for the same font rather than with fixed numbers, so the expectations
 * don't depend on which font is installed. Where a size can't tell enough, the window is painted
 * into an image and its pixels are examined.
 */
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"

#include <gtest/gtest.h>

#include <QImage>

#include <filesystem>

namespace {

using namespace platform::ui;

const std::string sentence = "Quillmere estimated where the last backup ends, so a change may already be in it.";

double lineHeight() { return textSize("x", Font::body).height; }

TEST(Text, WrapsAndIsCut)
{
    // The width of the sentence on a single line; the cases below offer fractions of it to force a
    // known number of lines.
    const double all = textSize(sentence, Font::body).width;
    struct {
        const char* name;
        Element element;
        Proposal offered;
        int lines;
    } const cases[] = {
        {"one line where it fits", Text(sentence), {all + 1, 300}, 1},
        {"as many lines as it needs", Text(sentence), {all / 2 + 30, 300}, 2},
        {"limited", Text(sentence) | lineLimit(2), {all / 5, 300}, 2},
        {"cut where the height ends", Text(sentence), {all / 5, 2.5 * lineHeight()}, 2},
        {"never without a line", Text(sentence), {all / 5, 0}, 1},
        {"its ideal height is never cut", Text(sentence) | idealHeight(), {all / 2 + 30, 1}, 2},
        {"line breaks of its own", Text("a\nb\nc"), {}, 3},
        {"nothing to say takes a line", Text(""), {}, 1},
    };
    // The height has to be a whole multiple of a line: an offer of 2.5 lines gives 2, and an offer
    // of 0 still gives 1.
    for (const auto& one : cases)
        EXPECT_EQ(Shown(one.element, one.offered).size().height, one.lines * lineHeight()) << one.name;
}

TEST(Text, DigitsAreEquallyWide)
{
    // Makes sure the two times differ in width by default; otherwise the next check would prove
    // nothing.
    EXPECT_NE(textSize("11:11", Font::body), textSize("20:48", Font::body));
    EXPECT_EQ(textSize("11:11", Font::body, true), textSize("20:48", Font::body, true));
}

/// How many pixels of the picture are painted.
int ink(Element element, Proposal offered = {})
{
    const QImage image = Shown(std::move(element), offered).image().image();
    int count = 0;
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            count += qAlpha(image.pixel(x, y)) > 0;
    return count;
}

TEST(Text, NothingIsMarkup)
{
    // Shown as written, the eight characters take far more ink than three times one x. Read as
    // markup, only a single bold x would be left.
    EXPECT_GT(ink(Text("<b>x</b>")), 3 * ink(Text("x")));
    EXPECT_TRUE(Shown(Text("a & b <i>")).hasText("a & b <i>"));
    // The byte e9 alone isn't valid UTF-8. It must still take up room, so the text has to be wider
    // than the same name without it.
    Shown invalid(Text("caf\xe9.txt"));
    EXPECT_GT(invalid.size().width, textSize("caf.txt", Font::body).width);
}

TEST(Text, HostileLengths)
{
    const std::string endless(200000, 'x');
    EXPECT_EQ(Shown(Text(endless) | truncated(Truncation::middle), {.width = 100}).size().width, 100);
    EXPECT_GT(ink(Text(endless) | truncated(Truncation::head), {.width = 100}), 0);
    EXPECT_EQ(Shown(Text(endless) | truncated(Truncation::tail), {.width = 1}).size().width, 1);
}

TEST(Text, LiveWordsFollowTheClock)
{
    // The window's clock reads this variable by reference, so changing it moves the time; tick()
    // then lets the live words catch up, from 60 / 60 = 1 to 300 / 60 = 5.
    double now = 60;
    Environment environment;
    environment.now = [&] { return now; };
    Shown shown(Text("Since " + live([](double time) { return std::to_string(static_cast<int>(time / 60)) + " min"; })),
        {}, environment);
    EXPECT_TRUE(shown.hasText("Since 1 min"));
    now = 300;
    shown.tick();
    EXPECT_TRUE(shown.hasText("Since 5 min"));
}

TEST(Pictures, OfEverySampleForPeopleToLookAt)
{
    const char* const programs = std::getenv("CORVANE_PROGRAMS");
    if (!programs)
        GTEST_SKIP() << "CORVANE_PROGRAMS names no folder";
    const std::string folder = std::string(programs) + "/../pictures";
    // The quotes keep a folder with spaces in its name together as one word for the shell.
    ASSERT_EQ(std::system(("'" + std::string(programs) + "/showpiece' --pictures '" + folder + "'").c_str()), 0);
    EXPECT_TRUE(std::filesystem::exists(folder + "/controls-dark@2x.png"));
}

TEST(Pictures, OpacityDoesNotShowThrough)
{
    // The blue covers the red entirely, so the stack has to be blended as one picture: alpha 0.5
    // and no red. Fading each shape by itself would give alpha 0.75 and a red share of about 0.33.
    const Element card =
        ZStack({Shape::rectangle().filled(Color::red), Shape::rectangle().filled(Color::blue)}) | opacity(0.5);
    const QImage image = Shown(card, {20, 20}).image().image();
    const QColor middle = image.pixelColor(10, 10);
    EXPECT_NEAR(middle.alphaF(), 0.5, 0.02);
    EXPECT_LT(middle.redF(), 0.1);
}

} // namespace
