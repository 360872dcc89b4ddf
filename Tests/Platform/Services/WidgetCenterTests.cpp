/*
 * Checks that reload requests reach the one living host in the order they were sent, that a second
 * host is refused meanwhile, and that a leftover file does not keep a new host from starting.
 */
#include "Platform/Services/WidgetCenter.h"

#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>

using namespace platform;

TEST(WidgetCenter, TellsTheOneHost)
{
    const TestFolder folder;
    const TestVariable runtime("XDG_RUNTIME_DIR", folder.path());
    // Sent before there is a host, it must neither fail nor turn up in the first next() below.
    widgetCenter::reloadTimelines("nobody listens");
    {
        const widgetCenter::Requests host;
        EXPECT_THROW(widgetCenter::Requests(), SystemError) << "there is one already";
        EXPECT_EQ(host.next(), std::nullopt);
        widgetCenter::reloadTimelines("one");
        widgetCenter::reloadTimelines("two");
        EXPECT_EQ(host.next(), "one");
        EXPECT_EQ(host.next(), "two");
        EXPECT_EQ(host.next(), std::nullopt);
    }
    files::writeAtomically(folder / "quillmere-widgets", ""); // left by a host that was killed
    const widgetCenter::Requests next;
    widgetCenter::reloadTimelines("three");
    EXPECT_EQ(next.next(), "three");
}
