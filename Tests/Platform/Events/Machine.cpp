/*
 * Gives a test a machine of its own, with a system folder and a data folder that the environment
 * points to, and listeners to watch it. The constructor makes the folders and selects them; the
 * destructor selects them again, stops the service and fails the test if errors were written.
 * Listener gathers entries under a lock, and history() uses one to replay from an ID.
 */
#include "Tests/Platform/Events/Machine.h"

#include "Platform/Events/EventService.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cstdlib>
#include <gtest/gtest.h>
#include <thread>

namespace platform::events {

Machine::Machine()
{
    files::createFolders(folder_ / "machine");
    files::createFolders(path(""));
    use();
}

Machine::~Machine()
{
    // A machine made later has put its own folders into the environment, so this one is selected
    // again before the service is stopped.
    use();
    service::stop();
    const std::string errors = paths::append(serviceFolder(), "errors");
    // Read after the stop, so that errors written while the service ends count too; a missing file
    // counts as empty.
    EXPECT_EQ(files::exists(errors) ? files::read(errors) : "", "");
}

// The environment belongs to the whole process, so the machine that called this last is the
// selected one.
void Machine::use() const
{
    ::setenv("CORVANE_SYSTEM_ROOT", (folder_ / "machine").c_str(), 1);
    ::setenv("CORVANE_DATA_VOLUME", (folder_ / "data").c_str(), 1);
}

std::string Machine::path(const std::string& name) const
{
    // An empty name gives the data folder itself, without a slash at its end.
    return name.empty() ? folder_ / "data" : concat(folder_.path(), "/data/", name);
}

std::string Machine::serviceFolder() const { return folder_ / "machine/.fseventsd"; }

int Machine::servicePID() const
{
    for (const std::string& process : files::contents("/proc")) {
        std::int64_t number = 0;
        // Names in /proc that are not numbers are not processes.
        if (!parseNumber(process, number))
            continue;
        const std::string inProc = concat("/proc/", process);
        try {
            const bool isService = paths::lastComponent(files::linkTarget(inProc + "/exe")) == "fseventsd";
            const std::string environment = files::read(inProc + "/environ");
            // The program's name alone could match another machine's service; this machine's
            // folder in the process's environment tells them apart.
            if (isService && environment.find(folder_ / "machine") != std::string::npos)
                return static_cast<int>(number);
        } catch (const SystemError&) {
            continue; // it has ended meanwhile
        }
    }
    return 0;
}

Listener::Listener(StreamOptions options)
{
    stream_ = EventStream::create(std::move(options), [this](const std::vector<Entry>& entries) {
        const std::lock_guard guard(lock_);
        entries_.insert(entries_.end(), entries.begin(), entries.end());
    });
    isStarted_ = stream_ && stream_->start(queue_);
}

Listener::~Listener()
{
    if (stream_)
        stream_->stop();
}

std::vector<Entry> Listener::entries()
{
    // The flush comes before the lock, which the callback takes to append.
    EXPECT_TRUE(stream_->flush(deadlineAfter(30)));
    const std::lock_guard guard(lock_);
    return entries_;
}

bool Listener::waitFor(const std::function<bool(const Entry&)>& isWanted, double seconds)
{
    for (const Deadline end = deadlineAfter(seconds); std::chrono::steady_clock::now() < end();) {
        {
            // Held only for the search, so that the callback can append during the sleep. The
            // search covers the entries kept since the start, not just new ones.
            const std::lock_guard guard(lock_);
            if (std::any_of(entries_.begin(), entries_.end(), isWanted))
                return true;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return false;
}

std::vector<Entry> history(const std::string& folder, std::uint64_t since)
{
    Listener listener({.paths = {folder}, .since = since});
    EXPECT_TRUE(listener.isStarted());
    EXPECT_TRUE(listener.waitFor([](const Entry& entry) { return entry.flags == historyDone; }));
    std::vector<Entry> entries = listener.entries();
    entries.erase(
        std::find_if(entries.begin(), entries.end(), [](const Entry& entry) { return entry.flags == historyDone; }) + 1,
        entries.end());
    return entries;
}

} // namespace platform::events
