/*
 * Measures how the older half of a journal is removed, and how long a recorder has to wait
 * meanwhile. A million events are stored and the file is copied while still full. The daily pass
 * then runs on the original, step by step, each step beside a thread that appends through a
 * connection of its own. Its order matters: deleting events leaves paths unused, and deleting
 * those leaves pages to give back. Last, batched and bare deletion take turns on fresh copies of
 * the full file.
 */
#include "Benchmarks/Measure.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Tests/Support/TestFolder.h"

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <random>
#include <thread>

// The older half of a million events goes from the journal: in batches against a single deletion of the bare rows, and
// as in the daily pass, while a recorder writes.

using namespace corvane;

namespace {

constexpr std::uint64_t eventCount = 1'000'000;
constexpr std::uint64_t recorded = 1'000; // in one delivery

// The IDs run on from `first` without gaps. The generator is passed by reference, so successive
// calls continue one sequence, and its fixed seed gives the same paths in each run. Event 250,000
// lies below "/Users/ann/2".
std::vector<ChangeEvent> makeEvents(std::uint64_t first, std::uint64_t count, std::mt19937& random)
{
    std::vector<ChangeEvent> events;
    for (std::uint64_t id = first; id < first + count; ++id) {
        ChangeEvent event;
        event.eventID = id;
        event.path = "/Users/ann/" + std::to_string(id / 100'000) + "/folder" + std::to_string(random() % 1'000) +
                     "/file" + std::to_string(random() % 100);
        event.kind = ChangeEvent::Kind::modified;
        events.push_back(std::move(event));
    }
    return events;
}

/// Does the job while another connection writes a delivery every 20 ms, and says what the longest one took.
void measureWhileRecording(
    const std::string& name, const std::string& file, const std::function<std::int64_t()>& job, const std::string& unit)
{
    // Static, so that the IDs go on from one step to the next without repeating. They start above
    // the million and thus outside the range that is deleted.
    static std::uint64_t next = eventCount + 1;
    std::atomic<bool> isDone = false;
    // Needs no atomic: the recorder alone writes it, and it is read after the join.
    double longest = 0;
    std::thread recorder([&] {
        std::mt19937 random(2);
        const auto journal = JournalStore::open(file, {});
        while (!isDone) {
            const std::vector<ChangeEvent> events = makeEvents(next, recorded, random);
            next += recorded;
            // Times the append alone, without making the events or the pause.
            longest = std::max(longest, measure::secondsFor([&] { journal->append(events); }));
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
    });
    std::int64_t amount = 0;
    const double seconds = measure::secondsFor([&] { amount = job(); });
    // The recorder still finishes its current round; the job's time has been taken by then.
    isDone = true;
    recorder.join();
    measure::print(name, seconds, static_cast<double>(amount), unit);
    std::printf("%-44s %9.3f s\n", "  longest wait of the recorder", longest);
}

} // namespace

int main()
{
    const TestFolder folder;
    const std::string file = folder / "store.sqlite";
    const auto journal = JournalStore::open(file, {});
    std::mt19937 random(1);
    for (std::uint64_t first = 1; first < eventCount; first += 10'000)
        journal->append(makeEvents(first, 10'000, random));

    // The copy below takes just the main file, so what still stands in a write-ahead log has to
    // get there first.
    journal->checkpoint();
    const EventRange older{0, eventCount / 2};
    const std::string full = folder / "full";
    std::filesystem::copy_file(file, full);
    measureWhileRecording(
        "estimating", file, [&] { return journal->pruneEstimate({older}).events; }, "events");
    measureWhileRecording(
        "deleting events, 10,000 a batch", file,
        [&] {
            return journal->deleteRange(older, {10'000, 0.1}).events;
        },
        "events");
    measureWhileRecording(
        "deleting unused paths, 5,000 a batch", file,
        [&] {
            return journal->deleteUnusedNodes({5'000, 0.1});
        },
        "paths");
    measureWhileRecording(
        "giving pages back, 2,560 a step", file,
        [&] {
            return journal->incrementalVacuum({2'560, 0.05});
        },
        "bytes");

    // Numbers the copies, so each run gets a file of its own. Rows can be deleted only once, and
    // copying and opening stay outside the clock.
    int copies = 0;
    const auto copy = [&] {
        const std::string path = folder / std::to_string(++copies);
        std::filesystem::copy_file(full, path);
        return JournalStore::open(path, {});
    };
    measure::compare("prune",
        {"batches of 10,000 events",
            [&] {
                const auto store = copy();
                return measure::secondsFor([&] { store->deleteRange(older, {10'000}); });
            }},
        {"all rows at once",
            [&] {
                const auto store = copy();
                // Held while the statement runs directly on the store's database, and taken before
                // the clock starts. As the IDs begin at 1, the statement matches 500,000 rows, the
                // amount given to the comparison.
                const auto guard = store->lock();
                return measure::secondsFor([&] {
                    guard.database().execute(
                        "DELETE FROM events WHERE event_id <= " + std::to_string(older.upperInclusive));
                });
            }},
        static_cast<double>(older.upperInclusive), "events");
}
