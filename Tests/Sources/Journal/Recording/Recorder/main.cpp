// A process that records: test-recorder STORE START-POINT
// It says "recording" once it has the store's recorder lock. For each line on its input it waits until no gap is left
// to fill and says "idle". At the end of its input it stops and says how many seconds that took.

#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Threads/SerialQueue.h"
#include "Sources/Base/FileLock.h"
#include "Sources/Base/StoreLocation.h"
#include "Sources/Journal/Recording/FSEventsSource.h"
#include "Sources/Journal/Recording/JournalRecorder.h"

#include <chrono>
#include <iostream>
#include <string>
#include <thread>

using namespace corvane;

namespace {

/// Everything that the application does in minutes happens in fractions of a second.
RecorderConfiguration configuration()
{
    return {.paths = {platform::machine::dataVolumeFolder()},
        .checkpointInterval = 0.3,
        .dropSettleDelay = 0.1,
        .gapRetryDelay = 0.2,
        .restartDelay = 0.2};
}

void waitABit() { std::this_thread::sleep_for(std::chrono::milliseconds(10)); }

void say(PipelineLogLevel level, const LogText& line)
{
    constexpr const char* names[] = {"debug", "info", "notice", "error"};
    std::cerr << platform::concat(names[static_cast<int>(level)], ": ", line.text(), "\n");
}

} // namespace

int main(int, char** arguments)
{
    const std::string store = arguments[1];
    std::uint64_t startPoint = 0;
    platform::parseNumber(arguments[2], startPoint);

    FileLock lock(StoreLocation::recorderLockURL(store));
    while (!lock.lock())
        waitABit();
    const auto quality = platform::Quality::utility;
    platform::SerialQueue control("control", quality);
    platform::SerialQueue filler("filler", quality);
    const auto recorder =
        std::make_shared<JournalRecorder>(std::make_shared<JournalStore>(store), std::make_shared<JournalStore>(store),
            std::make_shared<FSEventsSource>(platform::machine::dataVolume, quality, quality), configuration(),
            std::make_shared<DispatchSamplingScheduler>(control), std::make_shared<DispatchSamplingScheduler>(filler),
            platform::Time::now, say);
    recorder->start([=] { return startPoint; });
    std::cout << "recording" << std::endl;

    for (std::string line; std::getline(std::cin, line);) {
        while (recorder->fillsPending() || !recorder->status().recording)
            waitABit();
        std::cout << "idle" << std::endl;
    }
    const auto start = std::chrono::steady_clock::now();
    recorder->stop(3);
    lock.unlock();
    std::cout << std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() << std::endl;
}
