/*
 * Starts the built application as a child process against a practice machine and judges it from
 * outside, by the files, settings and locks it leaves. The fixture sets up the machine and the
 * environment first, since the child receives its environment when it is spawned. A test then
 * starts the application, waits until a file or the widget snapshot shows progress, and mostly
 * ends it with SIGTERM before checking what remains.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Language/Bundle.h"
#include "Platform/Language/Defaults.h"
#include "Sources/Base/FileLock.h"
#include "Sources/Base/StoreLocation.h"
#include "Tests/Support/TestFolder.h"
#include "WidgetModel/WidgetShared.h"
#include "WidgetModel/WidgetSnapshot.h"

#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <thread>

using namespace corvane;
using namespace platform;
using namespace std::chrono_literals;

// The real program on a practice machine, without a display and without a session bus.

namespace {

// Polls every 20 ms for up to 60 seconds. The condition is asked before the deadline is looked at,
// so it runs at least once, and it may have side effects, as the one with waitpid does.
bool eventually(const std::function<bool()>& isTrue)
{
    const auto deadline = std::chrono::steady_clock::now() + 60s;
    while (!isTrue()) {
        if (std::chrono::steady_clock::now() > deadline)
            return false;
        std::this_thread::sleep_for(20ms);
    }
    return true;
}

// Owns one child process. A pid_ of 0 means that there is no child left to end or to wait for.
class RunningApplication {
public:
    explicit RunningApplication(std::vector<std::string> arguments = {})
    {
        // The path of the program becomes argument 0, as programs expect. The variable
        // CORVANE_PROGRAMS must name the folder that holds it.
        arguments.insert(arguments.begin(), paths::append(std::getenv("CORVANE_PROGRAMS"), "Quillmere"));
        std::vector<char*> pointers;
        // The pointers lead into the strings of arguments, which must not change or move until the
        // spawn is done.
        for (std::string& argument : arguments)
            pointers.push_back(argument.data());
        // posix_spawn finds the end of the argument list by this null pointer.
        pointers.push_back(nullptr);
        // posix_spawn returns the error number and does not report it through errno. Passing
        // environ hands the test's variables to the child.
        if (const int error = ::posix_spawn(&pid_, pointers[0], nullptr, nullptr, pointers.data(), environ))
            throw SystemError(error, "cannot start the application");
    }
    ~RunningApplication()
    {
        // The test for pid_ > 0 matters: kill with 0 would signal the whole process group, the
        // test included. Waiting afterwards removes the zombie.
        if (pid_ > 0 && ::kill(pid_, SIGKILL) == 0)
            ::waitpid(pid_, nullptr, 0);
    }

    /// Whether it ends with the exit code 0.
    bool quitsInOrder()
    {
        // The start value -1 makes a child that does not end in time count as a failure, since
        // waitpid then writes no status.
        int status = -1;
        ::kill(pid_, SIGTERM);
        // With WNOHANG waitpid returns 0 while the child runs and its pid once it has ended. After
        // that the number may be reused, so it is cleared to keep the destructor from killing
        // another process.
        if (eventually([&] { return ::waitpid(pid_, &status, WNOHANG) == pid_; }))
            pid_ = 0;
        // A wait status of 0 means both an exit code of 0 and no death by a signal.
        return status == 0;
    }

private:
    pid_t pid_ = 0;
};

// The members live longer than an application started in a test body, so the child is gone before
// the machine and the variables are taken down.
class Program : public testing::Test {
protected:
    static std::optional<WidgetSnapshot> snapshot() { return WidgetSnapshot::load(WidgetShared::groupFolder()); }

    static bool widgetSays(const std::string& headline)
    {
        // A snapshot marked as quit is passed over, so the last words of an earlier run cannot
        // satisfy the wait.
        return eventually([&] {
            const std::optional<WidgetSnapshot> shown = snapshot();
            return shown && !shown->quit && shown->entries.at(0).content.headline == headline;
        });
    }

    bool opensAtLogin() const
    {
        return files::exists(machine.path(".config/autostart/app.quillmere.Quillmere.desktop"));
    }

    PracticeMachine machine{{.recordsEvents = true}};
    TestVariable noBus{"DBUS_SESSION_BUS_ADDRESS", "unix:path=/nonexistent"};
    TestVariable noDisplay{"QT_QPA_PLATFORM", "offscreen"};
    // The tests compare headlines in English, so the language must not depend on the computer they
    // run on.
    TestVariable english{"LANGUAGE", "en"};
    /// While this lives, the build folder counts as an installation.
    std::optional<TestVariable> installed{
        std::in_place, "XDG_DATA_DIRS", paths::parent(paths::standardized(resourcesFolder()))};
};

TEST_F(Program, TellsTheWidgetHowTheBackupsStandAndQuitsInOrder)
{
    machine.addDisk("Studio");
    machine.write("Documents/a.txt", "one");
    machine.backUp({.at = Time::now() - 600});

    RunningApplication application;
    ASSERT_TRUE(widgetSays("Backed up"));
    ASSERT_TRUE(application.quitsInOrder());

    EXPECT_TRUE(snapshot().value().quit);
    // Taking the lock succeeds only if the application has let go of it.
    EXPECT_TRUE(FileLock(StoreLocation::recorderLockURL(StoreLocation::defaultStore())).lock());
}

TEST_F(Program, ANewMachineHasNoBackupDiskAndOpensTheApplicationAtLoginOnceItIsInstalled)
{
    {
        // Replaces the fixture's value for the first run only. That run must not register the
        // login item, and the second, which finds itself installed, must make up for it.
        const TestVariable notInstalled("XDG_DATA_DIRS", "/nonexistent");
        RunningApplication first;
        ASSERT_TRUE(widgetSays("No backup disk set up"));
        ASSERT_TRUE(first.quitsInOrder());
        EXPECT_FALSE(opensAtLogin());
    }
    const RunningApplication second;
    EXPECT_TRUE(eventually([&] { return opensAtLogin(); }));
}

TEST_F(Program, AScratchStoreLeavesNothingOfTheUsersBehind)
{
    RunningApplication application({"--store-path", machine.path("Scratch/store.sqlite"), "quillmere://open/nowhere"});
    // Waits for a file beside the scratch store, as proof that the application has really worked;
    // otherwise the checks for absence below would pass too easily.
    ASSERT_TRUE(eventually([&] { return files::exists(machine.path("Scratch/backup-log.json")); }));
    ASSERT_TRUE(application.quitsInOrder());

    EXPECT_FALSE(snapshot());
    EXPECT_FALSE(files::exists(StoreLocation::defaultStore()));
    EXPECT_FALSE(opensAtLogin());
    EXPECT_FALSE(Defaults::standard().value("didOpenWindowOnFirstStart"));
    EXPECT_FALSE(Defaults::standard().value("Window Frame CorvaneBrowser"));
}

TEST_F(Program, AHangingToolDoesNotHoldUpTheQuit)
{
    const std::string called = machine.path("called");
    machine.replaceProgram(machine::tmutil, "touch '" + called + "'; while [ -e '" + called + "' ]; do sleep 1; done");
    RunningApplication application;
    ASSERT_TRUE(eventually([&] { return files::exists(called); }));
    EXPECT_TRUE(application.quitsInOrder());
    EXPECT_TRUE(snapshot().value().quit);
}

} // namespace
