/*
 * Tests idle sleep prevention, sleep notices and notifications against D-Bus services that the
 * tests play themselves on a practice bus. The played login manager hands out one end of a pipe
 * for each lock and keeps the other, so a lock that was let go shows as a pipe that has hung up.
 * Bus handlers and test bodies wait for each other through semaphores with a time limit. One test
 * points both bus addresses at nothing, to check that the services then merely report failure.
 */
#include "Platform/Services/IdleSleep.h"
#include "Platform/Services/LoginManager.h"
#include "Platform/Services/Notifications.h"
#include "Platform/Services/SleepNotices.h"
#include "Platform/Threads/Semaphore.h"
#include "Platform/Threads/SerialQueue.h"
#include "Tests/Platform/Services/PracticeBus.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <poll.h>
#include <unistd.h>

using namespace platform;
using testing::ElementsAre;

namespace {

// Seconds allowed for something that is expected to happen; a passing test goes on as soon as it
// does.
constexpr double patience = 10;

/// Plays the system's login manager. A lock is held as long as the other end of its pipe is open.
class LoginManager {
public:
    struct Lock {
        std::string what;
        std::string mode;
        Descriptor end;

        bool isHeld(int milliseconds = 0) const
        {
            // No events are requested because a hang-up is reported regardless. It comes when the
            // last copy of the writing end is closed, so a result of 0, the timeout, means that
            // the lock is held for the whole time given.
            pollfd waited{end.get(), 0, 0};
            return ::poll(&waited, 1, milliseconds) == 0;
        }
    };

    void signal(const char* name, bool value) { bus_.emit(loginmanager::object, loginmanager::interface, name, value); }

    const Lock& nextLock()
    {
        EXPECT_TRUE(taken_.wait(Deadline::after(patience)));
        const std::lock_guard guard(lock_);
        // The reference stays valid after the guard is gone: locks are never removed, and the
        // vector holds pointers, so its growth doesn't move them.
        return *locks_.back();
    }

private:
    int inhibit(sd_bus_message* call)
    {
        const char* what = "";
        const char* who = "";
        const char* why = "";
        const char* mode = "";
        ::sd_bus_message_read(call, "ssss", &what, &who, &why, &mode);
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0)
            return -1;
        // Closed when this method returns. The reply carries a duplicate, so from then on only the
        // receiver's copy keeps the pipe open.
        const Descriptor given(ends[1]);
        {
            const std::lock_guard guard(lock_);
            locks_.push_back(std::make_unique<Lock>(Lock{what, mode, Descriptor(ends[0])}));
        }
        const int result = ::sd_bus_reply_method_return(call, "h", given.get());
        taken_.signal();
        return result;
    }

    std::mutex lock_;
    std::vector<std::unique_ptr<Lock>> locks_;
    Semaphore taken_{0};
    // Declared last, so that it is created after the members its handler uses and destroyed before
    // them.
    PracticeBus bus_{{loginmanager::service}, {{"Inhibit", [this](sd_bus_message* call) { return inhibit(call); }}}};
};

TEST(IdleSleep, IsPreventedAsLongAsTheDescriptorIsOpen)
{
    LoginManager manager;
    Descriptor held = preventIdleSleep("test");
    ASSERT_TRUE(held);
    const LoginManager::Lock& lock = manager.nextLock();
    EXPECT_EQ(lock.what + " " + lock.mode, "idle block");
    EXPECT_TRUE(lock.isHeld(50));
    held.close();
    EXPECT_FALSE(lock.isHeld(10000));
}

TEST(SleepNotices, TellOfWakingUpAndOfPoweringOff)
{
    LoginManager manager;
    SerialQueue queue("test");
    Semaphore woken(0);
    Semaphore poweringOff(0);
    Semaphore mayEnd(0);
    const SleepNotices notices(queue, {.didWake = [&] { woken.signal(); },
                                          .willPowerOff =
                                              [&] {
                                                  poweringOff.signal();
                                                  mayEnd.wait(Deadline::after(patience));
                                              }});
    ASSERT_TRUE(notices.isWatching());
    const LoginManager::Lock& delay = manager.nextLock();
    EXPECT_EQ(delay.what + " " + delay.mode, "shutdown delay");

    // The signal carries true before sleep and false after it. The short wait shows that going to
    // sleep is not taken for waking up.
    manager.signal("PrepareForSleep", true);
    EXPECT_FALSE(woken.wait(Deadline::after(0.1)));
    manager.signal("PrepareForSleep", false);
    EXPECT_TRUE(woken.wait(Deadline::after(patience)));

    manager.signal("PrepareForShutdown", true);
    EXPECT_TRUE(poweringOff.wait(Deadline::after(patience)));
    // The handler is still blocked on mayEnd here, and the lock may be released only after it has
    // returned.
    EXPECT_TRUE(delay.isHeld(50)) << "the machine waits for the handler";
    mayEnd.signal();
    EXPECT_FALSE(delay.isHeld(10000));
}

TEST(SystemServices, AreMissedWithoutHarm)
{
    const TestVariable system("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nowhere");
    const TestVariable user("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere");
    SerialQueue queue("test");
    EXPECT_FALSE(SleepNotices(queue, {}).isWatching());
    EXPECT_FALSE(preventIdleSleep("test"));
    NotificationCenter().post("title", "body");
}

TEST(Notifications, ShowTextsAsTheyAre)
{
    std::mutex lock;
    std::vector<std::string> shown;
    const auto capabilities = [](sd_bus_message* call) {
        return ::sd_bus_reply_method_return(call, "as", 2, "body", "body-markup");
    };
    const auto notify = [&](sd_bus_message* call) {
        const char* application = nullptr;
        const char* icon = nullptr;
        const char* title = nullptr;
        const char* body = nullptr;
        // Starts as 1 so that the 0 expected below proves it was read from the message.
        unsigned replaced = 1;
        ::sd_bus_message_read(call, "susss", &application, &replaced, &icon, &title, &body);
        {
            const std::lock_guard guard(lock);
            shown = {title, body, std::to_string(replaced)};
        }
        return ::sd_bus_reply_method_return(call, "u", 7);
    };
    PracticeBus bus({"org.freedesktop.Notifications"}, {{"GetCapabilities", capabilities}, {"Notify", notify}});
    NotificationCenter().post("A & B", "Disk <b>x</b>\xff");
    const std::lock_guard guard(lock);
    // The service announced body-markup, so the body is escaped while the title is not. The stray
    // byte, which is not valid UTF-8, becomes the replacement character U+FFFD.
    EXPECT_THAT(shown, ElementsAre("A & B", "Disk &lt;b&gt;x&lt;/b&gt;\xef\xbf\xbd", "0"));
}

TEST(Notifications, AreKeptUntilAServiceTakesThem)
{
    std::vector<std::string> titles;
    Semaphore delivered;
    // The first three Notify calls fail, and GetCapabilities always does. Both notifications must
    // still arrive, in the order they were posted.
    int refusals = 3;
    const auto refuse = [](sd_bus_message* call) {
        return ::sd_bus_reply_method_errorf(call, SD_BUS_ERROR_SERVICE_UNKNOWN, "not yet");
    };
    const auto notify = [&](sd_bus_message* call) {
        if (refusals-- > 0)
            return refuse(call);
        const char* title = nullptr;
        ::sd_bus_message_skip(call, "sus");
        ::sd_bus_message_read(call, "s", &title);
        titles.emplace_back(title);
        delivered.signal();
        return ::sd_bus_reply_method_return(call, "u", 7);
    };
    {
        // Lives in an inner block so that the center and then the bus are gone before the titles
        // are read without a lock.
        PracticeBus bus({"org.freedesktop.Notifications"}, {{"GetCapabilities", refuse}, {"Notify", notify}});
        NotificationCenter center(0.01);
        center.post("first", "");
        center.post("second", "");
        EXPECT_TRUE(delivered.wait(Deadline::after(patience)) && delivered.wait(Deadline::after(patience)));
    }
    EXPECT_THAT(titles, ElementsAre("first", "second"));
}

} // namespace
