#pragma once

#include "Platform/Machine/fseventsd/History.h"
#include "Platform/Machine/fseventsd/Recorder.h"
#include "Platform/Machine/fseventsd/Server.h"

#include <chrono>
#include <string>

namespace platform::fseventsd {

/// The recording service of one machine: brings together what happens, the history and those who ask.
class Service {
public:
    /// `folder`: its own. Throws where it can't work.
    Service(const std::string& folder, const std::string& volume, const std::string& machineRoot, Descriptor signals);

    /// Records until it is told to end, or until the volume or its own folder is gone.
    void run();

private:
    using Clock = std::chrono::steady_clock;

    void apply(const FolderWatch::Batch& batch);
    void answerUpTo(std::uint64_t mark);
    void answer(const Server::Asked& asked);
    bool commit();
    double secondsToCommit() const;
    events::Reply position() const;

    const std::uint64_t folder_; // its identity
    FolderWatch watch_;
    Server server_; // before the history: whoever waits for the service's end sees the history closed
    History history_;
    Recorder recorder_;
    Clock::time_point commitTime_; // of the changes that wait, if any
    std::uint64_t reachedMark_ = 0;
    bool dropsForStreams_ = false;
    bool isFailing_ = false;
    bool ends_ = false;
};

} // namespace platform::fseventsd
