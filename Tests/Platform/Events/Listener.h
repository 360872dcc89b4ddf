#pragma once

#include "Platform/Events/EventStream.h"
#include "Platform/Threads/SerialQueue.h"
#include "Tests/Support/TestMachine.h"

#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace platform::events {

/// A stream whose entries are kept.
class Listener {
public:
    explicit Listener(StreamOptions options);
    ~Listener();

    bool isStarted() const { return isStarted_; }
    /// All entries so far, after a flush.
    std::vector<Entry> entries();
    /// Waits, without a flush, until an entry is as wanted.
    bool waitFor(const std::function<bool(const Entry&)>& isWanted, double seconds = 20);

private:
    std::mutex lock_;
    std::vector<Entry> entries_;
    SerialQueue queue_{"listener"};
    std::unique_ptr<EventStream> stream_;
    bool isStarted_ = false;
};

/// What the history holds after an ID, up to the history-done entry, which is the last.
std::vector<Entry> history(const std::string& folder, std::uint64_t since);

/// Makes an empty file, which is one change: it makes one entry, whenever the service looks.
void touch(const std::string& path);

/// The process of a machine's running service; 0 where none runs.
int servicePID(const TestMachine& machine);

} // namespace platform::events
