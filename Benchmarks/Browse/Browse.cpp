/*
 * Times what a user of the store browser waits for, and checks each answer as it goes. main has
 * two stores written by child processes, takes the best rsync time over a BackupPair, and then
 * sends each request through report and timeRequest. The expected numbers come from BusyStore's
 * constants and from how its write function spreads the paths, so a change there must be matched
 * in the checks here. At the end come the growth with store size, the peak memory and the closing
 * comparison.
 */
#include "Benchmarks/BackupPair.h"
#include "Benchmarks/Browse/BusyStore.h"
#include "Benchmarks/Measure.h"
#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/StoreBrowser/StoreBrowser.h"
#include "Tests/Support/TestFolder.h"

#include <cstdlib>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

// The browser's requests over a store of 200 backups with a million changes, against rsync's comparison of a single
// pair of backups. Every request is timed on a new browser, with the opening of the store and with empty caches. The
// system's file cache is warm on both sides.

namespace {

using namespace corvane;
using measure::BusyStore;
using Request = std::function<void(StoreBrowser&)>;

constexpr int rounds = 3;

void require(bool condition, const char* what)
{
    if (!condition) {
        std::fprintf(stderr, "wrong answer: %s\n", what);
        std::exit(1);
    }
}

/// In a child process, so that the peak memory of this one is that of browsing.
void writeStore(const BusyStore& store)
{
    // RUSAGE_SELF leaves children out, so the memory for writing does not show up in the peak. The
    // child leaves by _Exit, which runs no destructors: its copy of main's TestFolder must not
    // clean up the folder that the parent still uses.
    const pid_t child = ::fork();
    if (child == 0) {
        store.write();
        std::_Exit(0);
    }
    int status = -1;
    require(child > 0 && ::waitpid(child, &status, 0) == child && status == 0, "the store was not written");
}

// Both times start at the largest double, so that the first measured round always replaces them.
struct Timing {
    double first = std::numeric_limits<double>::max();
    double again = first; // on the same browser
};

// Keeps the fastest of several rounds, each with a new browser. The two minimums are taken
// separately and may come from different rounds.
Timing timeRequest(const BusyStore& store, const Request& request, int count = rounds)
{
    Timing best;
    for (int round = 0; round < count; ++round) {
        // Started before the browser is made, so that the first time includes the opening of the
        // store.
        const measure::Stopwatch watch;
        StoreBrowser browser(store.file, std::make_shared<LiveFileSystem>(), store.home);
        browser.backupList = StoreBrowser::urlBox(store.preferencesFile());
        browser.placeholders = [&] {
            return PlaceholderScan::scan(PlaceholderScan::roots(store.home), PlaceholderScan::defaultLimit, store.now);
        };
        request(browser);
        best.first = std::min(best.first, watch.seconds());
        best.again = std::min(best.again, measure::secondsFor([&] { request(browser); }));
    }
    return best;
}

/// As the window asks for it.
void listAllChanges(StoreBrowser& browser)
{
    require(browser.locations().size() == 1, "locations");
    require(browser.backups(std::nullopt).size() == BusyStore::backupCount, "backups");
    const ChangeListing listing = browser.changes({.limit = 2'000, .overrides = {}, .maxBackups = 50});
    require(listing.entryCount() == 2'000 && listing.isTruncated, "the listing's length");
    // Every tenth pending event is a visible document and the rest lie in hidden folders: 2,000 /
    // 10 = 200.
    require(listing.groups[0].changes().size() == BusyStore::pendingEvents / 10, "not backed up yet");
    require(listing.groups[1].hidden.counts.total() == BusyStore::hiddenInBackup, "hidden changes");
    require(listing.groups[1].changes().front().changedAt.has_value(), "times");
}

/// How much longer the first listing takes in the large store. The two take turns, so that other load weighs on both.
double growth(const BusyStore& small, const BusyStore& large)
{
    double inSmall = std::numeric_limits<double>::max();
    double inLarge = inSmall;
    for (int round = 0; round < 10; ++round) {
        inSmall = std::min(inSmall, timeRequest(small, listAllChanges, 1).first);
        inLarge = std::min(inLarge, timeRequest(large, listAllChanges, 1).first);
    }
    return inLarge / inSmall;
}

} // namespace

int main()
{
    const TestFolder folder;
    // Both stores share one home folder; in the smaller one, each daily backup holds a tenth of
    // the changes.
    const BusyStore store{folder / "store.sqlite", folder / "home", platform::Time::now()};
    const BusyStore smallStore{folder / "small.sqlite", store.home, store.now, 10};
    writeStore(store);
    writeStore(smallStore);
    const measure::BackupPair backups(folder.path());
    double rsync = std::numeric_limits<double>::max();
    for (int round = 0; round < rounds; ++round)
        rsync = std::min(rsync, backups.runRsync());

    std::printf("%-28s %9s %9s %18s\n", "", "first", "again", "rsync over first");
    const auto report = [&](const char* name, const Request& request) {
        const Timing timing = timeRequest(store, request);
        std::printf("%-28s %7.3f s %7.3f s %18.1f\n", name, timing.first, timing.again, rsync / timing.first);
        // Shows each line at once, while the slower requests are still to come.
        std::fflush(stdout);
        return timing;
    };
    const Timing listing = report("All Changes", listAllChanges);
    report("At a Glance", [&](StoreBrowser& browser) {
        const Glance glance = browser.glance({.now = store.now, .overrides = {}});
        require(
            glance.backups.size() >= 29 && glance.changed().total > 0 && glance.deleted().total > 0 && glance.pending,
            "At a Glance");
    });
    report("search, rare word", [](StoreBrowser& browser) {
        // Backups 20, 40 and so on up to 200 each hold one such document: 200 / 20 = 10.
        require(browser.search(BusyStore::rareWord, 200).results.size() == BusyStore::backupCount / 20, "rare word");
    });
    report("search, common word", [](StoreBrowser& browser) {
        const SearchListing found = browser.search(BusyStore::commonWord, 200);
        // Each backup of this store has ten visible documents with the common word, 2,000 in all,
        // so they can fill the limit of 200 before a hidden one is needed.
        require(found.results.size() == 200 && found.isTruncated && !found.results.back().hidden, "common word");
    });
    report("one history", [&](StoreBrowser& browser) {
        // The diary changed in each of the 200 sets, which makes 200 versions after the one it
        // began with.
        require(browser.history(store.diary()).versions.size() == BusyStore::backupCount + 1, "history");
    });
    const Timing risk = report("Last Copy at Risk", [&](StoreBrowser& browser) {
        require(!browser.lastCopyAtRisk({store.now, {}, 500}).items.empty(), "last copies");
    });
    std::printf("again over first: All Changes %.2f, Last Copy at Risk %.2f\n", listing.again / listing.first,
        risk.again / risk.first);
    std::printf("first All Changes, when the daily backups hold ten times as much: %.2f times as long\n",
        growth(smallStore, store));
    rusage usage{};
    ::getrusage(RUSAGE_SELF, &usage);
    // Linux reports ru_maxrss in kilobytes, hence the division.
    std::printf("peak memory %ld MB\n", usage.ru_maxrss / 1024);

    measure::compare("browse", {"opening and All Changes", [&] { return timeRequest(store, listAllChanges, 1).first; }},
        {"rsync -a -n --delete -i, one pair", [&] { return backups.runRsync(); }}, 1, "answers");
}
