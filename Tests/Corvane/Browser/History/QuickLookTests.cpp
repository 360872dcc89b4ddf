/*
 * Checks which keys the Quick Look controller handles and how the shared preview panel follows
 * when the items or their owner change. The view passes its keys to the controller, which moves or
 * closes the panel. A real application and a key window are needed, so an environment creates the
 * application before the tests run.
 */
#include "Corvane/Browser/History/QuickLookController.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"

#include <gtest/gtest.h>

#include <QTest>

using namespace corvane;
using namespace platform::ui;

namespace {

/// Windows need the application, and it has to be there before any test of this program shows a view.
class WithApplication : public testing::Environment {
    void SetUp() override
    {
        // Static, like the application itself, so that the arguments outlive this method.
        static int count = 1;
        static char name[] = "test-history";
        static char* arguments[] = {name, nullptr};
        [[maybe_unused]] static auto* const application = new Application(count, arguments, "Quillmere");
    }
};
// Runs before main, in time for the registration; GoogleTest then owns the environment and deletes
// it.
[[maybe_unused]] const auto* const withApplication = testing::AddGlobalTestEnvironment(new WithApplication);

TEST(QuickLook, ThePanelFollowsTheKeysAndTheOwnerOfTheItems)
{
    QuickLookController controller;
    const auto hasKeys = Binding<bool>::constant(true);
    Shown view(Text("x") | quickLookKeys(controller) | focused(hasKeys));
    Window window(Text("x"), {});
    PreviewPanel::setController(window, &controller);
    window.show();
    ASSERT_TRUE(QTest::qWaitFor([&] { return window.isKey(); }, 30'000));
    EXPECT_FALSE(view.type({Key::space})) << "without items";

    const QuickLookItem a{"/a", "A"}, b{"/b", "B"}, c{"/c", "C"};
    const auto former = QuickLookController::makeOwner();
    const auto owner = QuickLookController::makeOwner();
    controller.setItems({a, b}, former);
    // Without an open panel these keys are left for others to handle.
    EXPECT_FALSE(view.type({Key::right}) || view.type({Key::escape}));
    EXPECT_TRUE(view.type({Key::space}));
    PreviewPanel& panel = PreviewPanel::shared();
    EXPECT_TRUE(panel.isVisible());
    // The second press is handled too, but the index stays at 1, the last of two items.
    EXPECT_TRUE(view.type({Key::right}) && view.type({Key::right}));
    EXPECT_EQ(panel.currentIndex(), 1);

    // b was picked with the keys and is missing here, so the index stays at 1. When {b, c} brings
    // it back, the panel goes to b at 0.
    controller.setItems({a, c}, owner);
    EXPECT_EQ(panel.currentIndex(), 1);
    controller.setItems({b, c}, owner);
    EXPECT_EQ(panel.currentIndex(), 0);
    // `former` lost the items to `owner`, so its release must not close the panel.
    controller.releaseOwner(former);
    EXPECT_TRUE(panel.isVisible());
    EXPECT_TRUE(controller.handlePreviewKey(panel, {Key::space}));
    EXPECT_FALSE(panel.isVisible());

    // Beyond the end, 7 becomes 1, the last index.
    controller.show(7);
    EXPECT_EQ(panel.currentIndex(), 1);
    controller.releaseOwner(owner);
    EXPECT_FALSE(panel.isVisible());
    // The panel is shared and outlives this local controller, so it must not keep it as its
    // source.
    controller.detach();
    EXPECT_EQ(panel.source(), nullptr);
}

} // namespace
