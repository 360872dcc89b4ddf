/*
 * Times a complete scan of two backups against a dry run of rsync over the same pair. The scan
 * walks both trees together from the root, with a stack of jobs in memory, and saves rows and
 * progress to a database in batches. When the stack is empty it marks the result as built, reads
 * it back as change entries and has their number checked.
 */
#include "Benchmarks/BackupPair.h"
#include "Benchmarks/Measure.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Scan/BackupScanStore.h"
#include "Sources/Scan/LiveBackupTree.h"
#include "Sources/Scan/ScanSetBuilder.h"
#include "Sources/Scan/TreeScan.h"
#include "Tests/Support/TestFolder.h"

// What differs between two backups of many files, of which a few hundred changed: found by the scanner, with all that
// it keeps of it, and by rsync, which only prints it.

using namespace corvane;
using platform::concat;
namespace files = platform::files;

namespace {

/// The way the scanner does it: in batches, and then as the entries of a change set.
double scan(const std::string& folder)
{
    const std::string storeFile = concat(folder, "/scan.sqlite");
    const double seconds = measure::secondsFor([&] {
        const auto open = [&](const char* backup) {
            return LiveBackupTree::open(folder + backup, [] { return true; });
        };
        const TreeScan trees{open("/newer"), open("/older"), false, true};
        const std::unique_ptr<BackupScanStore> store = BackupScanStore::openForScanning(storeFile);
        constexpr BackupScanStore::PairKeys keys{1, 2};
        constexpr int foldersInBatch = 200;

        store->beginWalk(keys, "older", "newer", {1});
        BackupScanStore::Batch batch{.olderKey = keys.older, .newerKey = keys.newer};
        // Taken from the back, so the walk goes deep first. Jobs get rising numbers from 1, by
        // which the store can match those popped with those pushed.
        std::vector<BackupScanStore::FrontierEntry> jobs;
        std::int64_t lastJob = 0;
        // Puts a step's result into the current batch, and its new jobs both there and on the
        // stack, which keeps the two in agreement.
        const auto add = [&](ScanStep step) {
            std::ranges::move(step.rows, std::back_inserter(batch.rows));
            batch.visited += step.visited;
            for (const ScanJob& job : step.jobs) {
                jobs.push_back({++lastJob, job});
                batch.pushed.push_back(jobs.back());
            }
        };
        add(trees.list("/"));
        while (!jobs.empty()) {
            const BackupScanStore::FrontierEntry job = jobs.back();
            jobs.pop_back();
            batch.popped.push_back(job.seq);
            add(trees.step(job.job, nullptr));
            // Asked after the step is added, since that may have brought new jobs. The second
            // condition saves the remainder: 450 jobs make batches of 200, 200 and 50.
            if (batch.popped.size() == foldersInBatch || jobs.empty()) {
                store->save(batch, {2});
                // Emptying the batch clears its keys too, so they are set again.
                batch = {.olderKey = keys.older, .newerKey = keys.newer};
            }
        }
        store->markBuilt(keys, {3});
        std::size_t found = 0;
        ScanSetBuilder::loadEntries(
            *store, keys, "/", 10'000, [&](const std::vector<ChangeEntry>& entries) { found += entries.size(); });
        measure::BackupPair::check(found);
    });
    // By now the store has been closed with the job's end. Its file goes, with the two that SQLite
    // may keep beside it, so that the next round starts from nothing.
    for (const char* suffix : {"", "-wal", "-shm"})
        files::remove(storeFile + suffix);
    return seconds;
}

} // namespace

int main()
{
    const TestFolder folder;
    const measure::BackupPair backups(folder.path());
    measure::compare("scan", {"scan of two backups", [&] { return scan(folder.path()); }},
        {"rsync -a -n --delete -i", [&] { return backups.runRsync(); }}, 2 * measure::BackupPair::fileCount, "files");
}
