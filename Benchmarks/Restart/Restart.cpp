// The event service's start over an unchanged home of 300,000 files, until it has caught up, against `find` printing
// inode, size and times of the same tree. Both find the tree in the kernel's cache.

#include "Benchmarks/BenchMachine.h"
#include "Benchmarks/Measure.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/Text.h"

#include <cstdio>
#include <fcntl.h>

using namespace platform;

namespace {

constexpr int folderCount = 15'000;
// 15,000 × 20 gives the 300,000 files, and the same product is the amount for the comparison.
constexpr int filesInEach = 20;

// Nests the folders by integer division, 20 to a project and 500 to an area: number 1,234 becomes
// "area 2/project 61/folder 1234". The files stay empty.
void fill(const std::string& home)
{
    for (int number = 0; number < folderCount; ++number) {
        const std::string folder = concat(home, "/area ", number / 500, "/project ", number / 20, "/folder ", number);
        files::createFolders(folder);
        for (int file = 0; file < filesInEach; ++file)
            Descriptor(::open(concat(folder, "/document number ", file, ".txt").c_str(), O_WRONLY | O_CREAT, 0644));
    }
}

void printFootprint(const measure::BenchMachine& machine)
{
    // The lock file's text is used as the process ID under /proc.
    const std::string process = trimmed(files::read(machine.serviceFolder() + "/lock"));
    for (const std::string& line : split(files::read(concat("/proc/", process, "/status")), '\n')) {
        // Both labels have five letters and a colon, so cutting six characters leaves the value,
        // and the third letter tells the peak (VmHWM) from the present size (VmRSS).
        if (line.starts_with("VmHWM") || line.starts_with("VmRSS"))
            std::printf(
                "the service's memory, %s: %s\n", line[2] == 'H' ? "peak" : "now", trimmed(line.substr(6)).c_str());
    }
    std::int64_t bytes = 0;
    for (const std::string& name : files::contents(machine.serviceFolder()))
        bytes += files::info(concat(machine.serviceFolder(), "/", name)).value().size;
    std::printf("on the disk: %.1f MB\n", static_cast<double>(bytes) / 1e6);
}

} // namespace

int main()
{
    const measure::BenchMachine machine;
    fill(machine.data());
    // The ID after the inventory, against which later starts are checked.
    std::uint64_t first = 0;
    std::printf("the very first start, which takes the inventory: %.2f s\n",
        measure::secondsFor([&] { first = events::currentEventID(); }));

    // Stopping stays outside the clock. As nothing in the tree has changed, the ID must still be
    // the first one; another would mean that the service took something for a change, and such a
    // run isn't counted.
    const auto restart = [&] {
        events::service::stop();
        return measure::secondsFor([&] {
            if (events::currentEventID() != first || first == 0)
                throw std::runtime_error("an unchanged home has events");
        });
    };
    // The format asks for inode, size and times, so find has to query each file. It writes to
    // /dev/null itself, which spares passing the lines through a pipe.
    const auto find = [&] {
        return measure::secondsFor([&] {
            const auto result =
                runProcess("/usr/bin/find", {machine.data(), "-fprintf", "/dev/null", "%i %s %T@ %C@ %p\\n"}, 600);
            if (!result || result->exitCode != 0)
                throw std::runtime_error("find has failed");
        });
    };
    // One start ahead of the comparison, so that the footprint is that of a service started over a
    // known tree, not of the one that took the inventory.
    restart();
    printFootprint(machine);
    measure::compare("restart", {"the event service, until it has caught up", restart}, {"find", find},
        folderCount * filesInEach, "files");
}
