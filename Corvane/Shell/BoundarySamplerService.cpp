/*
 * Opens the index store on a serial queue and then runs a sampling loop on that same queue.
 * `start` only posts the first `tick`; a `tick` that can't open the store posts another after the
 * retry interval, until one succeeds and builds the loop. `loop_` and `openFailed_` are touched on
 * the queue alone, which is why they need no lock.
 */
#include "Corvane/Shell/BoundarySamplerService.h"

#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Language/Settings.h"
#include "Sources/Base/SamplingScheduler.h"
#include "Sources/Index/Sampling/BoundarySamplingLoop.h"
#include "Sources/Index/Sampling/LiveEventClock.h"
#include "Sources/Index/Sampling/TMLocalSnapshots.h"
#include "Sources/Index/Store/ChangeIndexStore.h"

#include <exception>

namespace corvane {
namespace {

const platform::Log samplerLog("sampler");

void logSamplingError(const std::exception& error, bool isRepeat)
{
    // Errors that the loop marks as repeats are dropped, so that a lasting failure doesn't fill
    // the log.
    if (!isRepeat)
        samplerLog.error("boundary sampler: ", error.what());
}

} // namespace

BoundarySamplerService::BoundarySamplerService(
    std::shared_ptr<BackupActivity> activity, std::optional<std::string> storeURL, double retryInterval)
    : activity_(std::move(activity)),
      storeURL_(std::move(storeURL)),
      retryInterval_(retryInterval),
      queue_(platform::Settings::shared().bundleIdentifier + ".sampler", platform::Quality::utility)
{}

void BoundarySamplerService::start()
{
    queue_.post([this] { tick(); });
}

void BoundarySamplerService::tick()
{
    // Once the loop exists a further tick does nothing, and without a store URL no retry is posted
    // either.
    if (loop_ || !storeURL_)
        return;
    std::shared_ptr<ChangeIndexStore> store;
    try {
        store = std::make_shared<ChangeIndexStore>(*storeURL_);
    } catch (const std::exception& error) {
        // Only the first failure is logged. The flag stays set, so that the opening that succeeds
        // at last is logged as well.
        if (!std::exchange(openFailed_, true))
            samplerLog.error("boundary sampler: cannot open the store: ", error.what());
        queue_.postAfter(retryInterval_, [this] { tick(); });
        return;
    }
    loop_ = makeLoop(store);
    if (openFailed_)
        samplerLog.notice("boundary sampler: store opened");
    loop_->start();
}

/// The sampler's and the pruning's default intervals are the application's.
std::shared_ptr<BoundarySamplingLoop> BoundarySamplerService::makeLoop(const std::shared_ptr<ChangeIndexStore>& store)
{
    const BoundarySampler sampler{
        .store = store,
        .clock = std::make_shared<LiveEventClock>(platform::machine::dataVolume),
        .activity = activity_,
    };
    const SamplePruning pruning{.store = store, .localSnapshots = std::make_shared<TMLocalSnapshots>(true)};
    return std::make_shared<BoundarySamplingLoop>(sampler, std::make_shared<DispatchSamplingScheduler>(queue_),
        platform::Time::now, pruning, /*preventsAppNap=*/true, logSamplingError);
}

} // namespace corvane
