/*
 * Tests what outlives a closed browser window: the place it showed, a running restore, and the
 * window itself if it is shown again in time. Closing does not tear the window down at once; that
 * happens later in the event loop, so the tests wait with waitFor, which keeps the loop running.
 * The controller builds its model through makeModel, which the fixture sets before the first show.
 * SlowRestores lets a test hold a restore open for as long as it needs.
 */
#include "Corvane/Browser/Window/BrowserWindowController.h"

#include "Corvane/Shell/WatchdogModel.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Sources/Versions/VersionProviding.h"
#include "Tests/Corvane/Browser/Window/SampleWindow.h"
#include "Tests/Support/TestFolder.h"

#include <QTest>
#include <QWidget>

#include <future>

namespace corvane::samples {
namespace {

/// Its restore ends when the test says so.
class SlowRestores final : public VersionProviding {
public:
    // Has to stay declared before finished_, whose initialiser takes the future from it.
    std::promise<void> finish;

    VersionSource source(const BrowseBackup&, bool) override { return {}; }
    std::optional<SnapshotDate> snapshotDate(const BrowseBackup&) override { return std::nullopt; }
    std::optional<std::string> cachedCopy(const std::string&, std::int64_t) override { return std::nullopt; }
    void releaseCopies(const std::set<std::string>&) override {}
    std::string read(const VersionReader::Request&, const VersionReader::CancellationTest&,
        const VersionReader::StageCallback&) override
    {
        throw std::runtime_error("no copies");
    }
    Restorer::Result restore(const std::string&, const BrowseBackup&, const std::string&, const std::string&,
        const VersionReader::CancellationTest&, const std::function<void(const Restorer::Stage&)>&) override
    {
        // Blocks the restore until the test sets the promise. The cancellation test is not
        // consulted, so cancelling does not end it.
        finished_.wait();
        return {};
    }

private:
    const std::future<void> finished_ = finish.get_future();
};

class BrowserController : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        // The variables are set before the application is created, so that it starts with them. As
        // statics they are made once, and the folder, made first, is destroyed after the variables
        // that point into it.
        static const TestFolder folder;
        static const TestVariable preferences("XDG_CONFIG_HOME", folder.path());
        static const TestVariable store("CORVANE_STORE_PATH", folder / "scratch.sqlite");
        static const TestVariable machine("CORVANE_SYSTEM_ROOT", folder / "machine");
        // Qt keeps referring to the argument count and array, so they must live as long as the
        // application, which is not deleted.
        static int count = 1;
        static char name[] = "test-browser-controller";
        static char* arguments[] = {name, nullptr};
        [[maybe_unused]] static auto* const application = new platform::ui::Application(count, arguments, "Quillmere");
    }

    BrowserController()
    {
        controller.makeModel = [] { return sampleModel(std::make_shared<FixtureBrowser>()); };
    }

    [[nodiscard]] static bool waitFor(const std::function<bool()>& condition)
    {
        // Processes events while it waits, and returns false after 60 seconds.
        return QTest::qWaitFor(condition, 60'000);
    }

    // Needs a shown window, because it swaps the provider in the controller's current model. The
    // caller ends the restore through the returned object.
    std::shared_ptr<SlowRestores> startRestore()
    {
        const auto versions = std::make_shared<SlowRestores>();
        controller.model()->versions = versions;
        controller.model()->restores.startRestore({home + "a.txt", BrowseBackup::forKey(1)}, "/nowhere", "a.txt");
        return versions;
    }

    const std::shared_ptr<WatchdogModel> watchdog = std::make_shared<WatchdogModel>();
    BrowserWindowController controller;
};

TEST_F(BrowserController, ReopensWhereItWasClosedEvenInTheMiddleOfALoad)
{
    controller.show(BrowserDestination::notBackedUpYet, watchdog);
    ASSERT_TRUE(waitFor([&] { return controller.model()->selection->has_value(); }));
    EXPECT_TRUE(watchdog->pendingCount.windowOpen);
    // A weak pointer, so that the test does not itself keep alive the model whose end it waits for
    // below.
    const std::weak_ptr<BrowserModel> first = controller.model();
    controller.model()->setSelection("pending|hidden");
    controller.model()->setExpanded("pending|hidden", true);
    // Starts a load and closes the window without waiting for it.
    controller.model()->reload(false);
    controller.window()->close();
    ASSERT_TRUE(waitFor([&] { return !controller.window(); }));
    EXPECT_TRUE(QTest::qWaitFor([&] { return first.expired(); }, 20'000));
    EXPECT_FALSE(watchdog->pendingCount.windowOpen);

    controller.show(std::nullopt, watchdog);
    const BrowserModel& model = *controller.model();
    // The hidden level is loaded only if the new model took over the expanded row as well as the
    // selection.
    ASSERT_TRUE(waitFor([&] { return *model.listing && (*model.listing)->groups.front().hidden.isLoaded; }));
    EXPECT_EQ(*model.selection, "pending|hidden");
    controller.show(BrowserDestination::health, watchdog);
    EXPECT_EQ(controller.model().get(), &model);
    EXPECT_TRUE(model.section->isHealth());
}

TEST_F(BrowserController, ARestoreOutlivesItsWindowAndTheNextWindowShowsTheResult)
{
    controller.show(BrowserDestination::health, watchdog);
    const auto versions = startRestore();
    controller.window()->close();
    // Lets the event loop run once, so that the tear-down has its chance while the restore is
    // still blocked.
    QTest::qWait(1); // the first attempt at the tear-down
    EXPECT_TRUE(controller.isRestoring());
    versions->finish.set_value();
    ASSERT_TRUE(waitFor([&] { return !controller.window(); }));

    controller.show(std::nullopt, watchdog);
    EXPECT_EQ(controller.model()->restores.restoreStates().size(), 1u);
}

TEST_F(BrowserController, AReopenedWindowIsNotTornDownWhileMinimised)
{
    controller.show(BrowserDestination::health, watchdog);
    // Holding the model keeps its address from being reused, so the comparison below cannot match
    // a new model by accident.
    const std::shared_ptr<BrowserModel> model = controller.model();
    controller.window()->close();
    // Follows the close without an event in between, so the tear-down is still to come when the
    // window is shown again.
    controller.show(std::nullopt, watchdog);
    controller.window()->widget()->showMinimized();
    ASSERT_TRUE(waitFor([&] { return !model->locations->empty(); }));
    EXPECT_EQ(controller.model(), model);
    EXPECT_TRUE(model->isActive);
}

} // namespace
} // namespace corvane::samples
