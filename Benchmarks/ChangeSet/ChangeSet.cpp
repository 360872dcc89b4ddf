/*
 * Measures how long it takes, and how much memory, to turn a journal's events into a change set.
 * fill writes the events to a store on disk once; after that the build only reads them, through an
 * EventTimeline that goes to ChangeSetBuilder. FilesInMemory and NoExclusions answer the builder's
 * questions, so that disk lookups do not blur the result. The store ID "A" and the range from 0 to
 * eventCount appear in fill, in the backup points and in the reading, and must agree.
 */
#include "Benchmarks/Measure.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Indexer/ChangeSetBuilder.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Tests/Support/TestFolder.h"

#include <algorithm>
#include <cstdlib>
#include <random>
#include <sys/resource.h>
#include <unordered_map>

// Three million events of 300,000 paths become a change set, against reading the same events and sorting them by path.
// What the file system and the exclusions say comes from memory.

using namespace corvane;
using platform::concat;

namespace {

constexpr std::size_t eventCount = 3'000'000;
constexpr std::uint32_t fileCount = 300'000;
constexpr std::size_t batchSize = 1'000;

// Thirty files share a folder and 200 folders a project: file 299,999 is in project49, part9999.
std::string filePath(std::uint32_t file)
{
    return concat("/Users/ann/Projects/project", file / 6'000, "/Sources/part", file / 30, "/object-file-", file, ".o");
}

/// Files that are there now; every tenth one was deleted.
class FilesInMemory final : public FileSystemProbe {
public:
    FilesInMemory()
    {
        for (std::uint32_t file = 0; file < fileCount; ++file) {
            if (file % 10 != 0)
                files_.emplace(filePath(file), FileStat{.size = 1000, .mtime = {1.7e9}});
        }
    }

    std::optional<FileStat> stat(const std::string& path) override { return lookup(path).stat(); }
    std::optional<std::vector<std::string>> contentsOfDirectory(const std::string&) override { return std::nullopt; }
    // A path that is not in the map counts as missing, which is how the deleted files appear to
    // the builder.
    FileLookup lookup(const std::string& path) override
    {
        const auto file = files_.find(path);
        return file == files_.end() ? FileLookup::missing() : FileLookup::found(file->second);
    }
    std::optional<FinderFlags> finderFlags(const std::string&) override { return std::nullopt; }
    bool isPackage(const std::string&) override { return false; }

private:
    std::unordered_map<std::string, FileStat> files_;
};

struct NoExclusions final : ExclusionChecker {
    std::set<std::string> excludedPaths(const std::set<std::string>&) override { return {}; }
};

/// Bursts of changes in one folder after another, as programs make them. Each file begins with its creation.
void fill(JournalStore& store)
{
    std::mt19937 random(1);
    std::vector<bool> exists(fileCount);
    std::vector<ChangeEvent> batch;
    std::uint32_t folder = 0;
    for (std::uint64_t id = 1; id <= eventCount; ++id) {
        // Picks one of 10,000 folders by its first file: a draw of 12 gives 360, and the burst
        // then touches files 360 to 389, all in part12.
        if (id % 40 == 1)
            folder = static_cast<std::uint32_t>(random() % (fileCount / 30)) * 30;
        const std::uint32_t file = folder + static_cast<std::uint32_t>(random() % 30);
        ChangeEvent& event = batch.emplace_back();
        event.eventID = id;
        event.path = filePath(file);
        // Only the first event of a file is a creation. The file ID stays the same through all its
        // events, and the 1 added keeps it from being zero.
        event.kind = exists[file] ? ChangeEvent::Kind::modified : ChangeEvent::Kind::created;
        event.fileID = file + 1;
        exists[file] = true;
        // Full batches only: eventCount has to be a multiple of batchSize, or the last events
        // would be missing although the coverage below includes them.
        if (batch.size() == batchSize) {
            store.append(batch);
            batch.clear();
        }
    }
    store.extendCoverage({"/", 0, eventCount, "A"});
}

BackupPoint backup(double second, std::uint64_t eventID)
{
    BackupPoint point;
    point.date = platform::Time{second};
    point.lastEventID = eventID;
    point.fsEventStoreUUID = "A";
    return point;
}

// A high-water mark that never falls, in kilobytes on Linux before the division.
double peakMegabytes()
{
    rusage usage{};
    ::getrusage(RUSAGE_SELF, &usage);
    return static_cast<double>(usage.ru_maxrss) / 1024;
}

} // namespace

int main()
{
    const TestFolder folder;
    const auto store = JournalStore::open(folder / "journal", {});
    fill(*store);
    const ChangeSetBuilder builder{
        .fs = std::make_shared<FilesInMemory>(), .exclusions = std::make_shared<NoExclusions>()};
    // The two points enclose every event, so the whole journal goes into the set.
    const BackupPoint older = backup(1e9, 0);
    const BackupPoint newer = backup(1e9 + 3600, eventCount);

    const double before = peakMegabytes();
    std::size_t entries = 0;
    // Starts from an empty timeline each time, so that repeated runs do the same work. The batches
    // are added as they are read, without first collecting all the events in one list.
    const auto build = [&] {
        EventTimeline timeline({}, 0, 0);
        const auto head = store->readCoveredEvents("/Users", 0, "A",
            [&](const std::vector<ChangeEvent>& batch) { timeline.extend(batch, batch.back().eventID); });
        timeline.extend({}, *head);
        entries = builder.build("/Users", older, newer, timeline, KnownStates(), true).entries.size();
    };
    // The first build is measured alone because the peak cannot show later ones that need no more
    // memory. The difference is only what goes beyond the peak reached while filling the store.
    const double first = measure::secondsFor(build);
    std::printf("%zu entries; the first time %.2f s and %.0f MB above the %.0f MB before\n", entries, first,
        peakMegabytes() - before, before);

    measure::compare("changeset", {"events become a change set", [&] { return measure::secondsFor(build); }},
        {"the same events, read and sorted by path",
            [&] {
                return measure::secondsFor([&] {
                    std::vector<ChangeEvent> events = store->events("/Users", 0, eventCount);
                    // A stable sort keeps the events of one path in the order in which they were
                    // read.
                    std::ranges::stable_sort(events, {}, &ChangeEvent::path);
                });
            }},
        eventCount, "events");
}
