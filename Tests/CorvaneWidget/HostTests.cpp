/*
 * Runs the installed widget program and checks what its host shows. Tests write a snapshot into a
 * temporary data folder, post a draw or reload to the main loop, and then turn that loop by hand
 * until the shown label changes. Posting alone does nothing yet; the work starts inside
 * shownAfter. The last two tests go other ways: one clicks in a picture drawn in this process, the
 * other runs a separate program that writes pictures to a folder.
 */
#include "CorvaneWidget/Timeline/QuillmereWidget.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Interface/Nodes/Toolkit.h"
#include "Platform/Interface/Shown.h"
#include "Platform/Threads/MainLoop.h"
#include "Platform/Widgets/HostedWidget.h"
#include "Platform/Widgets/WidgetFrame.h"
#include "Tests/CorvaneWidget/Samples.h"
#include "Tests/Support/TestFolder.h"
#include "WidgetModel/WidgetShared.h"
#include "WidgetModel/WidgetSnapshot.h"

#include <gmock/gmock.h>

#include <chrono>
#include <thread>

using namespace corvane;
using namespace platform;
using namespace platform::ui;

namespace {

struct WidgetHost : testing::Test {
    WidgetHost()
    {
        const std::vector<std::string> programs = installedWidgetPrograms();
        if (programs.size() != 1)
            throw std::runtime_error("CORVANE_PROGRAMS names a folder without the widget's program");
        // Shared with the widget, so that a test can also speak to the program directly.
        program = std::make_shared<WidgetProgram>(programs.front());
        widget = std::make_unique<HostedWidget>(
            program, WidgetShared::widgetKind(), WidgetLook{.family = WidgetFamily::systemSmall});
    }

    static void write(std::vector<std::pair<double, std::string>> headlines)
    {
        WidgetSnapshot snapshot;
        snapshot.clock = WidgetClock::current();
        for (const auto& [after, headline] : headlines) {
            WidgetContent content;
            content.accessibilityLabel = headline;
            // Offsets are seconds from now: 0 is due at once, 5 becomes due five seconds later.
            snapshot.entries.push_back({Time::now() + after, content});
        }
        snapshot.save(WidgetShared::groupFolder());
    }

    // Empty while there is only a placeholder or nothing is drawn, so waiting for the end of an
    // empty label means waiting for the first picture.
    std::string shown() const
    {
        const auto& areas = widget->picture.get().areas;
        return widget->isPlaceholder.get() || areas.empty() ? "" : areas.front().label;
    }
    /// What is shown after it has been `headline`, or half a minute later.
    std::string shownAfter(const std::string& headline) const
    {
        // The deadline turns a picture that does not come into a failed comparison instead of a
        // hang. The posted work needs this loop to run, so sleeping alone would not do.
        const Time end = Time::now() + 30;
        while (shown() == headline && Time::now() < end) {
            MainLoop::shared().runPending();
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        return shown();
    }

    // The order matters: the folder exists before the variable names it, both are in place before
    // the program is made, and at the end widget and program go first.
    TestFolder folder;
    TestVariable support{"XDG_DATA_HOME", folder.path()};
    std::shared_ptr<WidgetProgram> program;
    std::unique_ptr<HostedWidget> widget;
};

} // namespace

TEST_F(WidgetHost, ShowsTheEntryThatIsDueAndReloadsWhenTold)
{
    write({{0, "started"}}); // on a busy machine the program's start may take longer than an entry lasts
    MainLoop::shared().post([&] { widget->draw(ColorScheme::light, 1); });
    EXPECT_EQ(shownAfter(""), "started");

    write({{0, "first"}, {5, "second"}});
    MainLoop::shared().post([&] { widget->reload(); });
    EXPECT_EQ(shownAfter("started"), "first");
    // No reload comes in between: the next entry appears by itself once it is due.
    EXPECT_EQ(shownAfter("first"), "second");

    write({{0, "third"}});
    MainLoop::shared().post([&] { widget->reload(); });
    EXPECT_EQ(shownAfter("second"), "third");
}

TEST_F(WidgetHost, StartsTheProgramAgain)
{
    write({{0, "first"}});
    MainLoop::shared().post([&] { widget->draw(ColorScheme::light, 1); });
    EXPECT_EQ(shownAfter(""), "first");
    // This request fails, and the next reload must still bring a picture through the same program
    // object.
    EXPECT_ANY_THROW(program->process().entries("none", WidgetConfiguration::Question::timeline, {}));
    write({{0, "second"}});
    MainLoop::shared().post([&] { widget->reload(); });
    EXPECT_EQ(shownAfter("first"), "second");
}

TEST_F(WidgetHost, LinksOfAPictureCanBeClicked)
{
    needToolkit();
    const WidgetContent content = samples::contents().front().content;
    const WidgetLook look{.family = WidgetFamily::systemMedium, .now = samples::now};
    std::string opened;
    Environment environment;
    environment.openURL = [&](const std::string& url) {
        opened = url;
        return true;
    };
    Shown frame(WidgetFrame{drawWidget(WidgetEntryView{{samples::now, content}}, look), look.mode}, {}, environment);
    frame.press(content.lines[0].text);
    EXPECT_EQ(opened, "quillmere://open/not-backed-up-yet");
    frame.click(frame.frameOf(content.lines[1].text).center());
    EXPECT_EQ(opened, "quillmere://open/last-copy-at-risk");
    // This point lies outside the two lines clicked above, so the page behind the picture opens.
    frame.click({5, 100});
    EXPECT_EQ(opened, "quillmere://open/glance");
}

TEST_F(WidgetHost, DrawsPicturesWithoutADisplay)
{
    write({{0, "first"}});
    const std::string host = paths::append(std::getenv("CORVANE_PROGRAMS"), "widgethost");
    const auto result = runProcess(host, {"--pictures", folder / "pictures"}, 60);
    // The result is dereferenced next, so an empty one has to stop the test.
    ASSERT_TRUE(result);
    EXPECT_EQ(result->exitCode, 0) << result->errors;
    EXPECT_THAT(files::contents(folder / "pictures"), testing::SizeIs(3 * 2 * 3));
}
