#include "Platform/Interface/Nodes/FileReads.h"

#include "Platform/Threads/Alarm.h"
#include "Platform/Threads/MainLoop.h"
#include "Platform/Threads/ThreadShortage.h"

#include <deque>
#include <iterator>
#include <mutex>
#include <set>
#include <utility>

namespace platform::ui {
namespace {

/// Pictures are large, and rows may pass faster than their files can be read.
constexpr int mostThreads = 4;
/// Seconds. A disk that doesn't answer for longer keeps its thread, but not the place of that thread.
constexpr double longestRead = 15;

class FileReads {
public:
    static FileReads& shared()
    {
        static auto& reads = *new FileReads; // its threads may outlive everything else
        return reads;
    }

    void add(Action read)
    {
        {
            const std::lock_guard lock(mutex_);
            waiting_.push_back(std::move(read));
        }
        startThread();
    }

private:
    void startThread()
    {
        const double now = uptime();
        {
            const std::lock_guard lock(mutex_);
            if (waiting_.empty())
                return;
            if (std::distance(begun_.upper_bound(now - longestRead), begun_.end()) >= mostThreads)
                return MainLoop::shared().postAfter(longestRead, [this] { startThread(); });
            begun_.insert(now);
        }
        runOnThread("file pictures", Quality::userInitiated, [this, now] { work(now); });
    }

    void work(double begun)
    {
        while (const Action read = next(begun))
            read();
    }

    /// Nothing ends the calling thread. `begun`: when it began its last read, and now the next.
    Action next(double& begun)
    {
        const std::lock_guard lock(mutex_);
        begun_.erase(begun_.find(begun));
        if (waiting_.empty())
            return nullptr;
        begun = uptime();
        begun_.insert(begun);
        Action read = std::move(waiting_.front());
        waiting_.pop_front();
        return read;
    }

    std::mutex mutex_;
    std::deque<Action> waiting_;
    std::multiset<double> begun_; // one for each thread
};

} // namespace

void detail::addFileRead(Action read) { FileReads::shared().add(std::move(read)); }

} // namespace platform::ui
