#include "Benchmarks/Measure.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Scan/BackupScanStore.h"
#include "Sources/Scan/LiveBackupTree.h"
#include "Sources/Scan/ScanSetBuilder.h"
#include "Sources/Scan/TreeScan.h"
#include "Tests/Support/TestFolder.h"

#include <cstdlib>
#include <filesystem>

// What differs between two backups of many files, of which a few hundred changed: found by the scanner, with all that
// it keeps of it, and by rsync, which only prints it.

using namespace corvane;
using platform::concat;
namespace files = platform::files;
namespace fs = std::filesystem;

namespace {

constexpr int outerFolders = 300;
constexpr int innerFolders = 10;
constexpr int filesInEach = 100;
constexpr double fileCount = double(outerFolders) * innerFolders * filesInEach;
constexpr int changedFiles = 300;

std::string filePath(const std::string& backup, int outer, int inner, int file)
{
    return concat(backup, "/folder ", outer, "/folder ", inner, "/document number ", file, ".txt");
}

/// The second backup has links to the first one's files, in folders of its own.
void makeBackups(const std::string& older, const std::string& newer)
{
    for (int outer = 0; outer < outerFolders; ++outer) {
        for (int inner = 0; inner < innerFolders; ++inner) {
            files::createFolders(platform::paths::parent(filePath(older, outer, inner, 0)));
            files::createFolders(platform::paths::parent(filePath(newer, outer, inner, 0)));
            for (int file = 0; file < filesInEach; ++file) {
                const std::string path = filePath(older, outer, inner, file);
                files::writeQuickly(path, "contents");
                fs::create_hard_link(path, filePath(newer, outer, inner, file));
            }
        }
    }
    for (int change = 0; change < changedFiles; ++change) {
        const std::string path =
            filePath(newer, change * 7 % outerFolders, change % innerFolders, change % filesInEach);
        files::remove(path);
        files::writeQuickly(path, "new contents");
    }
}

void check(std::size_t found)
{
    if (found != changedFiles) {
        std::fprintf(stderr, "%zu changes were found\n", found);
        std::exit(1);
    }
}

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
        std::vector<BackupScanStore::FrontierEntry> jobs;
        std::int64_t lastJob = 0;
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
            if (batch.popped.size() == foldersInBatch || jobs.empty()) {
                store->save(batch, {2});
                batch = {.olderKey = keys.older, .newerKey = keys.newer};
            }
        }
        store->markBuilt(keys, {3});
        std::size_t found = 0;
        ScanSetBuilder::loadEntries(
            *store, keys, "/", 10'000, [&](const std::vector<ChangeEntry>& entries) { found += entries.size(); });
        check(found);
    });
    for (const char* suffix : {"", "-wal", "-shm"})
        files::remove(storeFile + suffix);
    return seconds;
}

double runRsync(const std::string& folder)
{
    return measure::secondsFor([&] {
        const auto result = platform::runProcess(
            "/usr/bin/rsync", {"-a", "-n", "--delete", "-i", folder + "/newer/", folder + "/older/"}, 600);
        std::size_t found = 0;
        for (const std::string& line : platform::split(result->output, '\n'))
            found += line.starts_with(">f");
        check(found);
    });
}

} // namespace

int main()
{
    const TestFolder folder;
    makeBackups(folder / "older", folder / "newer");
    measure::compare("scan", {"scan of two backups", [&] { return scan(folder.path()); }},
        {"rsync -a -n --delete -i", [&] { return runRsync(folder.path()); }}, 2 * fileCount, "files");
}
