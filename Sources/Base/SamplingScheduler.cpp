/*
 * Posts delayed work with a leeway that grows with the delay: 20 s gives 2000 ms, passed on as 2
 * s, and from 50 s on it stays at 5 s.
 */
#include "Sources/Base/SamplingScheduler.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace corvane {

void DispatchSamplingScheduler::schedule(double after, platform::Action work)
{
    queue_.postAfter(after, std::move(work), static_cast<double>(leeway(after)) / 1000);
}

std::int64_t DispatchSamplingScheduler::leeway(double after)
{
    return after > 0 ? std::llround(std::min(0.1 * after, 5.0) * 1000) : 0;
}

} // namespace corvane
