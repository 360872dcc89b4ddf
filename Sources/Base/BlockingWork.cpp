/*
 * Starts job threads and answers cancellation polls, using a thread-local pointer that a `Scope`
 * sets for the length of one job.
 */
#include "Sources/Base/BlockingWork.h"

#include "Platform/Threads/ThreadShortage.h"

namespace corvane::BlockingWork {

namespace {
// Not owned, so the flag must outlive the `Scope`. Null outside of a job.
thread_local const CancelFlag* threadFlag = nullptr;
}

detail::Scope::Scope(const CancelFlag& flag) { threadFlag = &flag; }

detail::Scope::~Scope() { threadFlag = nullptr; }

void startThread(std::string name, Quality quality, platform::Action body)
{
    platform::runOnThread(std::move(name), quality, std::move(body));
}

bool isCancelled() { return platform::isTaskCancelled() || (threadFlag && threadFlag->isCancelled()); }

void checkCancellation()
{
    if (isCancelled())
        throw platform::TaskCancelled();
}

} // namespace corvane::BlockingWork
