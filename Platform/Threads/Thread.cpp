#include "Platform/Threads/Thread.h"

#include <pthread.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <utility>

namespace platform {

namespace {

thread_local std::string threadName;
thread_local Quality threadQuality = Quality::standard;

int niceness(Quality quality)
{
    switch (quality) {
    case Quality::utility: return 5;
    case Quality::background: return 10;
    case Quality::userInteractive:
    case Quality::userInitiated:
    case Quality::standard: break;
    }
    return 0;
}

void describeThread(std::string name, Quality quality)
{
    pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
    threadName = std::move(name);
    threadQuality = quality;
    if (const int nice = niceness(quality)) // on Linux it holds for the thread alone; a refusal costs nothing
        setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), nice);
}

} // namespace

std::thread startThread(std::string name, Quality quality, Action body)
{
    return std::thread([name = std::move(name), quality, body = std::move(body)]() mutable {
        describeThread(std::move(name), quality);
        body();
    });
}

const std::string& currentThreadName() { return threadName; }
Quality currentThreadQuality() { return threadQuality; }

void yieldDisk()
{
    // The kernel's own header for these does not compile as C++ in every version.
    constexpr int oneProcess = 1;
    constexpr int thisThread = 0;
    constexpr int idle = 3 << 13;
    ::syscall(SYS_ioprio_set, oneProcess, thisThread, idle);
}

} // namespace platform
