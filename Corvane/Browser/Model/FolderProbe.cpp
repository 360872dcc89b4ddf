/*
 * Starts a thread for each look and keeps the future of one that overran in slow_, under the path
 * as it was given. While that thread runs, later calls return the stored result; once it is done,
 * its answer becomes the fallback for a fresh look.
 */
#include "Corvane/Browser/Model/FolderProbe.h"

#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/JournalPath.h"

#include <chrono>
#include <memory>

namespace corvane {

FolderProbe::Result FolderProbe::probe(const std::string& path, const Lookup& lookup, double timeLimit)
{
    using Seconds = std::chrono::duration<double>;
    Result last{JournalPath::normalize(path)};
    if (const auto earlier = slow_.find(path); earlier != slow_.end()) {
        if (earlier->second.overdue.wait_for(Seconds(0)) != std::future_status::ready)
            return earlier->second.last;
        last = slow_.extract(earlier).mapped().overdue.get();
    }

    // Shared with the thread, which can then still deliver after probe has returned.
    const auto promise = std::make_shared<std::promise<Result>>();
    std::future<Result> result = promise->get_future();
    BlockingWork::startThread("Browser: folder", platform::Quality::userInitiated, [promise, path, lookup] {
        const std::string resolved = JournalPath::realPath(path);
        promise->set_value({resolved, lookup(resolved)});
    });
    if (result.wait_for(Seconds(timeLimit)) == std::future_status::ready)
        return result.get();
    slow_.emplace(path, SlowFolder{std::move(result), last});
    return last;
}

} // namespace corvane
