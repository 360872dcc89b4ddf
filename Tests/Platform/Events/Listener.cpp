/*
 * Collects what a stream tells so that tests can look at it from their own thread. The stream's
 * callback appends to a list under a lock, and entries() and waitFor() read that list under the
 * same lock. history() builds on both: it replays from an ID and cuts the list at the history-done
 * entry.
 */
#include "Tests/Platform/Events/Listener.h"

#include "Platform/Events/EventService.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

namespace platform::events {

void touch(const std::string& path)
{
    // O_EXCL makes an existing file a failure; otherwise it would just be opened, and no change
    // would be made.
    EXPECT_TRUE(Descriptor(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644))) << path;
}

int servicePID(const TestMachine& machine)
{
    std::int64_t number = 0;
    const bool isNoted = parseNumber(trimmed(files::read(paths::append(machine.serviceFolder(), "lock"))), number);
    // Only the sign of the result counts, so a path cut off at 16 bytes does no harm. A number
    // left behind by an ended process has no link here and gives 0.
    char program[16];
    const bool runs = ::readlink(concat("/proc/", number, "/exe").c_str(), program, sizeof program) > 0;
    return isNoted && runs ? static_cast<int>(number) : 0;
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
    // Flushed before the lock is taken, because the callback needs that lock to append.
    EXPECT_TRUE(stream_->flush(deadlineAfter(30)));
    const std::lock_guard guard(lock_);
    return entries_;
}

bool Listener::waitFor(const std::function<bool(const Entry&)>& isWanted, double seconds)
{
    for (const Deadline end = Deadline::after(seconds); !end.hasPassed();) {
        {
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
    const auto done =
        std::find_if(entries.begin(), entries.end(), [](const Entry& entry) { return entry.flags == historyDone; });
    // Entries after the history-done entry are live ones that came in meanwhile. Without this
    // check, a replay that never finished would step past the end.
    if (done != entries.end())
        entries.erase(done + 1, entries.end());
    return entries;
}

} // namespace platform::events
