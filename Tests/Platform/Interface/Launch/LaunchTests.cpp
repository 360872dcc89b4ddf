/*
 * Starts a small probe program as separate processes and checks how they share one running
 * application and start the machine's services. Each probe appends its events to a log file in the
 * test's folder, the first line being its process ID, and the tests wait for lines to appear
 * there. Environment variables point the probes to the folder for programs, machine root and
 * preferences, and so must be set before a start. The services are shell scripts that leave a mark
 * file, so a start is seen by the mark and a further start by removing it first.
 */
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Services/Installation.h"
#include "Platform/Services/LoginItem.h"
#include "Platform/Services/MachineServices.h"
#include "Tests/Platform/Services/PracticeBus.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <sys/stat.h>
#include <thread>

using namespace platform;
using testing::_;
using testing::ElementsAre;

namespace {

// Tries up to 3000 times with 10 ms between, so it gives up after 30 seconds at the earliest. The
// last call catches what came true during the final sleep.
bool eventually(const std::function<bool()>& isDone)
{
    for (int tries = 0; tries < 3000 && !isDone(); ++tries)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return isDone();
}

/// Starts the probe on a machine whose services are scripts that only leave a mark.
class Launch : public testing::Test {
protected:
    // The members are initialised before this body runs, so the folder is there. Mode 0755 lets
    // the scripts be executed, and "$0.started" puts the mark beside the script.
    Launch()
    {
        for (const char* service : {"fseventsd", "backupd"})
            files::writeQuickly(folder / service, "#!/bin/sh\n: >\"$0.started\"\n", 0755);
    }
    ~Launch() override
    {
        // Ends probes that a test left running, while the folder and the variables still exist.
        // One that has logged "will quit" is skipped, as its process ID may belong to another
        // process by now.
        for (const std::string& name : files::contents(folder.path()))
            if (name.ends_with(".log") && !hasLogged(name, "will quit"))
                end(name, SIGTERM);
    }

    std::vector<std::string> lines(const std::string& log) const
    {
        return files::exists(folder / log) ? split(trimmed(files::read(folder / log)), '\n')
                                           : std::vector<std::string>();
    }
    bool hasLogged(const std::string& log, const std::string& line) const
    {
        // Compares whole lines, not parts of them.
        return std::ranges::count(lines(log), line) > 0;
    }

    void start(const std::string& log, const std::string& instance, const std::string& argument = "")
    {
        launchProgram(probe, {folder / log, instance, argument});
    }
    void startAndWait(const std::string& log, const std::string& instance, const std::string& argument = "")
    {
        start(log, instance, argument);
        // A failed ASSERT leaves only this helper, not the test that called it.
        ASSERT_TRUE(eventually([&] { return hasLogged(log, "launched"); })) << log;
    }
    /// Returns the settings' file.
    static std::string setUpTimeMachine()
    {
        const std::string settings = machine::path(machine::timeMachinePreferences);
        files::createFolders(paths::parent(settings));
        files::writeQuickly(settings, "<plist><dict><key>Destinations</key><array><dict/></array></dict></plist>");
        return settings;
    }
    void end(const std::string& log, int signal)
    {
        ::kill(std::stoi(lines(log).at(0)), signal);
        EXPECT_TRUE(eventually([&] { return hasLogged(log, "will quit"); })) << log;
    }

    // Members are initialised in this order: the probe's path is looked up before CORVANE_PROGRAMS
    // names the folder, which holds only the service scripts, and the folder exists before the
    // variables that use its path.
    const std::string probe = installation::program("launch-probe");
    const TestFolder folder;
    const TestVariable programs{"CORVANE_PROGRAMS", folder.path()};
    const TestVariable root{"CORVANE_SYSTEM_ROOT", folder / "machine"};
    const TestVariable preferences{"XDG_CONFIG_HOME", folder.path()};
    const PracticeBus bus{{}, {}};
};

// Each later start exits with 0 and passes its argument on: a URL is opened, no argument means
// "reopen", and the login item's argument leaves no line at all. The URL of the first start comes
// before "launched". The second log stays empty because the probe opens its log only once it is
// the running application.
TEST_F(Launch, ASecondStartHandsOverAndExits)
{
    startAndWait("first.log", "", "quillmere://open/glance");
    for (const char* argument : {"quillmere://open/health", "", loginitem::argument})
        EXPECT_EQ(launchProgram(probe, {folder / "second.log", "", argument}, 60), 0);
    // The probe answers shouldQuit with cancel, yet a signal must still end it.
    end("first.log", SIGHUP);
    EXPECT_THAT(lines("first.log"),
        ElementsAre(_, "quillmere://open/glance", "launched", "quillmere://open/health", "reopen", "will quit"));
    EXPECT_THAT(lines("second.log"), ElementsAre());
}

// Either process may win. Both append to one log, so a second process ID or "launched" would show
// that both ran.
TEST_F(Launch, OfTwoStartsAtOnceOneRuns)
{
    start("both.log", "");
    start("both.log", "");
    EXPECT_TRUE(eventually([&] { return hasLogged("both.log", "reopen"); }));
    EXPECT_THAT(lines("both.log"), ElementsAre(_, "launched", "reopen"));
}

TEST_F(Launch, OtherStoresAndMachinesAndSessionsWithoutABusRunAlone)
{
    startAndWait("first.log", "");
    startAndWait("scratch.log", "/tmp/scratch.sqlite");
    {
        // The block ends this variable's life before the next start.
        const TestVariable otherRoot("CORVANE_SYSTEM_ROOT", folder / "other machine");
        startAndWait("machine.log", "");
    }
    const TestVariable noBus("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere");
    startAndWait("alone.log", "");
    // None of the other starts may have handed over to the first one, which would have added a
    // "reopen".
    EXPECT_THAT(lines("first.log"), ElementsAre(_, "launched"));
}

TEST_F(Launch, StartsTheMachinesServices)
{
    setUpTimeMachine();
    startAndWait("first.log", "");
    EXPECT_TRUE(eventually(
        [&] { return files::exists(folder / "fseventsd.started") && files::exists(folder / "backupd.started"); }));
}

// The probe asks for the current event ID while quitting, which would start the event service. The
// mark of its first start is removed beforehand, so a mark found afterwards could only come from a
// new one.
TEST_F(Launch, StartsNoServiceOnceItIsToldToEnd)
{
    const std::string mark = folder / "fseventsd.started";
    startAndWait("first.log", "");
    ASSERT_TRUE(eventually([&] { return files::exists(mark); }));
    files::remove(mark);
    end("first.log", SIGTERM);
    EXPECT_FALSE(files::exists(mark));
}

TEST_F(Launch, KeepsTheSchedulerRunningAndMakesADeletedMachineAnew)
{
    const std::string settings = setUpTimeMachine();
    const std::string mark = folder / "backupd.started";
    const MachineServices services(0.2);
    // The script ends at once, so the second round passes only if the scheduler was started again.
    for (int start = 0; start < 2; ++start) {
        EXPECT_TRUE(eventually([&] { return files::exists(mark); }));
        files::remove(mark);
    }
    ::chmod(machine::root().c_str(), 0700); // else only root can remove it
    files::remove(machine::root());
    EXPECT_TRUE(eventually([&] { return files::exists(settings); }));
}

} // namespace
