/*
 * Scans two practice backups and holds the results against other sources: a plain reading of both
 * folders, the index, and the text of the diagnostics. The fixture makes an older and a newer
 * backup with a round of random work before each. StoredScan walks them job by job and keeps what
 * is done and left in a store file, while other tests walk them in memory. ScanSetBuilder turns
 * the rows into change entries where these are compared with the plain reading.
 */
#include "Examples/PracticeMachine/Indexed/IndexedMachine.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Scan/LiveBackupTree.h"
#include "Sources/Scan/ScanIndexComparison.h"
#include "Sources/Scan/ScanSetBuilder.h"
#include "Sources/Scan/TreeScan.h"
#include "Sources/Scanner/ScanDiagnostics.h"
#include "Tests/Sources/Scan/Practice/PlainComparison.h"
#include "Tests/Support/Practice/RandomUser.h"

#include <cstdlib>
#include <filesystem>
#include <gmock/gmock.h>
#include <sys/fsuid.h>
#include <sys/stat.h>

using namespace corvane;
using testing::IsEmpty;
namespace files = platform::files;
namespace paths = platform::paths;

namespace {

constexpr std::int64_t noLimit = INT64_MAX;
const StopTest never = [] { return false; };
using Changes = std::map<std::string, std::string>;

// The seed is 1 unless the environment names another, so runs start the random user alike by
// default. The cast keeps the lower 32 bits of a larger number.
std::uint32_t seed()
{
    std::int64_t value = 1;
    if (const char* text = std::getenv("CORVANE_TEST_SEED"))
        platform::parseNumber(text, value);
    return static_cast<std::uint32_t>(value);
}

/// Scans the way the scanner does: the store knows all that is done and left to do.
class StoredScan {
public:
    StoredScan(std::string file, TreeScan trees, std::string scope)
        : file_(std::move(file)), trees_(std::move(trees)), scope_(std::move(scope)), store_(open())
    {}

    void begin()
    {
        store_->beginWalk(keys, "older", "newer", {1});
        record({}, trees_.list(scope_));
    }

    /// Up to so many jobs; false when none is left.
    bool goOn(int jobs, const StopTest& shouldStop = never)
    {
        // With no jobs allowed the loop is skipped and the answer is true, even if nothing is
        // left. It is also true when the last job was just done; the next call with a job to spend
        // finds the frontier empty.
        for (; jobs > 0; --jobs) {
            const std::vector<BackupScanStore::FrontierEntry> frontier = store_->frontier(keys);
            if (frontier.empty())
                return false;
            // The job is reported as done in the same batch as what it found. If the step throws,
            // record() is not reached, so the job stays in the frontier and is taken up again
            // later.
            record({frontier.back().seq}, trees_.step(frontier.back().job, shouldStop));
        }
        return true;
    }

    /// As after a launch.
    void reopen()
    {
        // The old store is let go first; assigning alone would open the file a second time while
        // the first store still had it open.
        store_.reset();
        store_ = open();
    }

    std::vector<ChangeEntry> entries()
    {
        // Pages of 7 make the loading cross page borders often; the consumer strings them together
        // in the order in which they come.
        std::vector<ChangeEntry> all;
        ScanSetBuilder::loadEntries(*store_, keys, scope_, 7,
            [&](std::vector<ChangeEntry> entries) { all.insert(all.end(), entries.begin(), entries.end()); });
        return all;
    }

    BackupScanStore& store() { return *store_; }

    static constexpr BackupScanStore::PairKeys keys{1, 2};

private:
    std::unique_ptr<BackupScanStore> open() const { return BackupScanStore::openForScanning(file_); }

    void record(std::vector<std::int64_t> done, const ScanStep& step)
    {
        // Everything a step yields goes into one batch: its rows, the finished job, the visited
        // count, an error if there was one, and the new jobs. Split over several saves, a reopened
        // store could know a job as done without knowing what it led to.
        BackupScanStore::Batch batch{.olderKey = keys.older, .newerKey = keys.newer, .rows = step.rows};
        batch.popped = std::move(done);
        batch.visited = step.visited;
        if (step.error)
            batch.errors.push_back(*step.error);
        for (const ScanJob& job : step.jobs)
            batch.pushed.push_back({++lastSeq_, job});
        store_->save(batch, {2});
    }

    const std::string file_;
    const TreeScan trees_;
    const std::string scope_;
    // Must stay below file_: members are initialised in the order of their declaration, and open()
    // reads file_ while this one is being made.
    std::unique_ptr<BackupScanStore> store_;
    // Kept here and not in the store, so it survives reopen() and the numbers go on rising. The
    // first job gets 1, and no two jobs of one scan share a number.
    std::int64_t lastSeq_ = 0;
};

class ScannedBackups : public testing::Test {
protected:
    // The order matters: what is written before the first backUp() is in both backups unless
    // changed later, and what follows is the difference. Besides the random work there are fixed
    // hard cases: names that are not UTF-8, one with a line break, and a link to nowhere that is
    // replaced by another, so links have to be read and not followed.
    ScannedBackups()
    {
        machine.addDisk("Backups");
        machine.makeFolder("Documents");
        machine.write("other/M\xFCnze\n.txt", "not UTF-8");
        std::filesystem::create_symlink("nowhere", machine.path("other/link"));
        user.work(60);
        older = machine.backUp();
        machine.write("other/M\xFCnze\n.txt", "still not");
        machine.write("other/F\xFC/\xFF", "nor this");
        machine.remove("other/link");
        std::filesystem::create_symlink("elsewhere", machine.path("other/link"));
        user.work(40);
        newer = machine.backUp();
    }

    /// The backup of the data volume.
    std::shared_ptr<const BackupTree> tree(const PracticeBackup& backup) const
    {
        // Cuts as many characters from the end as the home path has, which needs a backup home
        // that ends with that path. With the home /Users/me, a backup home of /B/Data/Users/me
        // leaves /B/Data.
        return LiveBackupTree::open(
            backup.home.substr(0, backup.home.size() - machine.home().size()), [] { return true; });
    }
    // The newer backup comes first, as the side the walk begins from; the first flag says whether
    // it is begun backward, from the older one.
    TreeScan trees() const { return {tree(newer), tree(older), false, true}; }
    StoredScan storedScan() const { return {machine.path("../scan.sqlite"), trees(), machine.home()}; }

    /// By the path from the home folder on.
    Changes changes(const std::vector<ChangeEntry>& entries) const
    {
        Changes changes;
        for (const ChangeEntry& entry : entries)
            changes[entry.path.substr(machine.home().size())] = caseName(entry.change);
        return changes;
    }

    IndexedMachine machine;
    // Declared after machine, which has to exist before the user can be made from it.
    RandomUser user{machine, seed()};
    PracticeBackup older;
    PracticeBackup newer;
};

TEST_F(ScannedBackups, DifferAsAPlainComparisonSays)
{
    const Changes expected = plainComparison(older.home, newer.home);
    // Makes sure that the comparison itself sees the odd name; otherwise both sides could miss it
    // and still agree.
    EXPECT_EQ(expected.at("/other/M\xFCnze\n.txt"), "modified");

    StoredScan scan = storedScan();
    scan.begin();
    // Far more jobs than there are folders to walk, so false means that the frontier was emptied
    // and not that the count ran out.
    EXPECT_FALSE(scan.goOn(100'000));
    const std::vector<ChangeEntry> entries = scan.entries();
    EXPECT_EQ(changes(entries), expected);
    for (const ChangeEntry& entry : entries) {
        if (entry.movedFrom) {
            // A move is claimed from the older backup to the newer one, so each path is looked up
            // in its own backup. Both must be the same inode, or the claim rests on a mere
            // likeness.
            const auto from = files::info(older.home + entry.movedFrom->substr(machine.home().size()));
            const auto to = files::info(newer.home + entry.path.substr(machine.home().size()));
            EXPECT_EQ(from.value().inode, to.value().inode) << entry.path;
        }
    }

    // In memory, and begun from either backup, it comes to the same.
    for (const bool isBackward : {false, true}) {
        // Both the trees and the flag are swapped. The same flag goes to ScanSetBuilder below,
        // which needs it to tell older from newer; the entries must then match in content and in
        // order.
        const TreeScan scanned{tree(isBackward ? older : newer), tree(isBackward ? newer : older), isBackward, true};
        const std::optional<InMemoryScan> found =
            scanned.inMemoryScan({machine.home()}, noLimit, {[](std::int64_t) { return 0; }}, never);
        EXPECT_THAT(found->errors, IsEmpty());
        EXPECT_EQ(ScanSetBuilder::entries(found->rows, isBackward, machine.home()), entries) << isBackward;
    }
}

TEST_F(ScannedBackups, AgreeWithTheIndex)
{
    machine.index();
    // Each round compares one pair of backups and then moves on: the newer becomes the older, and
    // fresh work is backed up and indexed for the next round.
    for (int backup = 0; backup < 3; ++backup) {
        const std::optional<InMemoryScan> found =
            trees().inMemoryScan({machine.home()}, noLimit, {[](std::int64_t) { return 0; }}, never);
        // A path that the tree does not know comes back as nullopt, which the comparison has to be
        // told as Absent.
        const auto lookUp = [&](const PracticeBackup& in, const std::string& path) -> ScanIndexComparison::Lookup {
            if (const std::optional<ScanItem> item = tree(in)->item(path))
                return *item;
            return ScanIndexComparison::Absent();
        };
        const ScanIndexComparison comparison = ScanIndexComparison::compare(found->rows, machine.changes(newer), {}, 20,
            {}, [&](const std::string& path) { return std::pair(lookUp(older, path), lookUp(newer, path)); });
        EXPECT_FALSE(comparison.disagrees()) << testing::PrintToString(comparison.countsByName());
        for (const BackupScanStore::Sample& sample : comparison.samples) {
            const auto standsForIt = [&](const ChangeEntry& entry) { // a replaced folder
                return entry.isUnit && platform::paths::isInside(sample.path, entry.path);
            };
            // What only the scan has is allowed if it lies inside a unit of the index, since the
            // index then names the folder and not its contents. Only samples are looked at here,
            // up to 20 of a category.
            EXPECT_TRUE(
                !sample.category.starts_with("onlyScan") || std::ranges::any_of(machine.changes(newer), standsForIt))
                << sample.path;
        }
        // Two empty results would not disagree either; this makes sure that something was
        // compared.
        EXPECT_GT(comparison.agreedCount(), 0);

        user.work(25);
        older = newer;
        newer = machine.backUp();
        machine.index();
    }
}

TEST_F(ScannedBackups, AreScannedInAnyNumberOfPieces)
{
    StoredScan scan = storedScan();
    scan.begin();
    // The pieces are 1, 2, 3 and 0 jobs long, over and over, with the store reopened after each. A
    // piece of 0 does no work and answers true, so the loop goes on.
    for (int jobs = 1; scan.goOn(jobs % 4); ++jobs)
        scan.reopen();
    EXPECT_EQ(changes(scan.entries()), plainComparison(older.home, newer.home));
}

TEST_F(ScannedBackups, MayGoAwayAndComeBack)
{
    StoredScan scan = storedScan();
    scan.begin();
    ASSERT_TRUE(scan.goOn(2));
    machine.detach("Backups");
    try {
        scan.goOn(1);
        ADD_FAILURE() << "there is nothing to read";
    } catch (const BackupTreeError& error) {
        EXPECT_TRUE(error.isGone()) << error.what();
    }
    machine.attach("Backups");
    // The same scan goes on with the same trees. The job that failed was never recorded as done,
    // so nothing has to be started over.
    EXPECT_FALSE(scan.goOn(100'000));
    EXPECT_EQ(changes(scan.entries()), plainComparison(older.home, newer.home));
}

TEST_F(ScannedBackups, HaveFoldersThatNobodyMayRead)
{
    machine.write("locked/a.txt", "one");
    ::chmod(machine.path("locked").c_str(), 0);
    older = machine.backUp();
    machine.write("locked/a.txt", "two");
    machine.write("open.txt", "one");
    newer = machine.backUp();
    const std::string machineFolder = paths::parent(paths::parent(machine.home()));
    // Opens the folders above both homes to everybody. A user needs search permission in each
    // folder on the way, and without it the refusal would come long before the locked folder is
    // reached.
    for (const std::string& home : {older.home, newer.home})
        for (std::string folder = home; paths::isInside(folder, machineFolder); folder = paths::parent(folder))
            ::chmod(folder.c_str(), 0755);

    const TreeScan scanned = trees();
    // Changes the user for file access only and returns the previous one, which is put back below
    // before anything is checked. The trees are opened beforehand, still with the old rights.
    const int self = ::setfsuid(65534); // nobody
    const ScanStep step = scanned.step({machine.home() + "/locked", ScanJob::Mode::compare}, never);
    const std::optional<InMemoryScan> all =
        scanned.inMemoryScan({machine.home()}, noLimit, {[](std::int64_t) { return 0; }}, never);
    ::setfsuid(static_cast<uid_t>(self));
    EXPECT_EQ(step.error, BackupTreeError::unreadable(machine.home() + "/locked", EACCES));
    EXPECT_THAT(all->errors, testing::Contains(*step.error)); // the engine's own folders are closed as well
    // The file in the locked folder did change, but it is not reported: a folder that cannot be
    // read yields an error and no rows about its contents.
    EXPECT_EQ(changes(ScanSetBuilder::entries(all->rows, false, "/")), (Changes{{"/open.txt", "added"}}));
}

TEST_F(ScannedBackups, AreKnownToTheDiagnostics)
{
    const ScanDiagnostics diagnostics = ScanDiagnostics::gather(std::nullopt, 60);
    // Ends the test here if gathering timed out, before lines are picked by their number.
    ASSERT_FALSE(diagnostics.timedOut);
    const std::vector<std::string> lines = diagnostics.text(machine.home());
    EXPECT_EQ(lines[1], "Destinations: 1 (local); preferences say unknown");
    EXPECT_EQ(lines[2], "Mount point reported: yes");
    EXPECT_EQ(lines[3], "Volume: apfs, mounted there");
    EXPECT_THAT(lines[4], testing::MatchesRegex("Disk device: disk[0-9s]+, node present, not this Mac's own"));
    EXPECT_THAT(lines[6], testing::StartsWith("Disk lookup now: found disk"));
    // No line may hold a slash, and so no path, nor the name of the disk.
    for (const std::string& line : lines)
        EXPECT_THAT(line, testing::Not(testing::AnyOf(testing::HasSubstr("/"), testing::HasSubstr("Backups"))));
}

} // namespace
