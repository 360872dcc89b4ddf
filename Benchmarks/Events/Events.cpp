/*
 * Times two recorders of file changes against the same load and prints how they compare. Each run
 * sets up a fresh machine, makes the folders, lets four threads create and rename files in them,
 * and stops the clock once the recorder has caught up. The recorded paths then go into a set, and
 * countRecorded asks it for both names of each file. What is missing lengthens the time that a run
 * reports. The folder and file names are worked out anew at each stage, so making, working and
 * counting must build them alike.
 */
#include "Benchmarks/BenchMachine.h"
#include "Benchmarks/Measure.h"
#include "Platform/Foundation/Text.h"

#include <csignal>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <unordered_set>

// Files are made and renamed as fast as the disk takes it, while the event service, or inotifywait, records that. What
// counts is how many operations a second have been recorded when the recorder is through; what it lost doesn't.

using namespace platform;

namespace {

constexpr int threads = 4;
constexpr int folders = 50; // of each thread
constexpr int filesInEach = 250;
// Each file counts twice, once under the name it is made with and once under its final one: 2 × 4
// × 50 × 250 = 100,000.
constexpr double operations = 2.0 * threads * folders * filesInEach;

// Thread 2 and folder 17 give "t2-17"; with the thread in the name, no two threads work in the
// same folder.
std::string folderName(int thread, int folder) { return concat("t", thread, "-", folder); }

// Has to run before work(), which opens files in these folders without creating them, and before
// inotifywait sets up its watches.
void makeFolders(const std::string& root)
{
    for (int thread = 0; thread < threads; ++thread) {
        for (int folder = 0; folder < folders; ++folder)
            files::createFolders(concat(root, "/", folderName(thread, folder)));
    }
}

void work(const std::string& root)
{
    std::vector<std::thread> workers;
    for (int thread = 0; thread < threads; ++thread) {
        // The thread's number is captured by value because the loop goes on changing it; the root
        // may be a reference, since the workers are joined before this function returns.
        workers.emplace_back([&root, thread] {
            for (int folder = 0; folder < folders; ++folder) {
                const std::string path = concat(root, "/", folderName(thread, folder), "/");
                for (int file = 0; file < filesInEach; ++file) {
                    const std::string made = concat(path, "new", file);
                    // The file stays empty and is closed before its renaming. Afterwards "new7" is
                    // no longer on the disk, so that name can come only from what was recorded.
                    Descriptor(::open(made.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644)).close();
                    ::rename(made.c_str(), concat(path, "file", file).c_str());
                }
            }
        });
    }
    for (std::thread& worker : workers)
        worker.join();
}

/// How many of the operations are there; `seen` knows the paths below the root.
double countRecorded(const std::function<bool(const std::string&)>& seen)
{
    double count = 0;
    for (int thread = 0; thread < threads; ++thread) {
        for (int folder = 0; folder < folders; ++folder) {
            for (int file = 0; file < filesInEach; ++file) {
                const std::string path = folderName(thread, folder);
                // Each answer adds 0 or 1. A path that several events named still counts once, as
                // the callers look it up in a set.
                count += seen(concat(path, "/new", file)) + seen(concat(path, "/file", file));
            }
        }
    }
    return count;
}

/// Seconds for each operation's worth that was recorded.
double recordWithService()
{
    const measure::BenchMachine machine;
    makeFolders(machine.data());
    // Taken after the folders are made and before the work, so that the replay starts from this
    // point.
    const std::uint64_t start = events::currentEventID();
    const double seconds = measure::secondsFor([&] {
        work(machine.data());
        events::currentEventID(); // answers when all before it is recorded
    });
    // Reading the events back happens after the clock has stopped and costs the service nothing.
    std::unordered_set<std::string> seen;
    measure::replay(start, [&](const std::vector<events::Entry>& entries) {
        for (const events::Entry& entry : entries)
            seen.insert(entry.path);
    });
    const double recorded =
        countRecorded([&](const std::string& path) { return seen.contains(concat(machine.data(), "/", path)); });
    std::printf("event service: %.0f of %.0f operations\n", recorded, operations);
    // Losses count as time: 2 s with 50,000 of 100,000 operations recorded is returned as 4 s.
    return seconds * operations / recorded;
}

// Runs the tool as a child process that writes one path a line to a file, and takes the line of a
// folder made last as the sign that it is through.
double recordWithInotifywait()
{
    const measure::BenchMachine machine;
    const std::string root = machine.data();
    makeFolders(root);
    // Beside the root, not in it: the tool watches the root recursively and would otherwise record
    // its own writing.
    const std::string output = paths::append(paths::parent(root), "output");
    const std::string errors = output + ".errors";
    std::vector<std::string> words = {
        "inotifywait", "-m", "-r", "-e", "create,modify,attrib,delete,move", "--format", "%w%f", "-o", output, root};
    // These pointers lead into the strings of `words`, which must stay unchanged until the child
    // has been started; the null pointer ends the list.
    std::vector<char*> arguments;
    for (std::string& word : words)
        arguments.push_back(word.data());
    arguments.push_back(nullptr);
    // The tool's messages go to a file of their own, where waitFor can look for the one that says
    // it is ready.
    posix_spawn_file_actions_t actions;
    ::posix_spawn_file_actions_init(&actions);
    ::posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, errors.c_str(), O_WRONLY | O_CREAT, 0644);
    pid_t child = 0;
    if (::posix_spawnp(&child, "inotifywait", &actions, nullptr, arguments.data(), environ) != 0)
        std::exit(1);
    ::posix_spawn_file_actions_destroy(&actions);
    const auto waitFor = [](const std::string& path, const std::string& text) {
        while (!files::exists(path) || files::read(path).find(text) == std::string::npos)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    // Without this wait the work could begin before the watches are there, and its first files
    // would go unrecorded.
    waitFor(errors, "Watches established");

    // Made after all workers are joined. Events arrive in order, so once this line ends the
    // output, those before it have been written.
    const std::string last = root + "/last";
    const double seconds = measure::secondsFor([&] {
        work(root);
        files::createFolders(last);
        // Reading the whole output again and again would slow the recorder: only its end counts.
        std::string end;
        while (end != last + "\n") {
            // The file may grow between this and the read, which then misses the end; a later pass
            // finds it, as nothing is written after the last folder's line.
            const auto size = files::info(output)->size;
            const Descriptor file(::open(output.c_str(), O_RDONLY | O_CLOEXEC));
            end.resize(last.size() + 1);
            // With an output of 100 bytes and an end of 8, reading starts at 92. A shorter output
            // would give a negative offset, which pread refuses, hence the 0.
            const ssize_t got = ::pread(file.get(), end.data(), end.size(),
                std::max<std::int64_t>(size - static_cast<std::int64_t>(end.size()), 0));
            // A failed read leaves an empty string and a short one just what was read, so neither
            // matches and the loop tries again.
            end.resize(static_cast<std::size_t>(std::max<ssize_t>(got, 0)));
        }
    });
    ::kill(child, SIGTERM);
    ::waitpid(child, nullptr, 0);
    const std::vector<std::string> lines = split(files::read(output), '\n');
    const std::unordered_set<std::string> seen(lines.begin(), lines.end());
    const double recorded =
        countRecorded([&](const std::string& path) { return seen.contains(concat(root, "/", path)); });
    std::printf("inotifywait:   %.0f of %.0f operations\n", recorded, operations);
    return seconds * operations / recorded;
}

/// What the service costs on a large volume.
void measureLargeVolume()
{
    const measure::BenchMachine machine;
    // The 1,000 outer folders and the 99 in each make 1,000 + 99,000 = 100,000.
    for (int outer = 0; outer < 1000; ++outer) {
        for (int inner = 0; inner < 99; ++inner)
            files::createFolders(concat(machine.data(), "/", outer, "/", inner));
    }
    const double seconds = measure::secondsFor([] { events::currentEventID(); });
    const std::string pid = trimmed(files::read(paths::append(machine.serviceFolder(), "lock")));
    std::string memory = "?";
    for (const std::string& line : split(files::read(concat("/proc/", pid, "/status")), '\n')) {
        if (line.starts_with("VmRSS:"))
            memory = trimmed(line.substr(6));
    }
    const std::vector<std::string> fields = split(files::read(concat("/proc/", pid, "/stat")), ' ');
    // User and system time, fields 14 and 15 of the line when counted from one. Splitting at
    // spaces finds them as long as the process name has none. At 100 ticks a second, 250 ticks are
    // 2.5 s.
    const double ticks = std::stod(fields[13]) + std::stod(fields[14]);
    std::printf("100,000 folders: ready after %.2f s, %.2f s of processor time, %s\n", seconds,
        ticks / static_cast<double>(::sysconf(_SC_CLK_TCK)), memory.c_str());
}

} // namespace

int main()
{
    // In memory where that can be: the recorders are to be compared, not what the disk does meanwhile.
    if (files::isFolder("/dev/shm"))
        ::setenv("TMPDIR", "/dev/shm", 0);
    // Comes first so that the ratio printed by the comparison remains the last line.
    measureLargeVolume();
    measure::compare("events", {"event service", recordWithService}, {"inotifywait -m -r", recordWithInotifywait},
        operations, "operations");
}
