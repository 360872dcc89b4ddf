#include "Sources/Base/BlockingWork.h"

namespace corvane::BlockingWork {

namespace {
thread_local const CancelFlag* threadFlag = nullptr;
}

detail::Scope::Scope(const CancelFlag& flag) { threadFlag = &flag; }

detail::Scope::~Scope() { threadFlag = nullptr; }

void startThread(std::string name, Quality quality, platform::Action body)
{
    platform::startThread(std::move(name), quality, std::move(body)).detach();
}

bool isCancelled() { return platform::isTaskCancelled() || (threadFlag && threadFlag->isCancelled()); }

void checkCancellation()
{
    if (isCancelled())
        throw platform::TaskCancelled();
}

} // namespace corvane::BlockingWork
