#include "Benchmarks/Measure.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Pending/PendingTracker.h"

#include <random>

// A million events since the last backup, over fewer paths than are listed and over more: what changed is worked out
// anew, and again when a thousand events more have come. Files are looked up in no time here. There is no rival:
// the ratio is what the tracker gains over itself by keeping its state.

using namespace corvane;

namespace {

constexpr std::uint64_t eventCount = 1'000'000;
constexpr std::uint64_t newEventCount = 1'000;

class Recording {
public:
    explicit Recording(std::uint64_t paths) : paths_(paths)
    {
        while (last_ < eventCount)
            record(10'000);
        journal_->switchStore("store", last_);
        journal_->extendCoverage({"/", 1, last_, "store"});
        openSegment_ = last_;
    }

    void record(std::uint64_t count)
    {
        std::vector<ChangeEvent> events(count);
        for (ChangeEvent& event : events) {
            event.eventID = ++last_;
            const std::uint64_t number = random_() % paths_;
            event.path = platform::concat("/Users/ann/folder", number / 100, "/file", number);
            event.kind = ChangeEvent::Kind::modified;
            event.rawFlags = 0x11000;
            event.fileID = number;
        }
        journal_->append(events);
    }

    PendingTracker::SharedSnapshot snapshot(PendingTracker& tracker)
    {
        RecordingState state = journal_->recordingState();
        state.openSegment = openSegment_;
        return tracker.snapshot({.state = state,
            .boundary = PendingBoundary(1000, 1, 1),
            .newest = BrowseBackup::forKey(1000),
            .clock = {},
            .journal = *journal_,
            .lookup = [](const std::string&) { return FileLookup::found({}); },
            .home = "/Users/ann",
            .lists = true,
            .overrides = {}});
    }

private:
    std::unique_ptr<JournalStore> journal_ = JournalStore::openInMemory();
    std::uint64_t paths_;
    std::uint64_t last_ = 0;
    std::uint64_t openSegment_ = 0;
    std::mt19937 random_{1};
};

void measureChanges(const std::string& name, std::uint64_t paths)
{
    Recording recording(paths);
    PendingTracker tracker;
    recording.snapshot(tracker);
    const measure::Fastest fastest = measure::takeTurns(
        [&] {
            recording.record(newEventCount);
            return measure::secondsFor([&] { recording.snapshot(tracker); });
        },
        [&] {
            PendingTracker another;
            return measure::secondsFor([&] { recording.snapshot(another); });
        });
    measure::print(
        platform::concat("reading 1,000 new events, ", paths, " paths"), fastest.ours, newEventCount, "events");
    measure::print(platform::concat("reading all events anew, ", paths, " paths"), fastest.other, eventCount, "events");
    std::printf("no rival: the tracker's update against its own start from nothing\n");
    measure::printRatio(name, fastest.ours, fastest.other);
}

} // namespace

int main()
{
    measureChanges("pending-capped", 400'000);
    measureChanges("pending", 45'000);
}
