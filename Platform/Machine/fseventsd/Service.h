#pragma once

#include "Platform/Machine/fseventsd/History.h"
#include "Platform/Machine/fseventsd/Recorder.h"
#include "Platform/Machine/fseventsd/Server.h"

#include <chrono>
#include <string>

namespace platform::fseventsd {

/// The event service's main loop: passes the kernel's reports to the `Recorder`, commits the `History` in batches and
/// answers the questions that the `Server` has queued.
class Service {
public:
    /// `folder` holds the socket and the history. Throws if fanotify or the history is not available.
    Service(const std::string& folder, const std::string& volume, const std::string& machineRoot, Descriptor signals);

    /// Records until it is told to end, or until the volume or its own folder is gone.
    void run();

private:
    using Clock = std::chrono::steady_clock;

    void whileScanning();
    void apply(const FolderWatch::Batch& batch);
    void answerUpTo(std::uint64_t mark);
    void answer(const Server::Asked& asked);
    void record(const std::string& payload);
    bool commit();
    double secondsToCommit() const;
    events::Reply position() const;

    const std::uint64_t folder_; // the identity of the service's folder
    FolderWatch watch_;
    Server server_; // destroyed after the history: a client that waits for the service's end finds the history closed
    History history_;
    Recorder recorder_;
    Clock::time_point commitTime_; // when the uncommitted changes are due
    std::uint64_t reachedMark_ = 0;
    bool dropsForStreams_ = false;
    bool isFailing_ = false;
    bool ends_ = false;
};

} // namespace platform::fseventsd
