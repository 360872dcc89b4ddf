/*
 * Checks where layouts put their elements and how large they become. Many tests are tables of
 * cases: check() lays out each element in the room offered to it and compares named frames, and
 * the total size where one is given. Boxes have a fixed size and growing elements take what they
 * are offered, so the expected numbers can be worked out by hand. Names reach the frames through
 * the speech label, by which frameOf() finds an element. A layout defined here, Flow, shows that
 * an application can add its own.
 */
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"

#include <gtest/gtest.h>

#include <ostream>

namespace platform::ui {

// Lets GoogleTest print a Rect readably when a comparison fails. It is found by argument-dependent
// lookup, so it has to be in the namespace of Rect.
void PrintTo(const Rect& rect, std::ostream* out)
{
    *out << rect.x << "," << rect.y << " " << rect.width << "x" << rect.height;
}

} // namespace platform::ui

namespace {

using namespace platform::ui;

/// A box that can be found by its name.
Element box(const std::string& name, double width, double height)
{
    // Being a button, it is spoken as a line such as button "middle", which the test of
    // alternatives compares.
    return Shape::rectangle().filled(Color::red) | frame(width, height) | speech({.label = name, .isButton = true});
}

// Has no frame of its own, so its size is the share of room that the layout gives it.
Element growing(const std::string& name) { return Shape::rectangle().filled(Color::red) | speech({.label = name}); }

// One row of a table. An empty proposal offers open room, and without a size only the frames are
// compared.
struct Case {
    const char* name;
    Element element;
    Proposal offered;
    std::vector<std::pair<std::string, Rect>> frames;
    std::optional<Size> size;
    bool isRightToLeft = false;
};

void check(const std::vector<Case>& cases)
{
    for (const Case& one : cases) {
        // Adds the case's name to failures, which would otherwise all point to the same lines
        // below.
        SCOPED_TRACE(one.name);
        Environment environment;
        environment.isRightToLeft = one.isRightToLeft;
        Shown shown(one.element, one.offered, environment);
        for (const auto& [name, frame] : one.frames)
            EXPECT_EQ(shown.frameOf(name), frame) << name;
        if (one.size) {
            EXPECT_EQ(shown.size(), *one.size);
        }
    }
}

TEST(Layout, Stacks)
{
    const Element a = box("a", 30, 10);
    const Element b = box("b", 20, 40);
    // Row: "a" is centred at (40 - 10) / 2 = 15 and "b" follows at 30 + 5 = 35. From the right the
    // same row of 55 puts "a" at 55 - 30 = 25. Without a given spacing "b" is at 38, so 8 is the
    // default. Shared room: 100 less two gaps of 10 and the 30 of "a" leaves 50, 25 for each
    // growing element. With a higher priority, "y" takes all 100 and "x" gets 0.
    check({
        {"row", HStack({.spacing = 5}, {a, b}), {200, 100}, {{"a", {0, 15, 30, 10}}, {"b", {35, 0, 20, 40}}},
            Size{55, 40}},
        {"row at the top", HStack({.alignment = Vertical::top}, {a, b}), {200, 100},
            {{"a", {0, 0, 30, 10}}, {"b", {38, 0, 20, 40}}}, {}},
        {"row from the right", HStack({.spacing = 5}, {a, b}), {200, 100},
            {{"a", {25, 15, 30, 10}}, {"b", {0, 0, 20, 40}}}, {}, true},
        {"column", VStack({.alignment = Horizontal::trailing, .spacing = 2}, {a, b}), {200, 100},
            {{"a", {0, 0, 30, 10}}, {"b", {10, 12, 20, 40}}}, Size{30, 52}},
        {"layers", ZStack(Alignment::bottomTrailing, {a, b}), {200, 100},
            {{"a", {0, 30, 30, 10}}, {"b", {10, 0, 20, 40}}}, Size{30, 40}},
        {"an empty element takes no spacing", HStack({.spacing = 5}, {a, Element(), b}), {200, 100},
            {{"b", {35, 0, 20, 40}}}, {}},
        {"a spacer takes what is left", HStack({.spacing = 0}, {a, Spacer(0), b}), {100, 40}, {{"b", {80, 0, 20, 40}}},
            Size{100, 40}},
        {"a spacer keeps its least length", HStack({.spacing = 0}, {a, Spacer(12), b}), {20, 40},
            {{"b", {42, 0, 20, 40}}}, {}},
        {"room is shared", HStack({.spacing = 10}, {growing("x"), growing("y"), a}), {100, 10},
            {{"x", {0, 0, 25, 10}}, {"y", {35, 0, 25, 10}}}, {}},
        {"priority first", HStack({.spacing = 0}, {growing("x"), growing("y") | layoutPriority(1)}), {100, 10},
            {{"x", {0, 0, 0, 10}}, {"y", {0, 0, 100, 10}}}, {}},
    });
}

TEST(Layout, SpaceAndFrames)
{
    const Element a = box("a", 30, 10);
    // Negative padding makes the place of "a" 30 - 10 = 20 wide, so it starts at -5 and "b" at 20.
    // A least height wins over the 20 offered, and centres "a" at (80 - 10) / 2 = 35. A background
    // is centred without adding to the size: (30 - 100) / 2 = -35 and (10 - 100) / 2 = -45. In
    // open room there is nothing to fill, so the element keeps its own size.
    check({
        {"padding", a | padding({.horizontal = 4, .top = 3}), {}, {{"a", {4, 3, 30, 10}}}, Size{38, 13}},
        {"padding from the right", a | padding({.leading = 4}), {}, {{"a", {0, 0, 30, 10}}}, Size{34, 10}, true},
        {"negative padding", HStack({.spacing = 0}, {a | padding({.horizontal = -5}), box("b", 10, 10)}), {},
            {{"a", {-5, 0, 30, 10}}, {"b", {20, 0, 10, 10}}}, {}},
        {"fixed frame", a | frame(50, 20, Alignment::bottomTrailing), {200, 200}, {{"a", {20, 10, 30, 10}}},
            Size{50, 20}},
        {"filling frame", a | fillWidth(Horizontal::leading), {200, 200}, {{"a", {0, 0, 30, 10}}}, Size{200, 10}},
        {"filling frame in open room", a | fill(), {}, {}, Size{30, 10}},
        {"greatest width", growing("x") | frame({.maxWidth = 60}), {200, 20}, {{"x", {0, 0, 60, 20}}}, Size{60, 20}},
        {"least height", a | frame({.minHeight = 80}), {200, 20}, {{"a", {0, 35, 30, 10}}}, Size{30, 80}},
        {"ideal width 0 asks for nothing",
            growing("x") |
                frame({.minWidth = 0, .idealWidth = 0, .maxWidth = infinity, .minHeight = 5, .maxHeight = 5}) |
                idealWidth(),
            {200, 20}, {}, Size{0, 5}},
        {"offset keeps its place", VStack({.spacing = 0}, {a | offset(7, 3), box("b", 30, 10)}), {},
            {{"a", {7, 3, 30, 10}}, {"b", {0, 10, 30, 10}}}, {}},
        {"a background doesn't count", a | background(box("b", 100, 100)), {}, {{"b", {-35, -45, 100, 100}}},
            Size{30, 10}},
        {"an overlay in the corner", a | overlay(box("b", 6, 6), Alignment::topTrailing), {}, {{"b", {24, 0, 6, 6}}},
            {}},
    });
}

// With 80 offered, 100 is too wide and 60 is the first that fits. With 10 none fits, and the last
// alternative is taken all the same.
TEST(Layout, TheFirstAlternativeThatFits)
{
    const Element row =
        ViewThatFits(Axis::horizontal, {box("wide", 100, 10), box("middle", 60, 10), box("narrow", 30, 10)});
    Shown shown(row, {80, 10});
    EXPECT_EQ(shown.spoken(), "button \"middle\"\n");
    shown.resize({200, 10});
    EXPECT_EQ(shown.spoken(), "button \"wide\"\n");
    shown.resize({10, 10});
    EXPECT_EQ(shown.spoken(), "button \"narrow\"\n");
}

// A column is as wide as its widest cell, here 50 and 40. "a" is trailing in the first, at 50 - 30
// = 20, and the second starts at 50 + 10 = 60. The first row is 20 high, so the next starts at 24
// and the whole is 100 by 34.
TEST(Layout, GridColumnsAreCommon)
{
    const Grid grid({.columns = {Horizontal::trailing, Horizontal::leading},
                        .alignment = Vertical::top,
                        .columnSpacing = 10,
                        .rowSpacing = 4},
        {
            GridRow({box("a", 30, 10), box("b", 20, 20)}),
            GridRow({box("c", 50, 10), box("d", 40, 10)}),
        });
    check({{"two columns", grid, {300, 300},
        {{"a", {20, 0, 30, 10}}, {"b", {60, 0, 20, 20}}, {"c", {0, 24, 50, 10}}, {"d", {60, 24, 40, 10}}},
        Size{100, 34}}});
}

/// Rows that wrap, each in the middle.
struct Flow {
    // Used both between the views of a row and between the rows.
    double spacing;

    Size sizeThatFits(Proposal proposal, const Subviews& subviews) const
    {
        // Measures with a dry run of the same walk that places the views, so that size and
        // positions can't disagree. Without a proposed width it counts as 0, and each view gets a
        // row of its own.
        return {proposal.width.value_or(0), lines(proposal.width.value_or(0), subviews, [](const Subview&, Point) {})};
    }
    void place(Size size, const Subviews& subviews) const
    {
        lines(size.width, subviews, [](const Subview& view, Point at) { view.place(at, {}); });
    }

private:
    // Walks through the views in order and calls place with the position of each. Rows are taken
    // to be 10 high whatever the views' heights, and the result is at least 10, even without
    // views.
    template <class Place>
    double lines(double width, const Subviews& subviews, Place place) const
    {
        double x = 0;
        double y = 0;
        for (const Subview& view : subviews) {
            const Size size = view.size({});
            // The first view of a row never wraps, so one that is wider than the room doesn't
            // leave an empty row above it. With a width of 100, "b" ends at 45 + 40 = 85 and
            // stays, while "c" would end at 90 + 40 = 130 and goes to y = 10 + 5 = 15.
            if (x > 0 && x + size.width > width) {
                x = 0;
                y += 10 + spacing;
            }
            place(view, {x, y});
            x += size.width + spacing;
        }
        return y + 10;
    }
};

TEST(Layout, OfTheApplicationsOwn)
{
    check({{"wraps", Arranged(Flow{5}, {box("a", 40, 10), box("b", 40, 10), box("c", 40, 10)}), {100, 100},
        {{"b", {45, 0, 40, 10}}, {"c", {0, 15, 40, 10}}}, Size{100, 25}}});
}

// Texts of different sizes share a baseline, so the small one starts lower and ends higher than
// the large one. The box sets its baseline at half its height, so its centre lies on that line.
TEST(Layout, TextsStandOnOneLine)
{
    Shown shown(HStack({.alignment = Vertical::firstTextBaseline},
                    {Text("small") | font(9), Text("large") | font(22), box("box", 10, 30) | baselineAt(0.5)}),
        {400, 100});
    const Rect small = shown.frameOf("small");
    const Rect large = shown.frameOf("large");
    const Rect box = shown.frameOf("box");
    EXPECT_GT(small.y, large.y);
    EXPECT_LT(small.maxY(), large.maxY());
    EXPECT_NEAR(small.y + 9, large.y + 22, 2); // Inter's ascent is near its size
    EXPECT_NEAR(box.center().y, large.y + 22, 2);
}

} // namespace
