/*
 * Checks what the services tell about the system, its power, its network and its processes, and
 * what they write into desktop entries. Tests of system facts lay out a few files as /proc, /sys
 * or /usr would have them in a temporary folder and pass that folder as the root, while others ask
 * the running system. The process test starts a real copy of sleep. The desktop entry tests
 * compare the written text exactly, as the Exec key has quoting rules of its own.
 */
#include "Platform/Foundation/Text.h"
#include "Platform/Services/BootSession.h"
#include "Platform/Services/DesktopEntry.h"
#include "Platform/Services/LoginItem.h"
#include "Platform/Services/NetworkPath.h"
#include "Platform/Services/PowerSource.h"
#include "Platform/Services/Processes.h"
#include "Platform/Services/SystemInfo.h"
#include "Platform/Threads/Semaphore.h"
#include "Tests/Support/TestFolder.h"

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace platform;

namespace {

void write(const std::string& file, const std::string& text)
{
    files::createFolders(paths::parent(file));
    files::writeAtomically(file, text);
}

TEST(SystemInfo, ReportsWhatTheSystemTells)
{
    const TestFolder root;
    // The folder is still empty, so this is the name used when there is no os-release file.
    EXPECT_EQ(SystemInfo::current(root.path()).name, "Linux");
    // Values come with and without quotes, NAME must win over PRETTY_NAME, and the missing build
    // line has to give no value instead of an empty one.
    write(root / "usr/lib/os-release", "PRETTY_NAME=\"Pretty 7\"\nNAME=\"Some Linux\"\nVERSION_ID=7.1\n");
    // Device tree strings end with a NUL byte. The length of 8 puts it into the file after the
    // seven characters, and the reader has to drop it.
    write(root / "sys/firmware/devicetree/base/model", std::string("Board 4\0", 8));
    const SystemInfo info = SystemInfo::current(root.path());
    EXPECT_EQ(info.name, "Some Linux");
    EXPECT_EQ(info.version, "7.1");
    EXPECT_EQ(info.build, std::nullopt);
    EXPECT_EQ(info.model, "Board 4");
}

TEST(PowerSource, IsToldFromTheSuppliesThereAre)
{
    struct Supply {
        std::string type;
        std::string state; // "online" of mains, "status" of batteries
        // "Device" marks the battery of an accessory, which says nothing about what powers the
        // computer.
        std::string scope = "System";
    };
    struct Case {
        const char* what;
        std::vector<Supply> supplies;
        PowerSource expected;
    };
    const Case cases[] = {
        {"a desktop computer", {}, PowerSource::mains},
        {"plugged in", {{"Mains", "1"}, {"Battery", "Charging"}}, PowerSource::mains},
        {"on battery", {{"Mains", "0"}, {"Battery", "Discharging"}}, PowerSource::battery},
        {"charged by a cable of another kind", {{"USB", "1"}, {"Battery", "Discharging"}}, PowerSource::mains},
        {"kept at its limit", {{"Mains", "0"}, {"Battery", "Not charging"}}, PowerSource::mains},
        {"with a cordless mouse", {{"Battery", "Discharging", "Device"}}, PowerSource::mains},
    };
    for (const Case& example : cases) {
        const TestFolder folder;
        int number = 0;
        for (const Supply& supply : example.supplies) {
            // Plain numbers as names make sure that the kind of supply is taken from its type file
            // and not from its folder's name.
            const std::string place = folder / std::to_string(number++);
            write(place + "/type", supply.type + "\n");
            write(place + "/scope", supply.scope + "\n");
            write(place + (supply.type == "Battery" ? "/status" : "/online"), supply.state + "\n");
        }
        EXPECT_EQ(providingPowerSource(folder.path()), example.expected) << example.what;
    }
    EXPECT_EQ(providingPowerSource("/nowhere"), PowerSource::mains);
}

TEST(NetworkPath, NeedsADefaultRouteOverAConnectionThatIsUp)
{
    const std::string head = "Iface\tDestination\tGateway \tFlags\tRefCnt\tUse\tMetric\tMask\t\tMTU\tWindow\tIRTT\n";
    // Numbers are hexadecimal. A default route has destination and mask 0, as the next line has;
    // in the flags, 1 stands for up and 2 for a gateway, so 0003 is both.
    const std::string local = "eth0\t000200C0\t00000000\t0001\t0\t0\t0\t00FFFFFF\t0\t0\t0\n";
    const std::string everywhere = "eth0\t00000000\t010200C0\t0003\t0\t0\t0\t00000000\t0\t0\t0\n";
    const std::string zeros(32, '0');
    // The cases append flags and interface: 00000003 is up and through a gateway, while 00200200
    // holds the reject bit 0200 and lacks the one for up.
    const std::string sixth = concat(zeros, " 00 ", zeros, " 00 ", zeros, " 00000400 00000002 00000000 ");
    struct Case {
        const char* what;
        std::string routes;
        std::string sixthRoutes;
        std::string state;
        bool expected;
    };
    const Case cases[] = {
        {"connected", head + local + everywhere, "", "up", true},
        {"no way out", head + local, "", "up", false},
        {"unplugged", head + local + everywhere, "", "down", false},
        {"only the newer protocol", head, sixth + "00000003     eth0\n", "up", true},
        {"refused", head, sixth + "00200200       lo\n", "up", false},
    };
    for (const Case& example : cases) {
        const TestFolder system;
        write(system / "proc/net/route", example.routes);
        write(system / "proc/net/ipv6_route", example.sixthRoutes);
        write(system / "sys/class/net/eth0/operstate", example.state + "\n");
        EXPECT_EQ(isNetworkAvailable(system.path()), example.expected) << example.what;
    }
}

TEST(NetworkPath, TellsHowThingsAreAtFirst)
{
    Semaphore told(0);
    bool answer = false;
    // The handler must be called once without any change in the network. Declared after the
    // semaphore and the answer, the watcher is destroyed before them.
    const NetworkPath path([&](bool isAvailable) {
        answer = isAvailable;
        told.signal();
    });
    ASSERT_TRUE(told.wait(Deadline::after(10)));
    EXPECT_EQ(answer, isNetworkAvailable());
}

TEST(BootSession, CountsOnwards)
{
    const double before = awakeTime();
    EXPECT_GT(before, 0);
    EXPECT_GE(awakeTime(), before);
    // The length of a UUID as text: 32 hexadecimal digits and 4 hyphens.
    EXPECT_EQ(bootSessionID().value().size(), 36u);
    EXPECT_EQ(bootSessionID(), bootSessionID());
}

/// A program that does nothing until it is told to end.
class Sleeper {
public:
    explicit Sleeper(const std::string& program) : id(::fork())
    {
        // The child leaves through _exit if the program can't be run, so it never goes on with the
        // tests or runs the exit handlers it inherited.
        if (id == 0) {
            ::execl(program.c_str(), "sleep", "60", nullptr);
            ::_exit(127);
        }
    }
    // Until waitpid has collected the child its number can't be given to another process, so the
    // kill is harmless even if the child has already ended.
    ~Sleeper()
    {
        ::kill(id, SIGKILL);
        ::waitpid(id, nullptr, 0);
    }
    // Between fork and execl the child still shows the test's own executable, so this polls until
    // the expected one appears, for about 10 seconds at most.
    std::optional<RunningProcess> process(const std::string& program) const
    {
        for (int tries = 0; tries < 1000; ++tries) {
            const std::optional<RunningProcess> found = runningProcess(id);
            if (found && found->executable == program)
                return found;
            ::usleep(10'000);
        }
        return std::nullopt;
    }
    const pid_t id;
};

TEST(Processes, AreKnownAndEndedEvenIfTheirFileWasReplaced)
{
    const TestFolder folder;
    // The kernel puts the name in parentheses in /proc's stat line, so a name with parentheses and
    // a space upsets a reader that stops at the first closing one.
    const std::string program = folder / "a) (program";
    std::filesystem::copy("/bin/sleep", program);
    const Sleeper sleeper(program);
    const std::optional<RunningProcess> process = sleeper.process(program);
    ASSERT_TRUE(process);
    // The kernel now adds " (deleted)" to the link to the executable, yet the process must compare
    // equal to what was found before.
    files::remove(program);
    EXPECT_EQ(runningProcess(sleeper.id), process);

    const std::vector<RunningProcess> all = ownProcesses();
    EXPECT_EQ(std::count(all.begin(), all.end(), *process), 1);
    EXPECT_NEAR(process->started.seconds, Time::now().seconds, 30);
    EXPECT_LE(runningProcess(::getpid())->started, process->started);

    // The same number with a start 100 seconds earlier stands for a process that ended and whose
    // number was reused. It must be reported as gone, and the present owner left running.
    RunningProcess earlier = *process; // had the number before
    earlier.started = earlier.started - 100;
    EXPECT_EQ(terminate(earlier), ESRCH);
    EXPECT_TRUE(isRunning(*process));
    EXPECT_EQ(terminate(*process), 0);
    siginfo_t ended;
    // WNOWAIT leaves the child uncollected, so the next check sees it in that state and the
    // destructor can still collect it.
    EXPECT_EQ(::waitid(P_PID, static_cast<id_t>(sleeper.id), &ended, WEXITED | WNOWAIT), 0);
    EXPECT_FALSE(isRunning(*process)) << "though nobody has asked for its exit code yet";
    // To kill, 0 means the caller's own process group and -1 every process it may signal, so
    // neither may get that far.
    for (const pid_t none : {0, -1})
        EXPECT_NE(terminate({.id = none}), 0);
}

TEST(LoginItem, IsSwitchedOnAndOff)
{
    const TestFolder folder;
    const TestVariable preferences("XDG_CONFIG_HOME", folder.path());
    write(folder / "a \"$100%\" program", "");
    const loginitem::Item item{"app.example.Test", "Test", folder / "a \"$100%\" program"};
    const std::string file = folder / "autostart/app.example.Test.desktop";

    EXPECT_EQ(loginitem::status(item), loginitem::Status::notRegistered);
    loginitem::enable(item);
    EXPECT_EQ(loginitem::status(item), loginitem::Status::enabled);
    // Two rules apply in turn: quoting puts a backslash before the quotation mark and the dollar
    // sign, then the file format doubles each backslash. A percent sign is doubled because a
    // single one starts a field code.
    EXPECT_THAT(files::read(file), testing::HasSubstr(R"(/a \\"\\$100%%\\" program" --opened-at-login)"
                                                      "\n"));
    write(file, files::read(file) + "Hidden=true\n");
    EXPECT_EQ(loginitem::status(item), loginitem::Status::requiresApproval);
    loginitem::enable(item);
    // The entry is still there but its program is not, which is told apart from not being
    // registered.
    files::remove(item.program);
    EXPECT_EQ(loginitem::status(item), loginitem::Status::notFound);
    loginitem::disable(item);
    EXPECT_EQ(loginitem::status(item), loginitem::Status::notRegistered);
}

TEST(DesktopEntry, FollowsAProgramThatHasMoved)
{
    const TestFolder folder;
    const std::string program = folder / "new 5%/quillmere/Quillmere";
    write(program, "");
    write(folder / "another $5%/quillmere/Quillmere", "");
    const std::string now = folder / "new 5%%/quillmere/Quillmere";
    const std::string another = "\"" + folder.path() + R"(/another \\$5%%/quillmere/Quillmere")";
    // An old path is replaced if it ends in the same folder and file name as the program and no
    // longer exists. It stays if the file is there, if the shell would have to expand $HOME or ~
    // first, or if just part of the ending matches. Arguments and surrounding quotes are kept.
    const struct {
        std::string command;
        std::string expected;
    } cases[] = {
        {R"("/old/quillmere/Quillmere" --opened-at-login)", "\"" + now + "\" --opened-at-login"},
        {R"("/home/Ann (old)/quillmere/Quillmere" %U)", "\"" + now + "\" %U"},
        {"env A=/b /old/quillmere/Quillmere", "env A=/b \"" + now + "\""},
        {R"(sh -c "/bin/sleep 9; exec \\"/old/quillmere/Quillmere\\" &")",
            R"(sh -c "/bin/sleep 9; exec \\")" + now + R"(\\" &")"},
        {another, another},
        {R"(/bin/sh -c "sleep 9; \\$HOME/quillmere/Quillmere")",
            R"(/bin/sh -c "sleep 9; \\$HOME/quillmere/Quillmere")"},
        {R"(sh -c "/bin/sleep 9; ~/quillmere/Quillmere")", R"(sh -c "/bin/sleep 9; ~/quillmere/Quillmere")"},
        {"/old/quillmere/Quillmere.sh", "/old/quillmere/Quillmere.sh"},
        {"/old/quillmere/widgethost", "/old/quillmere/widgethost"},
    };
    const std::string file = folder / "entry.desktop";
    for (const auto& [command, expected] : cases) {
        const auto entry = [](const std::string& line) {
            // The old path in Name and the lines after Exec must come through unchanged, as only
            // the command may be rewritten.
            return "[Desktop Entry]\nName=/old/quillmere/Quillmere\nExec=" + line + "\nHidden=true\nOnlyShowIn=XFCE;\n";
        };
        write(file, entry(command));
        desktopentry::followProgram(file, program);
        EXPECT_EQ(files::read(file), entry(expected));
    }
}

} // namespace
