#include "Corvane/Browser/Model/FolderProbe.h"

#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/JournalPath.h"

#include <chrono>
#include <memory>

namespace corvane {

FolderProbe::Result FolderProbe::probe(const std::string& path, const Lookup& lookup)
{
    using namespace std::chrono_literals;
    if (const auto earlier = overdue_.find(path); earlier != overdue_.end()) {
        if (earlier->second.wait_for(0s) != std::future_status::ready)
            return {JournalPath::normalize(path)};
        return overdue_.extract(earlier).mapped().get();
    }

    const auto promise = std::make_shared<std::promise<Result>>();
    std::future<Result> result = promise->get_future();
    BlockingWork::startThread("Browser: folder", platform::Quality::userInitiated, [promise, path, lookup] {
        const std::string resolved = JournalPath::realPath(path);
        promise->set_value({resolved, lookup(resolved)});
    });
    if (result.wait_for(300ms) == std::future_status::ready)
        return result.get();
    overdue_.emplace(path, std::move(result));
    return {JournalPath::normalize(path)};
}

} // namespace corvane
