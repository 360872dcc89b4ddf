#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/Dialogs.h"
#include "Platform/Interface/Desktop/MainMenu.h"
#include "Platform/Interface/Desktop/Popover.h"
#include "Platform/Interface/Desktop/PreviewPanel.h"
#include "Platform/Interface/Desktop/StatusItem.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Platform/Interface/Nodes/NativeMenu.h"
#include "Platform/Interface/Views.h"
#include "Platform/Language/Defaults.h"
#include "Platform/Threads/Callback.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QAbstractItemView>
#include <QAccessible>
#include <QApplication>
#include <QDateTime>
#include <QDialog>
#include <QLineEdit>
#include <QMessageBox>
#include <QScreen>
#include <QTest>
#include <QTimer>
#include <QToolButton>

#include <cstdlib>
#include <functional>

namespace {

using namespace platform::ui;
using testing::ElementsAre;

/// The tests' one application.
Application& application()
{
    // The folder and the variable are set up before the application is made, so that preferences
    // go into the test folder and not into the user's own.
    static const TestFolder folder;
    static const TestVariable preferences("XDG_CONFIG_HOME", folder.path());
    // The count and the arguments are static because Qt's application object refers to them for as
    // long as it lives.
    static int count = 1;
    static char name[] = "test-windows";
    static char* arguments[] = {name, nullptr};
    // Never deleted, so that it is not torn down among the other static objects when the process
    // ends.
    static auto* const application = new Application(count, arguments, "Quillmere");
    return *application;
}

// Runs the event loop for up to 20 seconds and answers false if the condition still does not hold.
bool waitFor(const std::function<bool()>& isDone) { return QTest::qWaitFor(isDone, 20000); }

class Windows : public testing::Test {
protected:
    // Qt needs its application before the first widget is made; later calls find the existing one.
    void SetUp() override { application(); }
};

platform::Task<> endless(std::string* log)
{
    *log += "start ";
    // A shared pointer calls its deleter even when it holds null, so "stop " is written when the
    // coroutine's frame goes away, however it ends.
    const std::shared_ptr<void> end(nullptr, [log](void*) { *log += "stop "; });
    while (co_await platform::sleepFor(60)) {
    }
}

TEST_F(Windows, CloseDuringATaskEndsIt)
{
    std::string log;
    auto window =
        std::make_unique<Window>(Text("x") | task(1, [&] { return endless(&log); }), Window::Options{.title = "T"});
    // The handler destroys the window while its close() is still running, which close() has to
    // survive.
    window->setEvents({.closed = [&] {
        log += "closed ";
        window.reset();
    }});
    window->show();
    EXPECT_TRUE(window->isVisible());
    EXPECT_TRUE(waitFor([&] { return log == "start "; }));
    window->close();
    // The order shows that the task lives until the window is destroyed and is not ended before
    // the closed event.
    EXPECT_EQ(log, "start closed stop ");
}

TEST_F(Windows, FollowTheirContentAndTheirTitle)
{
    struct Model {
        platform::Observed<double> height{40};
    };
    const auto model = std::make_shared<Model>();
    struct Content {
        std::shared_ptr<Model> model;
        Element body() const
        {
            return VStack(
                {.spacing = 0}, {WindowBar({.title = "Height " + std::to_string(static_cast<int>(*model->height))}),
                                    Text("x") | frame(300, model->height)});
        }
    };
    Window window(Content{model}, {});
    window.show();
    // The title bar adds 52 to the content's height, so the window is 92 high at first and 192
    // after the change.
    EXPECT_TRUE(waitFor([&] { return window.widget()->height() == 40 + 52; }));
    EXPECT_EQ(window.widget()->windowTitle(), "Height 40");
    // Changing the observed value is enough: the body that read it is built again and the window
    // is resized without another call.
    model->height = 140;
    EXPECT_TRUE(waitFor([&] { return window.widget()->height() == 140 + 52; }));
}

TEST_F(Windows, RememberWhereTheyWere)
{
    const Window::Options options{.title = "T", .size = {400, 300}, .rememberedAs = "Test"};
    {
        // The block makes sure that the first window is closed and gone before the next one looks
        // up the frame remembered as "Test".
        Window window(Text("x"), options);
        window.show();
        window.widget()->setGeometry(50, 60, 500, 350);
        window.close();
    }
    Window window(Text("x"), options);
    EXPECT_EQ(window.widget()->size(), QSize(500, 350));

    window.show();
    window.widget()->setGeometry(70, 80, 450, 320);
    // Agreeing to quit has to store the frames of windows that are still open, as they get no
    // close of their own. The temporary window in the next line then starts with that frame.
    application().replyToQuit(true); // with the window open
    EXPECT_EQ(Window(Text("x"), options).widget()->geometry(), QRect(70, 80, 450, 320));
}

TEST_F(Windows, FitOntoASmallScreen)
{
    const QRect area = QGuiApplication::primaryScreen()->availableGeometry();
    // Even the least height of 4000 is meant to exceed the screen, so the minimum has to give way
    // as well. The width of 300 fits and must stay.
    const Window::Options options{.title = "T", .size = {300, 5000}, .leastSize = {200, 4000}, .rememberedAs = "Large"};
    const auto opens = [&] {
        Window window(Text("x"), options);
        window.show();
        EXPECT_TRUE(area.contains(window.widget()->geometry()));
        EXPECT_EQ(window.widget()->width(), 300);
    };
    opens();
    // A remembered frame is limited to the work area just like a first one. The key is made of
    // "Window Frame " and the name in rememberedAs.
    platform::Defaults::standard().set("Window Frame Large", "10 20 300 5000"); // from a larger screen
    opens();
}

TEST_F(Windows, TypingReachesFieldsAndShortcuts)
{
    std::string log;
    platform::Observed<std::string> text;
    const Binding<std::string> binding([&] { return text.get(); }, [&](std::string words) { text = std::move(words); });
    Window window(VStack({TextField("Name", binding), Button("Go", [&] { log += "go "; }) | defaultAction(),
                      Button("Open", [&] { log += "open "; }) | shortcut({{"o"}, true})}) |
                      padding(20),
        {});
    window.show();
    // Nothing is clicked: the window has to give the keyboard to its field by itself, and typing
    // before that would go nowhere.
    EXPECT_TRUE(waitFor([&] { return QApplication::focusWidget() != nullptr; }));
    QTest::keyClicks(QApplication::focusWidget(), "abc d");
    EXPECT_EQ(text.get(), "abc d");
    // A field of one line passes Return on to the button with the default action, which adds "go
    // ". Control+O goes to the window and adds "open ".
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    QTest::keyClick(window.widget(), Qt::Key_O, Qt::ControlModifier);
    EXPECT_EQ(log, "go open ");
}

TEST_F(Windows, TypingReachesTheFieldOfASheetThatOpenedBehindADialog)
{
    platform::Observed<bool> isShown{false};
    platform::Observed<std::string> text;
    const Binding<std::string> name([&] { return text.get(); }, [&](std::string words) { text = std::move(words); });
    const Element page = Button("Choose Folder…", [] {}) | frame(400, 300);
    Window window(page | sheet({[&] { return isShown.get(); }, [&](bool isOn) { isShown = isOn; }},
                             [&] { return TextField("Name", name) | padding(20); }),
        {});
    window.show();
    ASSERT_TRUE(waitFor([&] { return window.isKey(); }));
    {
        Window dialog(Text("x"), {});
        dialog.show();
        ASSERT_TRUE(waitFor([&] { return dialog.isKey(); }));
        // The sheet opens while the dialog is the key window, so it cannot take the keyboard yet.
        isShown = true;
        ASSERT_TRUE(waitFor([&] { return window.widget()->findChild<QLineEdit*>() != nullptr; }));
        // Gives late focus changes time to happen while the dialog is still in front, which is the
        // situation under test.
        QTest::qWait(50);
    }
    window.show();
    // With the dialog gone the window is key again, and the focus has to be in the sheet's field
    // and not on the button behind it.
    ASSERT_TRUE(waitFor([&] { return window.isKey(); }));
    ASSERT_TRUE(QApplication::focusWidget());
    QTest::keyClicks(QApplication::focusWidget(), "abc");
    EXPECT_EQ(text.get(), "abc");
}

TEST_F(Windows, TypingGoesOnInAFieldAfterASheet)
{
    platform::Observed<bool> isShown{false};
    platform::Observed<std::string> text;
    const Binding<std::string> name([&] { return text.get(); }, [&](std::string words) { text = std::move(words); });
    Window window(
        TextField("Name", name) | frame(400, 300) |
            sheet({[&] { return isShown.get(); }, [&](bool isOn) { isShown = isOn; }}, [] { return Text("x"); }),
        {});
    window.show();
    // Tells by the type of the focused widget whether the keyboard is in a text field; the sheet
    // holds plain text, so it has none.
    const auto hasField = [] { return qobject_cast<QLineEdit*>(QApplication::focusWidget()) != nullptr; };
    ASSERT_TRUE(waitFor(hasField));
    QTest::keyClicks(QApplication::focusWidget(), "ab");
    isShown = true;
    ASSERT_TRUE(waitFor([&] { return !hasField(); }));
    isShown = false;
    ASSERT_TRUE(waitFor(hasField));
    // The result "abc" shows that the field continues where it was. Had the focus returned with
    // the text selected, "c" would have replaced "ab".
    QTest::keyClicks(QApplication::focusWidget(), "c");
    EXPECT_EQ(text.get(), "abc");
}

TEST_F(Windows, AContextMenuOpensByAClickWithControlAndByShiftF10)
{
    int taps = 0;
    const Element element = Text("A row") | frame(200, 100) | onTap([&] { ++taps; }) | focusable() |
                            contextMenu([] { return MenuItems{{.title = "Pin"}}; });
    Window window(element, {});
    window.show();
    EXPECT_TRUE(waitFor([&] { return window.isKey(); }));
    // Answers false if no menu is open. The menu has to be closed, because an open popup takes the
    // mouse and the keyboard away from the window.
    const auto closesMenu = [] {
        QWidget* const menu = QApplication::activePopupWidget();
        return menu && menu->close();
    };
    QTest::mouseClick(window.widget(), Qt::LeftButton, Qt::ControlModifier, {100, 50});
    EXPECT_TRUE(closesMenu());
    // The click that opened the menu must not count as a tap as well.
    EXPECT_EQ(taps, 0);
    // Shift+F10 applies to the focused element, so Tab has to bring the focus to the row first.
    QTest::keyClick(window.widget(), Qt::Key_Tab);
    QTest::keyClick(window.widget(), Qt::Key_F10, Qt::ShiftModifier);
    EXPECT_TRUE(closesMenu());
    QTest::mouseClick(window.widget(), Qt::LeftButton, {}, {100, 50});
    EXPECT_EQ(taps, 1);
}

TEST_F(Windows, ADateCanBeTyped)
{
    platform::Observed<platform::Time> day{platform::Time{1703600000}};
    const Binding<platform::Time> binding([&] { return day.get(); }, [&](platform::Time chosen) { day = chosen; });
    // The locale sets the order of the parts. In German the day comes first, so 16112022 is 16
    // November 2022, typed without separators: the field moves on to the next part by itself.
    Window window(DateField("Day", binding) | changeEnvironment([](Environment& around) { around.locale = "de_DE"; }) |
                      padding(20),
        {});
    window.show();
    EXPECT_TRUE(waitFor([&] { return QApplication::focusWidget() != nullptr; }));
    for (const char digit : std::string("16112022")) {
        QTest::keyClick(QApplication::focusWidget(), digit);
        QTest::qWait(1); // the view follows each of them
    }
    // The seconds are turned into a date in the local time zone, the one in which the typed day is
    // meant.
    const QDate typed = QDateTime::fromSecsSinceEpoch(day.get().floorSeconds()).date();
    EXPECT_EQ(typed, QDate(2022, 11, 16)) << typed.toString(Qt::ISODate).toStdString();
}

TEST_F(Windows, ScreenReadersFindTheElements)
{
    bool isPressed = false;
    Window window(VStack({Text("Backed up") | speech({.isHeader = true}), Button("Open", [&] { isPressed = true; }),
                      TextField("Name", Binding<std::string>::constant("Ann"))}),
        {});
    window.show();
    QAccessibleInterface* const scene = QAccessible::queryAccessibleInterface(window.widget());
    ASSERT_TRUE(scene);
    // The elements appear in the order of the stack: the heading, the button and the field.
    ASSERT_EQ(scene->childCount(), 3);
    EXPECT_EQ(scene->child(0)->role(), QAccessible::Heading);
    EXPECT_EQ(scene->child(1)->text(QAccessible::Name), "Open");
    // A screen reader needs the place on the screen to outline the element or move the pointer
    // there.
    EXPECT_FALSE(scene->child(1)->rect().isEmpty());
    EXPECT_EQ(scene->child(2)->text(QAccessible::Name), "Name");
    ASSERT_TRUE(scene->child(2)->textInterface());
    EXPECT_EQ(scene->child(2)->textInterface()->characterCount(), 3);
    // Presses the button through the accessibility interface alone, without mouse or keyboard, as
    // assistive tools do.
    scene->child(1)->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
    EXPECT_TRUE(waitFor([&] { return isPressed; }));
}

TEST_F(Windows, ScreenReadersKeepTheirElementsAndFollowTheKeyboard)
{
    struct Model {
        platform::Observed<std::optional<std::string>> selection{"a"};
        platform::Observed<std::string> state{"collapsed"};
    };
    struct Content {
        std::shared_ptr<Model> model;
        Element body() const
        {
            const auto rows = rowsOf(
                std::vector<std::string>{"a", "b"}, [](const std::string& id) { return id; },
                [](const std::string& id) { return Text(id); });
            return VStack({
                List(Binding<std::optional<std::string>>(model, &Model::selection), {}, {{.id = "all", .rows = rows}}),
                Button("Details", [this] { model->state = "expanded"; }) | speech({.value = *model->state}),
            });
        }
    };
    Window window(Content{std::make_shared<Model>()}, {.size = {300, 200}});
    window.show();
    QAccessibleInterface* const scene = QAccessible::queryAccessibleInterface(window.widget());
    EXPECT_EQ(scene->role(), QAccessible::Window);
    // Asks for three things at once: the scene names a focused child, that child says so itself,
    // and its name is the wanted one.
    const auto isFocusOn = [&](const char* name) {
        return waitFor([&] {
            const QAccessibleInterface* const focus = scene->focusChild();
            return focus && focus->state().focused && focus->text(QAccessible::Name) == name;
        });
    };
    EXPECT_TRUE(isFocusOn("a"));
    // Noted before the content is built again. If the button got a new identifier, a screen reader
    // would take it for another element and lose its place.
    const QAccessible::Id button = QAccessible::uniqueId(scene->child(1));
    QTest::keyClick(window.widget(), Qt::Key_Down);
    EXPECT_TRUE(isFocusOn("b"));
    QTest::keyClick(window.widget(), Qt::Key_Tab);
    EXPECT_TRUE(isFocusOn("Details"));
    // Space presses the focused button, which changes the state; the new value has to arrive as
    // the element's description.
    QTest::keyClick(window.widget(), Qt::Key_Space);
    EXPECT_TRUE(waitFor([&] { return scene->child(1)->text(QAccessible::Description) == "expanded"; }));
    EXPECT_EQ(QAccessible::uniqueId(scene->child(1)), button);
}

TEST_F(Windows, TheMainMenusShortcutsWorkInEveryWindow)
{
    int settingsShown = 0;
    setMainMenu([&] {
        return MenuItems{{.title = "Settings…", .action = [&] { ++settingsShown; }, .shortcut = {{{","}, true}}}};
    });
    auto window = std::make_unique<Window>(TextField("Name", Binding<std::string>::constant("")), Window::Options());
    // The closed event empties the pointer, so the test can tell from it that the window has
    // closed.
    window->setEvents({.closed = [&] { window.reset(); }});
    window->show();
    ASSERT_TRUE(waitFor([&] { return window->isKey() && QApplication::focusWidget(); }));
    // The key goes to the text field, which has the focus, and still has to reach the menu.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Comma, Qt::ControlModifier);
    EXPECT_EQ(settingsShown, 1);
    // Control+W closes the window although the menu given above has no item for it.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_W, Qt::ControlModifier);
    EXPECT_TRUE(waitFor([&] { return !window; }));
    // The menu's action refers to a local counter, so the menu has to go before the test returns.
    setMainMenu({});
}

TEST_F(Windows, AMenuItemWithALongNameKeepsItsLastWords)
{
    // The line break becomes a blank, and "&" is doubled because Qt takes a single one as the mark
    // of a shortcut letter. Shortening happens in the middle, so that the words at the end stay
    // readable.
    const std::unique_ptr<QMenu> menu(
        makeNativeMenu({{.title = "Show a&b\n" + std::string(255, 'W') + " Under Hidden"}}, nullptr));
    const QString title = menu->actions().front()->text();
    EXPECT_TRUE(title.startsWith("Show a&&b W") && title.endsWith("W Under Hidden")) << title.toStdString();
    EXPECT_LT(menu->sizeHint().width(), 700);
}

TEST_F(Windows, QuittingMayBePutOff)
{
    std::string log;
    // Captured by reference, so changing it between the calls changes the next answer.
    auto answer = Application::QuitAnswer::cancel;
    application().setEvents({.shouldQuit =
                                 [&] {
                                     log += "asked ";
                                     return answer;
                                 },
        .willQuit = [&] { log += "will quit "; }});
    application().quit();
    answer = Application::QuitAnswer::later;
    application().quit();
    // While the answer is "later", another quit asks nothing. That is why the log has two entries
    // after three calls.
    application().quit(); // is being decided
    application().replyToQuit(false);
    EXPECT_EQ(log, "asked asked ");
    // The refusal before ended the pending decision, so this call asks again, and agreeing then
    // leads to willQuit.
    application().quit();
    application().replyToQuit(true);
    EXPECT_EQ(log, "asked asked asked will quit ");
    application().setEvents({});
}

TEST_F(Windows, ThePopoverOpensAndLetsGoOfItsContent)
{
    std::vector<std::string> log;
    StatusItem item({.draw =
                            [](Drawing& drawing, Size size) {
                                drawing.symbol("clock", Font::body, Color::primary, {0, 0, size.width, size.height});
                            },
                        .label = "Backups"},
        [&] { return Text("content") | frame(200, 100) | onDisappear([&] { log.push_back("gone"); }); });
    item.setOpened([&](bool isOpen) { log.push_back(isOpen ? "opened" : "closed"); });
    item.open();
    EXPECT_TRUE(item.isOpen());
    item.close();
    EXPECT_FALSE(item.isOpen());
    // The content may go later than close() returns, so the test waits for the third entry and
    // leaves the order open.
    EXPECT_TRUE(waitFor([&] { return log.size() == 3; }));
    EXPECT_THAT(log, testing::UnorderedElementsAre("opened", "closed", "gone"));
}

// Takes the first top-level widget of the type Popover, or null if there is none. It does not look
// at visibility, so it is called while the item is open.
QWidget* shownPopover()
{
    for (QWidget* window : QApplication::topLevelWidgets())
        if (dynamic_cast<Popover*>(window))
            return window;
    return nullptr;
}

TEST_F(Windows, EscapeAndLosingTheFocusCloseThePopover)
{
    int presses = 0;
    StatusItem item({.draw = [](Drawing&, Size) {}, .label = "Backups"},
        [&] { return Button(Text("x") | frame(200, 100), [&] { ++presses; }) | plainButtons(); });
    item.open();
    QTest::keyClick(shownPopover(), Qt::Key_Escape);
    EXPECT_FALSE(item.isOpen());
    item.open();
    // A click inside presses the button and must not count as a click elsewhere, which would close
    // the popover.
    QTest::mouseClick(shownPopover(), Qt::LeftButton, {}, {50, 50});
    EXPECT_EQ(presses, 1);
    EXPECT_TRUE(item.isOpen());
    // The popover can lose the focus only after it has had it, so the other window must not open
    // earlier.
    ASSERT_TRUE(waitFor([] { return shownPopover()->isActiveWindow(); }));
    Window other(Text("x"), {});
    other.show();
    EXPECT_TRUE(waitFor([&] { return !item.isOpen(); }));
}

TEST(PopoverPosition, IsNextToTheIconAndInsideTheWorkArea)
{
    const QRect screen(0, 0, 1000, 800);
    const QRect belowPanel(0, 30, 1000, 770);
    const QRect abovePanel(0, 0, 1000, 770);
    // The icon's centre is at x = 500, so a width of 200 starts at 400. The work area begins at
    // 30, and a gap of 4 gives 34.
    EXPECT_EQ(popoverPosition({200, 100}, QRect(490, 5, 21, 20), belowPanel, screen), QPoint(400, 34));
    // Centred on the icon, the popover would stick out at the right, so it ends 4 before the edge:
    // 1000 - 200 - 4 = 796. Above a panel at the bottom, y is 770 - 100 - 4 = 666.
    EXPECT_EQ(popoverPosition({200, 100}, QRect(980, 775, 20, 20), abovePanel, screen), QPoint(796, 666));
    EXPECT_EQ(popoverPosition({200, 300}, QRect(980, 775, 20, 20), abovePanel, screen), QPoint(796, 466));
    EXPECT_EQ(popoverPosition({200, 100}, std::nullopt, belowPanel, screen), QPoint(796, 34));
    // At a height of 900 it cannot fit into 770. The upper edge wins, with y = 4 and not 770 - 900
    // - 4 = -134.
    EXPECT_EQ(popoverPosition({200, 900}, std::nullopt, abovePanel, screen), QPoint(796, 4));
}

/// Notes what the panel asks of it.
class Previews final : public PreviewController, public PreviewSource {
public:
    explicit Previews(std::vector<PreviewItem> shown) : items(std::move(shown)) {}
    bool acceptsPreviewPanelControl(PreviewPanel&) override { return true; }
    void beginPreviewPanelControl(PreviewPanel& panel) override
    {
        log += "begin ";
        panel.setSource(this);
    }
    void endPreviewPanelControl(PreviewPanel& panel) override
    {
        log += "end ";
        panel.setSource(nullptr);
    }
    int previewItemCount(PreviewPanel&) override { return static_cast<int>(items.size()); }
    // Hands out a copy, so the panel keeps a valid item when the list shrinks. An index outside
    // the list throws through at() and fails the test.
    std::unique_ptr<PreviewItem> previewItem(PreviewPanel&, int index) override
    {
        return std::make_unique<PreviewItem>(items.at(static_cast<std::size_t>(index)));
    }
    // Only the space key counts as handled and closes the panel; for the others the answer false
    // leaves the key to the panel.
    bool handlePreviewKey(PreviewPanel& panel, const KeyPress& press) override
    {
        if (press.key == Key::space)
            panel.orderOut();
        return press.key == Key::space;
    }

    // Public, so that a test can shorten the list behind the panel's back and then call
    // reloadData.
    std::vector<PreviewItem> items;
    std::string log;
};

TEST_F(Windows, ThePreviewPanelAsksTheKeyWindowsController)
{
    Window window(Text("x"), {});
    window.show();
    EXPECT_TRUE(waitFor([&] { return window.isKey(); }));
    Previews previews({{"/etc/hostname", "first"}, {"/nowhere/at.all", "second"}, {"/etc", "third"}});
    // Holds only as long as no earlier test in the same process has called shared(), so tests that
    // use the panel belong below this one.
    EXPECT_FALSE(PreviewPanel::exists());
    PreviewPanel::setController(window, &previews);
    PreviewPanel& panel = PreviewPanel::shared();
    panel.updateController();
    // The second call finds the same controller in charge and must not begin again; the log has a
    // single "begin ".
    panel.updateController();
    EXPECT_EQ(previews.log, "begin ");
    panel.orderFront();
    // An index beyond the end is limited to the last of the three items.
    panel.setCurrentIndex(99);
    EXPECT_EQ(panel.currentIndex(), 2);
    previews.items.resize(1);
    panel.reloadData();
    // Index 2 no longer exists after the list shrank to one item, so reloading brings it back to
    // 0. It stays 0 for an empty list.
    EXPECT_EQ(panel.currentIndex(), 0);
    previews.items.clear();
    panel.reloadData();
    EXPECT_EQ(panel.currentIndex(), 0);
    panel.orderOut();
    EXPECT_FALSE(panel.isVisible());
    // The controller is declared after the window and destroyed before it, so it has to be
    // withdrawn here. This also ends its control of the panel.
    PreviewPanel::setController(window, nullptr);
    EXPECT_EQ(previews.log, "begin end ");
}

TEST_F(Windows, ThePreviewPanelShowsTheBeginningOfALongText)
{
    const TestFolder folder;
    const auto preview = [&](const std::string& bytes) {
        platform::files::writeAtomically(folder / "file", bytes);
        return previewText(folder / "file");
    };
    const std::string notes = "Grüße\n\nAnn\n";
    EXPECT_EQ(preview(notes), notes);
    std::string book;
    while (book.size() < 300'000)
        book += "Übung macht den Meister.\n";
    const std::string beginning = preview(book);
    EXPECT_TRUE(beginning.ends_with("…"));
    EXPECT_GT(beginning.size(), 200'000u);
    // The beginning has to match byte for byte. The limit may fall inside the two bytes of "Ü", so
    // the cut also has to respect whole characters, as the next check shows.
    EXPECT_TRUE(book.starts_with(beginning.substr(0, 200'000)));
    EXPECT_TRUE(platform::isValidUTF8(beginning));

    // Long lines are cut at 5000 characters each, apart from the limit on the whole text. The
    // second long line starts at byte 150,005, so its beginning still belongs to the preview.
    const std::string line(150'000, 'x');
    EXPECT_EQ(
        preview("a\n" + line + "\nb\n" + line), "a\n" + line.substr(0, 5000) + "…\nb\n" + line.substr(0, 5000) + "…");
    // A zero byte marks a file as binary only if it lies in the part that is read; this one comes
    // after 300,000 bytes of text.
    EXPECT_EQ(preview(book + '\0'), beginning);
    EXPECT_EQ(preview(std::string(300'000, '\0')), "");
    EXPECT_EQ(preview("%PDF-1.4 …"), "");
    EXPECT_EQ(previewText(folder / "gone"), "");
}

TEST_F(Windows, AWindowThatGoesTakesItsPreviewControllerWithIt)
{
    Previews previews(std::vector<PreviewItem>{{"/etc/hostname", "first"}});
    auto window = std::make_unique<Window>(Text("x"), Window::Options());
    PreviewPanel::setController(*window, &previews);
    window->show();
    EXPECT_TRUE(waitFor([&] { return window->isKey(); }));
    PreviewPanel::shared().updateController();
    // Destroying the window has to end the controller's control and clear the panel's source, or
    // the panel would go on using an object that may soon be gone.
    window.reset();
    EXPECT_EQ(previews.log, "begin end ");
    EXPECT_EQ(PreviewPanel::shared().source(), nullptr);
}

TEST_F(Windows, DialogsAreAnsweredByTheirStandIn)
{
    setDialogStandIn({.alert = [](const Alert& alert) { return alert.title == "Quit?" ? 1 : 0; },
        .folder = [](const FolderDialog& dialog) { return std::optional(dialog.folder + "/chosen"); }});
    EXPECT_EQ(runAlert({.title = "Quit?", .buttons = {"Quit", "Cancel"}}), 1);
    std::optional<std::string> folder;
    showFolderDialog({.folder = "/home/ann"}, nullptr, [&](std::optional<std::string> path) { folder = path; });
    EXPECT_FALSE(folder) << "later";
    EXPECT_TRUE(waitFor([&] { return folder == "/home/ann/chosen"; }));
    setDialogStandIn({});
}

TEST_F(Windows, EscapePressesOnlyAnAlertsCancelButton)
{
    const auto answer = [](std::optional<int> cancelButton) {
        // runAlert returns only after an answer, so the key presses are queued before it starts
        // and arrive in the alert's own event loop.
        QTimer::singleShot(0, [] {
            QWidget* const alert = QApplication::activeModalWidget();
            QTest::keyClick(alert, Qt::Key_Escape);
            // Return presses the default button if Escape had no effect. The timer is bound to the
            // alert, so it is dropped if Escape has already ended and destroyed it.
            QTimer::singleShot(0, alert, [alert] { QTest::keyClick(alert, Qt::Key_Return); });
        });
        return runAlert({.title = "T", .buttons = {"Default", "Cancel", "Delete"}, .cancelButton = cancelButton});
    };
    int escaped = -1;
    int ignored = -1;
    // The alerts run inside the application's event loop, from a timer after launching. Starting
    // both results at -1 tells an alert that never ran from one answered with 0.
    application().setEvents({.didFinishLaunching = [&] {
        QTimer::singleShot(0, [&] {
            escaped = answer(1);
            ignored = answer(std::nullopt);
            application().quit();
        });
    }});
    application().run();
    application().setEvents({});
    EXPECT_EQ(escaped, 1);
    EXPECT_EQ(ignored, 0);
}

TEST_F(Windows, TheSaveDialogEntersFoldersInsteadOfConfirmingThem)
{
    const TestFolder folder;
    platform::files::createFolders(folder.path() + "/Selected/Typed");
    std::optional<std::string> path;
    showSaveDialog({.folder = folder.path(), .name = "Report.txt"}, nullptr, [&](auto chosen) { path = chosen; });
    auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
    ASSERT_TRUE(dialog);
    auto* const files = dialog->findChild<QAbstractItemView*>("treeView");
    // Qt's file model loads folders in the background, so the row has to be there before it can be
    // selected.
    ASSERT_TRUE(waitFor([&] { return files->model()->rowCount(files->rootIndex()) == 1; }));
    files->setCurrentIndex(files->model()->index(0, 0, files->rootIndex()));
    // Confirming with a folder selected goes into it. The dialog stays open and gives no answer
    // yet.
    dialog->accept();
    ASSERT_FALSE(path);
    auto* const name = dialog->findChild<QLineEdit*>("fileNameEdit");
    name->selectAll();
    QTest::keyClicks(name, "Typed");
    // The typed name is looked up in the folder just entered, so "Typed" is again a folder to go
    // into.
    dialog->accept();
    ASSERT_FALSE(path);
    // Now nothing names a folder, and the proposed name "Report.txt" is used in the folder
    // reached.
    dialog->accept();
    EXPECT_EQ(path, folder.path() + "/Selected/Typed/Report.txt");
}

TEST_F(Windows, TheSaveDialogSaysThatATypedFolderDoesNotExist)
{
    const TestFolder folder;
    bool isAnswered = false;
    std::vector<std::string> said;
    const auto confirm = [&](const char* typed) {
        showSaveDialog({.folder = folder.path(), .name = "a.txt"}, nullptr, [&](const auto&) { isAnswered = true; });
        auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        auto* const name = dialog->findChild<QLineEdit*>("fileNameEdit");
        name->selectAll();
        QTest::keyClicks(name, typed);
        // accept() does not return while the alert is open, so the timer that reads and closes the
        // alert has to be set first.
        QTimer::singleShot(0, [&] {
            QWidget* const alert = QApplication::activeModalWidget();
            // The missing folder is read from the accessible description, so this text also has to
            // reach screen readers.
            said.push_back(alert->accessibleDescription().toStdString());
            QTest::keyClick(alert, Qt::Key_Escape);
        });
        dialog->accept();
        // The dialog is still open after the alert and has to go by hand, or it would remain the
        // active modal widget in the next round.
        delete dialog;
    };
    application().setEvents({.didFinishLaunching = [&] {
        QTimer::singleShot(0, [&] {
            confirm("Missing/b.txt");
            // A path that ends in a slash names the folder itself, so both rounds report the same
            // missing folder.
            confirm("Missing/");
            application().quit();
        });
    }});
    application().run();
    application().setEvents({});
    EXPECT_EQ(said, std::vector<std::string>(2, folder / "Missing"));
    EXPECT_FALSE(isAnswered) << "the dialog stays open";
}

TEST_F(Windows, TheSaveDialogAnswersWithWhatItWasTold)
{
    const TestFolder folder;
    platform::files::createFolders(folder / "Hamlet");
    platform::files::createFolders(folder / "old \xff/disk");
    const std::string unchanged; // Return alone
    // The answers are relative to the test folder. Quotation marks, a leading colon or tilde and
    // bytes that are not UTF-8 have to come through unchanged, although Qt's own dialog gives some
    // of them a meaning. In particular, "Hamlet" in quotation marks is a new file and not the
    // existing folder.
    const struct {
        std::string place;
        std::string name;
        std::string typed;
        std::string answer;
    } cases[] = {
        {"", "Notes on \"Hamlet\".txt", unchanged, "Notes on \"Hamlet\".txt"},
        {"", "27\" monitor.pdf", unchanged, "27\" monitor.pdf"},
        {"", ":memo.txt", unchanged, ":memo.txt"},
        {"", "~root", unchanged, "~root"},
        {"", "caf\xe9.txt", unchanged, "caf\xe9.txt"},
        {"old \xff/disk", "caf\xe9.txt", unchanged, "old \xff/disk/caf\xe9.txt"},
        {"old \xff/disk", "a.txt", "b.txt", "b.txt"},
        {"", "a.txt", "\"Hamlet\"", "\"Hamlet\""},
        {"", "a.txt", folder / "Hamlet/b.txt", "Hamlet/b.txt"},
        {"", "a.txt", "Hamlet/b.txt", "Hamlet/b.txt"},
    };
    for (const auto& [place, name, typed, answer] : cases) {
        std::optional<std::string> path;
        showSaveDialog({.folder = place.empty() ? folder.path() : folder / place, .name = name}, nullptr,
            [&](auto chosen) { path = chosen; });
        auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        auto* const field = dialog->findChild<QLineEdit*>("fileNameEdit");
        if (!typed.empty()) {
            field->selectAll();
            QTest::keyClicks(field, QString::fromStdString(typed));
        }
        dialog->accept();
        EXPECT_EQ(path, folder / answer) << name;
        delete dialog;
    }
}

TEST_F(Windows, FileDialogsOnlyAddFolders)
{
    const TestFolder folder;
    platform::files::createFolders(folder / "Photos/2026");
    // Clicks Yes in a message box should one appear. A deletion would then really be carried out
    // and show in the check below, where an unanswered question would block the test.
    QTimer confirmation; // of a question that should not come
    QObject::connect(&confirmation, &QTimer::timeout, [] {
        if (auto* const question = qobject_cast<QMessageBox*>(QApplication::activeModalWidget()))
            question->button(QMessageBox::Yes)->click();
    });
    confirmation.start(10);
    showFolderDialog({.folder = folder.path(), .canCreateFolders = true}, nullptr, [](auto) {});
    auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
    ASSERT_TRUE(dialog);
    auto* const files = dialog->findChild<QAbstractItemView*>("treeView");
    ASSERT_TRUE(waitFor([&] { return files->model()->rowCount(files->rootIndex()) == 1; }));
    files->setFocus();
    files->setCurrentIndex(files->model()->index(0, 0, files->rootIndex()));
    // Delete and F2 are the keys by which Qt's file list removes and renames the selected item;
    // both must do nothing here.
    QTest::keyClick(files, Qt::Key_Delete);
    QTest::keyClick(files, Qt::Key_F2);
    EXPECT_FALSE(files->findChild<QLineEdit*>()) << "a field for another name";
    EXPECT_TRUE(platform::files::exists(folder / "Photos/2026"));

    dialog->findChild<QToolButton*>("newFolderButton")->click();
    QLineEdit* name = nullptr;
    // The new folder's name is edited in the list itself. That no such field existed earlier was
    // checked above, so this one belongs to the new folder.
    ASSERT_TRUE(waitFor([&] { return (name = files->findChild<QLineEdit*>()) != nullptr; }));
    name->selectAll();
    QTest::keyClicks(name, "Restored");
    QTest::keyClick(name, Qt::Key_Return);
    EXPECT_TRUE(waitFor([&] { return platform::files::exists(folder / "Restored"); }));
    delete dialog;
}

TEST_F(Windows, OpeningAURLFailsWithoutAHandler)
{
    const TestFolder tools;
    // Puts small shell scripts in the place of the real tools; mode 0755 makes them executable.
    const auto addTool = [&](const std::string& name, const std::string& script) {
        platform::files::writeQuickly(tools.path() + "/" + name, "#!/bin/sh\n" + script, 0755);
    };
    addTool("xdg-mime", "[ $3 = x-scheme-handler/smb ] && echo files.desktop");
    addTool("xdg-open", "[ $1 != https://broken.example ]");
    addTool("Quillmere", "[ $1 = quillmere://open/health ]");
    // The path holds nothing but the scripts, so tools of the machine cannot interfere. The
    // scripts get by because echo and [ are built into the shell.
    const TestVariable path("PATH", tools.path());
    const TestVariable programs("CORVANE_PROGRAMS", tools.path());
    const std::pair<const char*, bool> cases[] = {{"smb://nas/backups", true}, {"https://quillmere.example", true},
        {"quillmere://open/health", true}, {"mailto:support@quillmere.example", false},
        {"https://broken.example", false}, {"--help", false},
        {"x-apple.systempreferences:com.apple.Time-Machine-Settings.extension", false}};
    for (const auto& [url, expected] : cases) {
        std::optional<bool> answer;
        openURL(url, [&](bool isOpened) { answer = isOpened; });
        ASSERT_TRUE(waitFor([&] { return answer.has_value(); }));
        EXPECT_EQ(answer, expected) << url;
    }
}

TEST(FileNames, NotEverythingIsOne)
{
    // The length of 3 keeps the zero byte in the last name; without it the text would be "a",
    // which is a valid name.
    for (const std::string& name :
        {std::string(), std::string("."), std::string(".."), std::string("a/b"), std::string("a\0b", 3)})
        EXPECT_FALSE(isFileName(name));
    EXPECT_TRUE(isFileName("…<b>&.txt"));
}

} // namespace
