/*
 * Runs a journal recorder against a real event source while no threads can be had, and checks that
 * it loses nothing for good. Rolling over during the shortage ends the recording; the next
 * roll-over after it resumes, and the gap is filled in the background. Stopping must work even in
 * a second shortage.
 */
#include "Platform/Threads/SerialQueue.h"
#include "Sources/Journal/Recording/FSEventsSource.h"
#include "Sources/Journal/Recording/JournalRecorder.h"
#include "Tests/Support/NoThreads.h"
#include "Tests/Support/TestMachine.h"

#include <chrono>
#include <gtest/gtest.h>
#include <thread>

namespace corvane {
namespace {

TEST(ThreadShortage, TheRecorderFillsItsGapAfterwardsAndCanAlwaysStop)
{
    constexpr auto quality = platform::Quality::utility;
    const TestMachine machine;
    const TestFolder folder;
    const std::shared_ptr<JournalStore> journal = JournalStore::open(folder / "store.sqlite", {});
    const auto source = std::make_shared<FSEventsSource>("/System/Volumes/Data", quality, quality);
    platform::SerialQueue control("control");
    platform::SerialQueue filler("filler"); // gets its thread with the first gap
    const auto recorder =
        std::make_shared<JournalRecorder>(journal, nullptr, source, RecorderConfiguration{.paths = {machine.data()}},
            std::make_shared<DispatchSamplingScheduler>(control), std::make_shared<DispatchSamplingScheduler>(filler),
            platform::Time::now, [](PipelineLogLevel, const LogText&) {});
    recorder->start([] { return std::nullopt; });
    // Taken before the first write, so that the range checked at the end includes all that the
    // test does.
    const std::uint64_t start = source->currentEventID();

    platform::files::writeQuickly(machine.data() + "/before", "");
    {
        const NoThreads shortage;
        recorder->rollOver();
        EXPECT_FALSE(recorder->status().recording);
        // Written while nothing records, so only the filling of the gap can bring it into the
        // journal.
        platform::files::writeQuickly(machine.data() + "/during", "");
        recorder->rollOver();
    }
    const EventRange all{start, source->currentEventID()};
    recorder->rollOver();
    EXPECT_TRUE(recorder->status().recording);
    // The filler works on its own queue, so the coverage arrives some time after the recording is
    // back; the loop gives it up to the limit.
    for (const auto limit = platform::Deadline::after(60); !journal->covers(machine.data(), all) && !limit.hasPassed();)
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_TRUE(journal->covers(machine.data(), all));

    // Lasts to the end of the test, so stop has to manage without a new thread.
    const NoThreads shortage;
    recorder->stop(60);
    EXPECT_FALSE(recorder->status().recording);
}

} // namespace
} // namespace corvane
