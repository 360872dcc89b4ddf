/*
 * Checks lists, tables, sheets, fields and scroll views through simulated input, with a model that
 * the views are bound to. Many list tests share ListModel and Rows: the model holds the selection
 * and the row names, Rows builds the list from them, and a test changes either side and looks at
 * the other. Changing an observed value is enough for the next query to see the new state, while
 * show() puts another element in place of the old. Rows are made on demand and have different
 * heights, so many tests are about positions that must hold although the heights of unseen rows
 * aren't known yet.
 */
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"

#include <QImage>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <optional>

namespace {

using namespace platform::ui;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;

// The state behind a list, with what its handlers report. targetID is not observed, so it is set
// before target, whose change makes the list scroll; made counts how often a row was built.
struct ListModel {
    platform::Observed<std::optional<std::string>> selection;
    platform::Observed<std::vector<std::string>> rows;
    platform::Observed<int> target{0};
    std::string targetID;
    std::string opened;
    int made = 0;
};
using Pointer = std::shared_ptr<ListModel>;

std::vector<std::string> numbered(int count)
{
    std::vector<std::string> rows;
    for (int index = 0; index < count; ++index)
        rows.push_back("row " + std::to_string(index));
    return rows;
}

/// Rows of different heights: each seventh has three lines.
struct Rows {
    Pointer model;

    Element body() const
    {
        // Reading the target here makes the body depend on it. Zero means no scrolling, and each
        // further request needs a new number.
        const int number = model->target;
        return List({model, &ListModel::selection},
            {.open = [this](const std::string& id) { model->opened += id + ";"; },
                .menu =
                    [this](const std::string& id) {
                        // The ID is copied into the action, which may run long after the menu was
                        // made. If the row is gone by then, erase finds nothing and changes
                        // nothing.
                        return MenuItems{{.title = "Delete",
                            .action = [this, id] { model->rows.edit([&](auto& rows) { std::erase(rows, id); }); }}};
                    },
                .scrollTarget = number ? std::optional(ScrollTarget{model->targetID, 0.1, number}) : std::nullopt},
            {{.id = "all",
                .header = Text("Header"),
                .rows = rowsOf(
                    *model->rows, [](const std::string& row) { return row; },
                    [this](const std::string& row) {
                        ++model->made;
                        // Goes by the last character, so "row 7", "row 17" and "row 777" are high.
                        // Their text is then "row 7\n\n.", which is also what a test has to look
                        // for.
                        const bool isHigh = row.back() == '7';
                        return Text(isHigh ? row + "\n\n." : row);
                    })}});
    }
};

Pointer modelWith(int count)
{
    const auto model = std::make_shared<ListModel>();
    model->rows = numbered(count);
    return model;
}

// Of 100000 rows fewer than 12 may be made at first. Scrolling by far more than the list's length
// stops at the last row, and with fewer than 40 made in all, the rows passed over can't have been
// built.
TEST(List, MakesOnlyWhatIsInSight)
{
    const auto model = modelWith(100000);
    Shown list(Rows{model}, {300, 200});
    EXPECT_LT(model->made, 12);
    EXPECT_THAT(list.texts(), Contains("row 3"));
    list.scroll({100, 100}, 1e9);
    EXPECT_THAT(list.texts(), Contains("row 99999"));
    EXPECT_THAT(list.texts(), Contains("Header")) << "it stays in sight";
    EXPECT_LT(model->made, 40);
}

// Without a selection the first down arrow selects row 0, so 20 more lead to row 20. The half unit
// allowed at the edges is for rounding.
TEST(List, KeysMoveTheSelectionAndKeepItInSight)
{
    const auto model = modelWith(50);
    Shown list(Rows{model}, {300, 200});
    list.type({Key::tab});
    list.type({Key::down});
    EXPECT_EQ(model->selection.get(), "row 0");
    for (int press = 0; press < 20; ++press)
        list.type({Key::down});
    EXPECT_EQ(model->selection.get(), "row 20");
    const Rect frame = list.frameOf("row 20");
    EXPECT_GE(frame.y, 0);
    EXPECT_LE(frame.maxY(), 200.5);
    list.type({Key::end});
    EXPECT_EQ(model->selection.get(), "row 49");
    list.type({Key::pageUp});
    EXPECT_NE(model->selection.get(), "row 49");
    list.type({Key::home});
    list.type({Key::enter});
    EXPECT_EQ(model->opened, "row 0;");
    // The header stays at the top of the list, so being within the list isn't enough: the row has
    // to start where the header ends.
    EXPECT_GE(list.frameOf("row 0").y, list.frameOf("Header").maxY() - 0.5) << "not below the header";
}

/// Below an introduction, sixty rows that are higher than a list expects.
Element highRows(const Pointer& model)
{
    // The introduction takes 280 of the 300 that the tests show, so of row 0, 70 high, only the
    // first 20 are in sight at the start.
    std::vector<std::pair<std::string, Element>> rows{{"", Text("Introduction") | frame({.height = 280})}};
    for (const std::string& row : numbered(60))
        rows.emplace_back(row, Text(row) | frame({.height = 70}));
    return List({model, &ListModel::selection}, {}, {{.id = "all", .rows = fixedRows(std::move(rows))}});
}

// The list has to find its way to rows whose heights it has only guessed. After each key the
// selected row must be in sight as a whole.
TEST(List, KeysReachHighRowsThatWereNeverInSight)
{
    const auto model = modelWith(0);
    const auto& selection = model->selection;
    Shown shown(highRows(model), {300, 300});
    // Needs a selection, as it looks up the row by the selected ID, which is also its text.
    const auto isInSight = [&] {
        const Rect row = shown.frameOf(**selection);
        return row.y >= 0 && row.maxY() <= 300.5;
    };
    shown.type({Key::tab});
    shown.type({Key::down});
    std::string last = "row 0";
    for (int page = 0; page < 3; ++page) {
        shown.type({Key::pageDown});
        EXPECT_TRUE(isInSight()) << **selection;
        // The row selected before is still shown after paging down, so consecutive pages overlap
        // and no row is skipped.
        EXPECT_THAT(shown.texts(), Contains(last)) << "a page leaves no row out";
        last = **selection;
    }
    // Jumps between both ends, with pages in between, so that guessed heights above and below the
    // selection come into play.
    for (const Key& key : {Key(Key::end), Key(Key::pageUp), Key(Key::pageUp), Key(Key::home), Key(Key::end)}) {
        shown.type({key});
        EXPECT_TRUE(isInSight()) << **selection;
    }
    EXPECT_EQ(**selection, "row 59");
}

// Row 40 starts at 280 + 40 * 70 = 3080, far below the 300 in sight, so a new list has to scroll
// there by itself.
TEST(List, ComesBackWithItsSelectionInSight)
{
    const auto model = modelWith(0);
    model->selection = std::optional<std::string>("row 40");
    Shown shown(highRows(model), {300, 300});
    EXPECT_THAT(shown.texts(), Contains("row 40"));

    shown.show(Text("A page in its place"));
    // Changed while the list is away. On its return the list must go by the selection of now, not
    // by its former position, and show the introduction above row 0 too.
    model->selection = std::optional<std::string>("row 0");
    shown.show(highRows(model));
    EXPECT_THAT(shown.texts(), Contains("Introduction")) << "with its first row selected it is at its top";
}

// While the outer handler returns false the key goes on to the list and selects row 0. Once it
// returns true the key is used up, and the selection stays.
TEST(List, HandlersAroundItGetKeysFirst)
{
    const auto model = modelWith(5);
    bool isTaken = false;
    Shown list(Rows{model} | onKey(Key::down, [&] { return isTaken; }), {300, 200});
    list.type({Key::tab});
    list.type({Key::down});
    EXPECT_EQ(model->selection.get(), "row 0");
    isTaken = true;
    list.type({Key::down});
    EXPECT_EQ(model->selection.get(), "row 0");
}

// A row in sight serves as the fixed point. Three rows inserted at the start of the list must not
// move it, and scrolling back by 37 must move it down by exactly 37, even though the rows that
// come into sight turn out higher than assumed.
TEST(List, RowsStayWhereTheyAreWhenOthersChange)
{
    const auto model = modelWith(200);
    Shown list(Rows{model}, {300, 200});
    list.scroll({100, 100}, 2000);
    const std::string shown = list.texts().at(3);
    const double before = list.frameOf(shown).y;
    model->rows.edit([](auto& rows) { rows.insert(rows.begin(), {"new 1", "new 2", "new 3"}); });
    EXPECT_EQ(list.frameOf(shown).y, before);
    list.scroll({100, 100}, -37); // rows above come into sight, some higher than was thought
    EXPECT_EQ(list.frameOf(shown).y, before + 37);
}

TEST(List, ANewSectionMovesNothingUnlessTheListIsAtItsTop)
{
    // Each name gives a section with a header and two rows, such as "b", "b1" and "b2". The
    // constant binding keeps a selection from having any influence.
    const auto listOf = [](const std::vector<std::string>& names) {
        std::vector<ListSection> sections;
        for (const std::string& name : names)
            sections.push_back(
                {name, Text(name), fixedRows({{name + "1", Text(name + "1")}, {name + "2", Text(name + "2")}})});
        return List(Binding<std::optional<std::string>>::constant(std::nullopt), {}, std::move(sections));
    };
    // At these offsets the first whole item is in turn a row that goes away and a header.
    for (double offset = 0; offset < 80; offset += 10) {
        // A new list for each offset, so that no position is carried over. Section "a" is replaced
        // by "x" and "y", which makes the part above "b" longer.
        Shown list(listOf({"a", "b", "c", "d", "e"}), {300, 200});
        list.scroll({100, 100}, offset);
        const double before = list.frameOf("b1").y;
        list.show(listOf({"x", "y", "b", "c", "d", "e"}));
        // At the very top the list stays there and shows the new rows. Anywhere else "b1" must
        // keep its place.
        if (offset == 0)
            EXPECT_THAT(list.texts(), Contains("x1"));
        else
            EXPECT_NEAR(list.frameOf("b1").y, before, 0.01) << offset;
    }
}

// After scrolling by 300 there are rows behind the header that stays at the top. A click on it
// must not select the one it covers.
TEST(List, ThePinnedHeaderShieldsTheRowBelowIt)
{
    const auto model = modelWith(50);
    Shown list(Rows{model}, {300, 200});
    list.scroll({100, 100}, 300);
    list.click(list.frameOf("Header").center());
    EXPECT_EQ(model->selection.get(), std::nullopt);
}

// "row 2" moves from the third place to the second and stays selected, because the selection holds
// its ID and not its index.
TEST(List, SelectionIsByIdentity)
{
    const auto model = modelWith(5);
    Shown list(Rows{model}, {300, 400});
    list.click(list.frameOf("row 2").center());
    model->rows = std::vector<std::string>{"row 4", "row 2", "row 0"};
    EXPECT_THAT(list.spoken(), testing::HasSubstr("row \"row 2\", selected"));
    list.doubleClick(list.frameOf("row 4").center());
    EXPECT_EQ(model->opened, "row 4;");
}

// The menu is kept while its row, and later the whole list, goes away. Its action must still run
// both times, and has nothing left to delete.
TEST(List, ARowMayVanishWhileItsMenuIsOpen)
{
    const auto model = modelWith(3);
    Shown list(Rows{model}, {300, 400});
    const MenuItems menu = list.menu("row 1");
    model->rows = std::vector<std::string>{"row 0"};
    list.texts();
    menu.front().action(); // its view was replaced, too
    // The header comes after the rows in the order of texts.
    EXPECT_THAT(list.texts(), ElementsAre("row 0", "Header"));
    list.show(Element());
    menu.front().action();
}

// The row's top is to be at 20, which is 0.1 of the list's height of 200. The text has three lines
// because "row 777" ends in 7.
TEST(List, ScrollsToARow)
{
    const auto model = modelWith(1000);
    Shown list(Rows{model}, {300, 200});
    model->targetID = "row 777";
    model->target = 1;
    EXPECT_NEAR(list.frameOf("row 777\n\n.").y, 20, 0.6);
    list.scroll({100, 100}, 500);
    // An unknown ID must leave the list where it was, and not send it back to the start.
    model->targetID = "gone";
    model->target = 2; // nothing to scroll to
    EXPECT_THAT(list.texts(), Not(Contains("row 0")));
}

// The cells are read through references when the table asks for them, so they have to outlive it.
// Texts come as titles first, then row by row. A row is pressed by its joined cells, "b.txt, 3
// MB", but the selection receives its ID, "b.txt".
TEST(Table, ColumnsAndRows)
{
    const auto model = modelWith(0);
    const std::vector<std::vector<std::string>> cells{{"a.txt", "12 KB"}, {"b.txt", "3 MB"}};
    Shown table(Table({model, &ListModel::selection}, {.kind = List::Kind::bordered},
                    {{.title = "Name", .leastWidth = 100, .idealWidth = 200},
                        {.title = "Size", .leastWidth = 60, .idealWidth = 60, .alignment = Horizontal::trailing}},
                    {cells.size(), [&](std::size_t row) { return ListRow{cells[row][0]}; },
                        [&](std::size_t row, std::size_t column) { return Text(cells[row][column]); }}),
        {400, 200});
    EXPECT_THAT(table.texts(), ElementsAre("Name", "Size", "a.txt", "12 KB", "b.txt", "3 MB"));
    table.press("b.txt, 3 MB");
    EXPECT_EQ(model->selection.get(), "b.txt");
}

// While the sheet is open, pressing "Below" by name throws and a click beside the sheet has no
// effect. Escape and the default button both close it and write false to the model, so that it can
// be opened again by setting true. Once it is closed, the button below works again.
TEST(Sheet, TakesAllInputAndWritesBackWhenClosed)
{
    struct Model {
        platform::Observed<bool> isShown{false};
        platform::Observed<std::string> name{std::string("old")};
    };
    const auto model = std::make_shared<Model>();
    int below = 0;
    Shown shown(Button("Below", [&] { ++below; }) | fill() |
                    sheet({model, &Model::isShown},
                        [&] {
                            // The dismiss action is taken from the environment while the sheet's
                            // content is built, where it closes this sheet.
                            return VStack({TextField("Name", {model, &Model::name}),
                                       Button("Done", environment().dismiss) | defaultAction()}) |
                                   padding(20);
                        }),
        {400, 300});
    model->isShown = true;
    EXPECT_THROW(shown.press("Below"), std::runtime_error);
    shown.click({5, 5});
    // Characters with a meaning in markup must arrive in the model as they were typed.
    shown.enter("Name", "new & <b>");
    EXPECT_EQ(model->name.get(), "new & <b>");
    shown.type({Key::escape});
    EXPECT_FALSE(model->isShown);
    model->isShown = true;
    shown.texts();
    shown.type({Key::enter});
    EXPECT_FALSE(model->isShown);
    EXPECT_EQ(below, 0);
    shown.press("Below");
    EXPECT_EQ(below, 1);
}

// The picker speaks the title that belongs to the bound value, 7 being "Last week", and choosing a
// title writes its value back. The date field refuses a day after its latest and leaves the model
// as it was; 29 February 2020 is a valid earlier day and is taken.
TEST(Fields, PickersAndDays)
{
    struct Model {
        platform::Observed<int> choice{7};
        platform::Observed<platform::Time> day{platform::Time{1.7e9}};
    };
    const auto model = std::make_shared<Model>();
    Shown shown(VStack({
        Picker("When", Binding<int>(model, &Model::choice),
            std::vector<std::pair<int, std::string>>{{3, "Recently"}, {7, "Last week"}}),
        DateField("Day", {model, &Model::day}, platform::Time{1.7e9}),
    }));
    EXPECT_THAT(shown.spoken(), testing::HasSubstr("menu \"When\", value \"Last week\""));
    shown.choose("When", "Recently");
    EXPECT_EQ(model->choice, 3);
    const platform::Time before = model->day;
    shown.enter("Day", "2199-01-01");
    EXPECT_EQ(model->day.get(), before) << "after the latest";
    shown.enter("Day", "2020-02-29");
    EXPECT_LT(model->day.get(), before);

    Shown closed(DateField("Day", {model, &Model::day}) | disabled());
    EXPECT_THAT(closed.spoken(), testing::HasSubstr("disabled"));
}

// Draws once in the first scheme, then again after the change, as colours kept from the first
// drawing would leave dark digits on a dark ground.
TEST(DateField, ItsDigitsAreLightOnceTheSchemeIsDark)
{
    Shown shown(DateField("Day", Binding<platform::Time>::constant({1.7e9})) | background(Color::windowBackground));
    shown.image();
    shown.setEnvironment({.colorScheme = ColorScheme::dark, .scale = 2});
    const QImage picture = shown.image().image();
    int lightest = 0;
    // Looks along the middle line for the lightest pixel, on a scale up to 255. The range is
    // derived from the picture's width, as its pixels are not layout units at a scale of 2.
    for (int x = picture.width() / 8; x < picture.width() / 2; ++x)
        lightest = std::max(lightest, picture.pixelColor(x, picture.height() / 2).lightness());
    EXPECT_GT(lightest, 160);
}

// Twenty buttons of 30 make a content of 600, of which 100 is in sight, so the greatest offset is
// 600 - 100 = 500 even when scrolling by 1000. Without clipping, the fourth button would lie at 90
// to 120 and take the click at 115.
TEST(ScrollView, ClipsAndReports)
{
    int presses = 0;
    std::vector<ScrollPosition> positions;
    Elements rows;
    for (int index = 0; index < 20; ++index)
        rows.push_back(Button("b" + std::to_string(index), [&] { ++presses; }) | frame({.height = 30}));
    Shown shown(
        VStack({.spacing = 0}, {ScrollView(VStack({.spacing = 0}, rows)) | frame({.height = 100}) |
                                       onScroll([&](const ScrollPosition& position) { positions.push_back(position); }),
                                   Text("below") | frame({.height = 30})}),
        {200, 130});
    EXPECT_EQ(positions.back(), (ScrollPosition{0, 100, 600}));
    shown.click({100, 115}); // a button is there, but out of sight
    EXPECT_EQ(presses, 0);
    shown.scroll({100, 50}, 1000);
    EXPECT_EQ(positions.back(), (ScrollPosition{500, 100, 600}));
    EXPECT_FALSE(positions.back().hasMoreAfter());
    // Tab goes to buttons near the start of the content, so the view has to scroll back from 500
    // by itself.
    for (int press = 0; press < 3; ++press)
        shown.type({Key::tab}); // the focus comes into sight
    EXPECT_LT(positions.back().offset, 30);
}

// The click gives the focus to the first list. A spinner, which takes no keys, then stands in its
// place, and the new list must get the focus without a click or a tab. The button beside it is
// there all the time and must not end up with the focus instead.
TEST(List, TakesOverTheFocusFromThePageThatItReplaces)
{
    const auto model = modelWith(5);
    const auto window = [](Element page) { return VStack({Button("Other", nullptr), ZStack({std::move(page)})}); };
    Shown shown(window(Rows{modelWith(3)} | identity("first")), {300, 300});
    shown.click(shown.frameOf("row 1").center());
    shown.show(window(Spinner()));
    shown.show(window(Rows{model}));
    shown.type({Key::down});
    EXPECT_EQ(*model->selection, "row 0");
}

// At 901 the page gets 600, which leaves the panel its 300 and 1 more. At 561 the same panel would
// leave the page only 260, so the page keeps its least width of 320 and the panel shrinks to about
// 240, still above its own least of 200.
TEST(Panes, AColumnGivesWayToTheContentBesideIt)
{
    const Element page = Button(Spacer() | fill(), nullptr) | plainButtons() | speech({.label = "Page"});
    Shown shown(page | inspector(Binding<bool>::constant(true), {200, 300, 700, 320}, [] { return Text("Panel"); }),
        {901, 300});
    for (const auto& [window, left] : {std::pair(901., 600.), std::pair(561., 320.)}) {
        shown.resize({window, 300});
        EXPECT_EQ(shown.frameOf("Page").width, left);
    }
}

} // namespace
