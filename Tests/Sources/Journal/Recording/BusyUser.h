#pragma once

#include "Sources/Base/EventRange.h"

#include <atomic>
#include <cstdint>
#include <random>
#include <string>
#include <thread>
#include <vector>

namespace corvane {

/// Somebody who writes, changes, moves and deletes files all the time. No name is used twice.
class BusyUser {
public:
    struct File {
        std::string path;
        EventRange lifetime; // its events are among these
    };

    BusyUser(std::string folder, std::uint32_t seed);
    ~BusyUser() { stop(); }
    BusyUser(const BusyUser&) = delete;
    BusyUser& operator=(const BusyUser&) = delete;

    void stop();
    /// All that ever were, once it has stopped.
    const std::vector<File>& files() const { return files_; }

private:
    void work();
    void doSomething();
    void create();
    void note(const std::string& path);
    std::size_t takeAny();
    std::string newPath();

    const std::string folder_;
    std::mt19937 random_;
    std::vector<File> files_;
    std::vector<std::size_t> existing_; // places in `files_`
    std::vector<std::size_t> changed_;  // since the last event ID that is known
    std::uint64_t known_;
    std::atomic<bool> isStopped_ = false;
    std::thread thread_;
};

} // namespace corvane
