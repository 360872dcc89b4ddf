#include "Platform/Foundation/Files.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/Dialogs.h"
#include "Platform/Interface/Desktop/PreviewPanel.h"
#include "Platform/Interface/Desktop/StatusItem.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Platform/Interface/Views.h"
#include "Platform/Threads/Callback.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QAccessible>
#include <QApplication>
#include <QDateTime>
#include <QTest>

#include <cstdlib>
#include <functional>

namespace {

using namespace platform::ui;
using testing::ElementsAre;

/// The tests' one application.
Application& application()
{
    static const TestFolder folder;
    static const TestVariable preferences("XDG_CONFIG_HOME", folder.path());
    static int count = 1;
    static char name[] = "test-windows";
    static char* arguments[] = {name, nullptr};
    static auto* const application = new Application(count, arguments, "Quillmere");
    return *application;
}

bool waitFor(const std::function<bool()>& isDone) { return QTest::qWaitFor(isDone, 5000); }

class Windows : public testing::Test {
protected:
    void SetUp() override { application(); }
};

platform::Task<> endless(std::string* log)
{
    *log += "start ";
    const std::shared_ptr<void> end(nullptr, [log](void*) { *log += "stop "; });
    while (co_await platform::sleepFor(60)) {
    }
}

TEST_F(Windows, CloseDuringATaskEndsIt)
{
    std::string log;
    auto window =
        std::make_unique<Window>(Text("x") | task(1, [&] { return endless(&log); }), Window::Options{.title = "T"});
    window->setEvents({.closed = [&] {
        log += "closed ";
        window.reset();
    }});
    window->show();
    EXPECT_TRUE(window->isVisible());
    EXPECT_TRUE(waitFor([&] { return log == "start "; }));
    window->close();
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
    EXPECT_TRUE(waitFor([&] { return window.widget()->height() == 40 + 52; }));
    EXPECT_EQ(window.widget()->windowTitle(), "Height 40");
    model->height = 140;
    EXPECT_TRUE(waitFor([&] { return window.widget()->height() == 140 + 52; }));
}

TEST_F(Windows, RememberWhereTheyWere)
{
    const Window::Options options{.title = "T", .size = {400, 300}, .rememberedAs = "Test"};
    {
        Window window(Text("x"), options);
        window.show();
        window.widget()->setGeometry(50, 60, 500, 350);
        window.close();
    }
    Window window(Text("x"), options);
    EXPECT_EQ(window.widget()->size(), QSize(500, 350));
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
    EXPECT_TRUE(waitFor([&] { return QApplication::focusWidget() != nullptr; }));
    QTest::keyClicks(QApplication::focusWidget(), "abc d");
    EXPECT_EQ(text.get(), "abc d");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    QTest::keyClick(window.widget(), Qt::Key_O, Qt::ControlModifier);
    EXPECT_EQ(log, "go open ");
}

TEST_F(Windows, ADateCanBeTyped)
{
    platform::Observed<platform::Time> day{platform::Time{1703600000}};
    const Binding<platform::Time> binding([&] { return day.get(); }, [&](platform::Time chosen) { day = chosen; });
    Window window(DateField("Day", binding) | changeEnvironment([](Environment& around) { around.locale = "de_DE"; }) |
                      padding(20),
        {});
    window.show();
    EXPECT_TRUE(waitFor([&] { return QApplication::focusWidget() != nullptr; }));
    for (const char digit : std::string("16112022")) {
        QTest::keyClick(QApplication::focusWidget(), digit);
        QTest::qWait(1); // the view follows each of them
    }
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
    ASSERT_EQ(scene->childCount(), 3);
    EXPECT_EQ(scene->child(0)->role(), QAccessible::Heading);
    EXPECT_EQ(scene->child(1)->text(QAccessible::Name), "Open");
    EXPECT_FALSE(scene->child(1)->rect().isEmpty());
    EXPECT_EQ(scene->child(2)->text(QAccessible::Name), "Name");
    ASSERT_TRUE(scene->child(2)->textInterface());
    EXPECT_EQ(scene->child(2)->textInterface()->characterCount(), 3);
    scene->child(1)->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
    EXPECT_TRUE(waitFor([&] { return isPressed; }));
}

TEST_F(Windows, QuittingMayBePutOff)
{
    std::string log;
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
    application().quit(); // is being decided
    application().replyToQuit(false);
    EXPECT_EQ(log, "asked asked ");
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
    EXPECT_TRUE(waitFor([&] { return log.size() == 3; }));
    EXPECT_THAT(log, testing::UnorderedElementsAre("opened", "closed", "gone"));
}

TEST_F(Windows, EscapeAndAClickElsewhereCloseThePopover)
{
    int presses = 0;
    StatusItem item({.draw = [](Drawing&, Size) {}, .label = "Backups"},
        [&] { return Button(Text("x") | frame(200, 100), [&] { ++presses; }) | plainButtons(); });
    item.open();
    QTest::keyClick(QApplication::activePopupWidget(), Qt::Key_Escape);
    EXPECT_FALSE(item.isOpen());
    item.open();
    QTest::mouseClick(QApplication::activePopupWidget(), Qt::LeftButton, {}, {50, 50});
    EXPECT_EQ(presses, 1);
    EXPECT_TRUE(item.isOpen());
    QTest::mousePress(QApplication::activePopupWidget(), Qt::LeftButton, {}, {50, 150});
    EXPECT_FALSE(item.isOpen());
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
    std::unique_ptr<PreviewItem> previewItem(PreviewPanel&, int index) override
    {
        return std::make_unique<PreviewItem>(items.at(static_cast<std::size_t>(index)));
    }
    bool handlePreviewKey(PreviewPanel& panel, const KeyPress& press) override
    {
        if (press.key == Key::space)
            panel.orderOut();
        return press.key == Key::space;
    }

    std::vector<PreviewItem> items;
    std::string log;
};

TEST_F(Windows, ThePreviewPanelAsksTheKeyWindowsController)
{
    Window window(Text("x"), {});
    window.show();
    EXPECT_TRUE(waitFor([&] { return window.isKey(); }));
    Previews previews({{"/etc/hostname", "first"}, {"/nowhere/at.all", "second"}, {"/etc", "third"}});
    EXPECT_FALSE(PreviewPanel::exists());
    PreviewPanel::setController(window, &previews);
    PreviewPanel& panel = PreviewPanel::shared();
    panel.updateController();
    panel.updateController();
    EXPECT_EQ(previews.log, "begin ");
    panel.orderFront();
    panel.setCurrentIndex(99);
    EXPECT_EQ(panel.currentIndex(), 2);
    previews.items.resize(1);
    panel.reloadData();
    EXPECT_EQ(panel.currentIndex(), 0);
    previews.items.clear();
    panel.reloadData();
    EXPECT_EQ(panel.currentIndex(), 0);
    panel.orderOut();
    EXPECT_FALSE(panel.isVisible());
    PreviewPanel::setController(window, nullptr);
    EXPECT_EQ(previews.log, "begin end ");
}

TEST_F(Windows, AWindowThatGoesTakesItsPreviewControllerWithIt)
{
    Previews previews(std::vector<PreviewItem>{{"/etc/hostname", "first"}});
    auto window = std::make_unique<Window>(Text("x"), Window::Options());
    PreviewPanel::setController(*window, &previews);
    window->show();
    EXPECT_TRUE(waitFor([&] { return window->isKey(); }));
    PreviewPanel::shared().updateController();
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

TEST(FileNames, NotEverythingIsOne)
{
    for (const std::string& name :
        {std::string(), std::string("."), std::string(".."), std::string("a/b"), std::string("a\0b", 3)})
        EXPECT_FALSE(isFileName(name));
    EXPECT_TRUE(isFileName("…<b>&.txt"));
}

} // namespace
