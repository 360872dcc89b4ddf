#pragma once

#include "Platform/Events/EventService.h"
#include "Platform/Events/EventStream.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Threads/Semaphore.h"
#include "Platform/Threads/SerialQueue.h"
#include "Tests/Support/TestFolder.h"

#include <cstdlib>
#include <string>
#include <vector>

namespace measure {

/// A machine of a benchmark's own, with a data volume that is removed at the end.
class BenchMachine {
public:
    BenchMachine()
    {
        platform::files::createFolders(data());
        ::setenv("CORVANE_SYSTEM_ROOT", (folder_ / "machine").c_str(), 1);
        ::setenv("CORVANE_DATA_VOLUME", data().c_str(), 1);
    }
    ~BenchMachine() { platform::events::service::stop(); }
    BenchMachine(const BenchMachine&) = delete;
    BenchMachine& operator=(const BenchMachine&) = delete;

    std::string data() const { return folder_ / "data"; }
    std::string serviceFolder() const { return folder_ / "machine/.fseventsd"; }

private:
    TestFolder folder_;
};

/// All that the history holds after an ID goes through `handler`, on a queue; returns when it is done.
inline void replay(std::uint64_t since, const platform::events::EventStream::Handler& handler)
{
    platform::Semaphore done;
    platform::SerialQueue queue("replay");
    const auto stream = platform::events::EventStream::create(
        {.paths = {"/"}, .since = since}, [&](const std::vector<platform::events::Entry>& entries) {
            handler(entries);
            if (entries.back().flags & platform::events::historyDone)
                done.signal();
        });
    if (!stream || !stream->start(queue))
        std::exit(1);
    done.wait();
    stream->stop();
}

} // namespace measure
