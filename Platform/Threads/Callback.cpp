/*
 * Lets a delayed action and the task's cancellation compete for one callback; the later call is
 * ignored, so the posted action needs no cancelling.
 */
#include "Platform/Threads/Callback.h"

#include <optional>

namespace platform {

Task<bool> sleepFor(double seconds)
{
    std::optional<CancelHandler> cancelled;
    const bool hasSlept = co_await callback<bool>([&cancelled, seconds](const Callback<bool>& done) {
        Executor::current()->postAfter(seconds, [done] { done(true); });
        cancelled.emplace([woken = done.weak()] { woken(false); });
    });
    co_return hasSlept;
}

} // namespace platform
