#pragma once

#include "Platform/Events/EventStream.h"
#include "Platform/Threads/SerialQueue.h"
#include "Tests/Support/TestFolder.h"

#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace platform::events {

/// A machine of a test's own: a fresh root and a fresh data volume. Its service ends with it.
class Machine {
public:
    Machine();
    ~Machine();
    Machine(const Machine&) = delete;
    Machine& operator=(const Machine&) = delete;

    /// From now on the process works on this machine.
    void use() const;

    /// A path in the data volume.
    std::string path(const std::string& name) const;
    std::string serviceFolder() const;
    /// The running service's process.
    int servicePID() const;

private:
    TestFolder folder_;
};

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

} // namespace platform::events
