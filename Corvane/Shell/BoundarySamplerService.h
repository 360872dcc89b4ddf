#pragma once

#include "Platform/Threads/SerialQueue.h"

#include <memory>
#include <optional>
#include <string>

namespace corvane {

class BackupActivity;
class BoundarySamplingLoop;
class ChangeIndexStore;

/// The application's owner of the loop that samples the event position around backups. It writes into the store over
/// a connection and on a queue of its own, independent of the pipeline, and tries again while the store can't be
/// opened.
class BoundarySamplerService {
public:
    /// Starts nothing. Without a store the sampler never runs.
    BoundarySamplerService(
        std::shared_ptr<BackupActivity> activity, std::optional<std::string> storeURL, double retryInterval = 300);

    /// Returns at once.
    void start();

private:
    // On the queue:
    void tick();
    std::shared_ptr<BoundarySamplingLoop> makeLoop(const std::shared_ptr<ChangeIndexStore>& store);

    const std::shared_ptr<BackupActivity> activity_;
    const std::optional<std::string> storeURL_;
    const double retryInterval_;
    std::shared_ptr<BoundarySamplingLoop> loop_;
    bool openFailed_ = false;     // at least once
    platform::SerialQueue queue_; // last, since its actions use all of the above
};

} // namespace corvane
