/*
 * Drives small view trees with simulated input and checks which element answers. Each input test
 * builds a tree in a Shown, sends clicks, keys or pointer moves at points within it, and compares
 * a log, a counter or the texts afterwards. Handlers write to locals captured by reference, so
 * these are declared before the Shown that holds the handlers. Showing another element in the same
 * Shown replaces the tree but keeps the pointer where it was. The speech test sends no input and
 * compares the spoken description of one row under different settings.
 */
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"

#include <gtest/gtest.h>

namespace {

using namespace platform::ui;

// The clear rectangle and the hidden text lie in front of the button, yet neither may take the
// press. At (20, 20) the 40 by 40 button in the top leading corner is hit; (80, 80) is outside it,
// so the press falls through to the red rectangle.
TEST(Input, PointerPressesWhatLiesInFront)
{
    std::string log;
    // The words are copied into the returned handler because the parameter is gone when it runs;
    // the log is shared by reference.
    const auto note = [&](std::string words) { return [&log, words] { log += words + " "; }; };
    Shown shown(
        ZStack(Alignment::topLeading, {
                                          Shape::rectangle().filled(Color::red) | frame(100, 100) | onTap(note("back")),
                                          Button(Text("x") | frame(40, 40), note("button")) | plainButtons(),
                                          Shape::rectangle().filled(Color::clear) | frame(100, 100),
                                          Text("hidden") | frame(100, 100) | onTap(note("hidden")) | hidden(),
                                      }));
    shown.click({20, 20});
    shown.click({80, 80});
    EXPECT_EQ(log, "button back ");
    log.clear();
    // A border is drawn over the button and must not keep the click from it.
    shown.show(Button("framed", note("framed")) | border(Color::red, Shape::roundedRectangle(4)));
    shown.click(shown.frameOf("framed").center());
    EXPECT_EQ(log, "framed ");
}

// The button is 10 + 2 * 8 = 26 wide and 16 + 2 * 8 = 32 high, but padding of -8 leaves it a place
// of only 10 by 16. That place starts at x = 50, y = (40 - 16) / 2 = 12, so the button itself
// starts at (42, 4). A click at x = 44 is within the text's 50 as well, and has to reach the
// button.
TEST(Input, ReachesOutOfItsPlaceWithNegativePadding)
{
    int presses = 0;
    Shown shown(
        HStack({.spacing = 0},
            {
                Text("left") | frame(50, 40),
                Button(Text("x") | frame(10, 16) | padding(8), [&] { ++presses; }) | plainButtons() | padding(-8),
            }) |
        frame({.width = 80, .alignment = Alignment::leading}));
    const Rect button = shown.frameOf("x");
    EXPECT_EQ(button, (Rect{42, 4, 26, 32}));
    shown.click({44, 20});
    EXPECT_EQ(presses, 1);
}

TEST(Input, DisabledAndLetGoOutside)
{
    int presses = 0;
    const Element button = Button("Go", [&] { ++presses; }) | shortcut({{"g"}, true}) | tooltip("Why not");
    Shown shown(button | frame(200, 100) | disabled());
    const Point middle = shown.frameOf("Go").center();
    shown.click(middle);
    // A disabled button refuses all three ways in: the click has no effect, the shortcut reports
    // that nobody took it, and pressing by name throws.
    EXPECT_FALSE(shown.type({{"g"}, true}));
    EXPECT_THROW(shown.press("Go"), std::runtime_error);
    EXPECT_EQ(presses, 0);
    EXPECT_EQ(shown.tooltipAt(middle), "Why not") << "also over what is disabled";

    // The same button without disabled(). Its place hasn't changed, so the point found before
    // still hits it; the click and the shortcut make two presses.
    shown.show(button | frame(200, 100));
    shown.click(middle);
    EXPECT_TRUE(shown.type({{"g"}, true}));
    EXPECT_EQ(presses, 2);
    // Pressed on the button but let go in the corner of the frame, which must not count as a
    // press.
    shown.drag(middle, {1, 1});
    EXPECT_EQ(presses, 2);
}

// The outer handler logs in brackets what reaches it and returns false, so the key goes on. Space
// is used up by the first button and left by the second one's own handler, so neither shows in
// brackets there. Tab and enter pass the outer handler before they move the focus or trigger the
// default action, hence "(tab)" and "(enter) done".
TEST(Input, KeysGoFromTheFocusOutwards)
{
    std::string log;
    Shown shown(VStack({
                    Button("first", [&] { log += "first "; }),
                    Button("second", [&] { log += "second "; }) | onKey(Key::left,
                                                                      [&] {
                                                                          log += "left ";
                                                                          return true;
                                                                      }),
                    Button("done", [&] { log += "done "; }) | defaultAction(),
                }) |
                onKey([&](const KeyPress& press) {
                    log += "(" + press.key.name + ") ";
                    return false;
                }));
    shown.type({Key::tab});
    shown.type({Key::space});
    shown.type({Key::left});
    shown.type({Key::tab});
    shown.type({Key::left});
    shown.type({Key::enter});
    EXPECT_EQ(log, "first (left) (tab) left (enter) done ");
}

// The binding works both ways: setting isFocused moves the focus to the pane, and tabbing away
// writes false back. The first left arrow finds no focus on the pane, so only the second one is
// counted.
TEST(Input, AFocusableElementTakesKeys)
{
    int left = 0;
    platform::Observed<bool> isFocused{false};
    const Binding<bool> focus([&] { return isFocused.get(); }, [&](bool has) { isFocused = has; });
    Shown shown(VStack(
        {Button("other", nullptr), Text("pane") | onKey(Key::left, [&] { return ++left > 0; }) | focused(focus)}));
    EXPECT_FALSE(shown.type({Key::left}));
    isFocused = true;
    EXPECT_TRUE(shown.type({Key::left}));
    shown.type({Key::tab});
    EXPECT_FALSE(isFocused);
    EXPECT_EQ(left, 1);
}

// Rows are 20 high and the pointer stays at y = 10, over the first one. After the swap that is
// "b", which must become hovered without a pointer move, while "a" must lose its mark. At the end
// the hovered row is gone before the pointer leaves.
TEST(Input, HoverFollowsTheElementNotThePointerAlone)
{
    struct Row {
        std::string name;
        Element body() const
        {
            // The state belongs to the row's identity, its name, so it moves along with the row
            // when the order changes.
            auto over = state(false);
            return Text(name + (over ? " over" : "")) | frame(100, 20) | onHover([=](bool isOver) { over = isOver; });
        }
    };
    const auto rows = [](std::vector<std::string> names) {
        return VStack({.spacing = 0}, {each(
                                          names, [](const std::string& name) { return name; },
                                          [](const std::string& name) { return Row{name}; })});
    };
    Shown shown(rows({"a", "b"}));
    shown.moveTo({50, 10});
    EXPECT_TRUE(shown.hasText("a over"));
    shown.show(rows({"b", "a"})); // the rows change under the pointer
    EXPECT_TRUE(shown.hasText("b over"));
    EXPECT_TRUE(shown.hasText("a"));
    shown.show(rows({}));
    shown.leave();
}

TEST(Input, LinksInTexts)
{
    std::string opened;
    Shown shown(
        Text("See " + linked("the backup", "corvane-backup://12") + " or " + linked("all", "corvane-backup://all")) |
        changeEnvironment([&](Environment& environment) {
            environment.openURL = [&](const std::string& url) {
                opened = url;
                return true;
            };
        }));
    shown.image();
    const Rect text = shown.frameOf("See the backup or all");
    // Four units in is still the plain "See", which opens nothing; six units before the end lies
    // in the last link, "all".
    shown.click({text.x + 4, text.center().y});
    EXPECT_EQ(opened, "");
    shown.click({text.maxX() - 6, text.center().y});
    EXPECT_EQ(opened, "corvane-backup://all");
    opened.clear();
    shown.press("the backup");
    EXPECT_EQ(opened, "corvane-backup://12");

    // Moves the focus with the given key, then opens the focused link with space. The calls build
    // on each other: tab enters at the first link, right goes on to the second and left comes
    // back.
    const auto openedBy = [&](const Key& key) {
        opened.clear();
        shown.type({key});
        shown.type({Key::space});
        return opened;
    };
    EXPECT_EQ(openedBy(Key::tab), "corvane-backup://12");
    EXPECT_EQ(openedBy(Key::right), "corvane-backup://all");
    EXPECT_EQ(openedBy(Key::left), "corvane-backup://12");
}

TEST(Speech, OneElementOfSeveral)
{
    // The symbol and the spacer add nothing to what is spoken; only the two texts do.
    const Element row = HStack({Symbol("trash"), Text("Invoices"), Spacer(), Text("12 changes")});
    const auto spoken = [](Element element) { return Shown(std::move(element)).spoken(); };
    EXPECT_EQ(spoken(row), "text \"Invoices\"\ntext \"12 changes\"\n");
    // Combined children become one element with their texts joined by a comma, to which the value
    // and the action are added. Ignored children are replaced by the label, and contained ones
    // stay separate, indented below a group.
    EXPECT_EQ(
        spoken(
            row |
            speech({.value = "collapsed", .children = Speech::Children::combined, .actions = {{"Expand", nullptr}}})),
        "text \"Invoices, 12 changes\", value \"collapsed\", action \"Expand\"\n");
    EXPECT_EQ(
        spoken(row |
               speech({.label = "Row", .hint = "Opens it", .children = Speech::Children::ignored, .isButton = true})),
        "button \"Row\", hint \"Opens it\"\n");
    EXPECT_EQ(spoken(row | speech({.label = "Section", .children = Speech::Children::contained})),
        "group \"Section\"\n  text \"Invoices\"\n  text \"12 changes\"\n");
    EXPECT_EQ(spoken(row | unspoken()), "");
}

} // namespace
