/*
 * Checks the SQLite store that keeps the results of backup scans. The first fixture works on a
 * real path in a temporary folder, so that versions, permissions and damage can be tested. The
 * other two use a store in memory and fill it through its public calls before they read it back. A
 * pair goes from pending through a walk, whose batches add rows, errors and open jobs, to built.
 * Moves and the removal of old checks are worked out from what was saved before, so the setup of
 * each test decides its outcome.
 */
#include "Platform/Foundation/Text.h"
#include "Sources/Scan/BackupScanStore.h"
#include "Tests/Support/TestFolder.h"

#include <cerrno>
#include <gmock/gmock.h>

using namespace corvane;
using platform::concat;
using platform::Database;
using platform::Time;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;
using testing::UnorderedElementsAre;
using Kind = ScanItem::Kind;
using Keys = BackupScanStore::PairKeys;
using State = BackupScanStore::State;
namespace files = platform::files;

namespace {

// Gives back the message of a StoreError, or an empty string if the work threw nothing. Other
// kinds of exception pass through and fail the test.
template <class Work>
std::string failure(const Work& work)
{
    try {
        work();
    } catch (const BackupScanStore::StoreError& error) {
        return error.what();
    }
    return "";
}

// MARK: The file

class ScanFile : public testing::Test {
protected:
    // The connection is a temporary that ends with the statement, before the store under test
    // opens the same path.
    void make(const std::string& sql) const { Database(file, Database::Access::readWrite, 1000).execute(sql); }

    TestFolder folder;
    // Must stay below folder, because members are initialised in the order of their declaration
    // and this one needs the path. The file itself does not exist until a test makes it.
    std::string file = folder / "store.sqlite";
};

TEST_F(ScanFile, LiesBesideTheIndex)
{
    // The usual index name gives the plain store name. Another index name is put in front, so that
    // two indexes in one folder do not share a scan file.
    EXPECT_EQ(BackupScanStore::storeURL("/a/change-index.sqlite"), "/a/backup-scan.sqlite");
    EXPECT_EQ(BackupScanStore::storeURL("/a/scratch.sqlite"), "/a/scratch-backup-scan.sqlite");
    EXPECT_EQ(BackupScanStore::lockURL("/a/backup-scan.sqlite"), "/a/backup-scan.sqlite.lock");
}

TEST_F(ScanFile, IsMadeForTheScannerAlone)
{
    const std::string deep = folder / "new/folder/scan.sqlite";
    // Opening for reading must fail without making anything, not even the parent folders, which
    // the next check looks for.
    EXPECT_EQ(failure([&] { BackupScanStore::openExisting(deep); }), "backup scan store: no scan file at " + deep);
    EXPECT_FALSE(files::exists(folder / "new"));

    // The returned store is dropped at the end of this statement, so the value read further down
    // has to come from the file.
    BackupScanStore::openForScanning(deep)->setMeta("progress", "1/2");
    EXPECT_EQ(files::info(folder / "new/folder")->mode, 0700u);
    EXPECT_EQ(BackupScanStore::userVersion(deep), 2);
    // In SQLite, 2 stands for incremental auto-vacuum. The mode has to be chosen before the first
    // table is made, so a new file is the place to check it.
    EXPECT_EQ(Database(deep, Database::Access::readOnly, 1000).integer("PRAGMA auto_vacuum"), 2);
    const auto existing = BackupScanStore::openExisting(deep);
    EXPECT_EQ(existing->metaValue("progress"), "1/2");
    // A store from openExisting can read but not write. The last check of this test shows that the
    // refused write left the old value.
    EXPECT_THAT(failure([&] { existing->setMeta("progress", "2/2"); }), HasSubstr("readonly"));
    EXPECT_EQ(BackupScanStore::openForScanning(deep)->metaValue("progress"), "1/2");
}

TEST_F(ScanFile, OfALaterVersionStaysAsItIs)
{
    make("CREATE TABLE later(a); PRAGMA user_version = 3");
    // Comparing the whole file byte by byte shows that neither way of opening wrote to it, not
    // even to its header.
    const std::string before = files::read(file);
    const std::string expected = "backup scan store: schema version 3 is newer than this build (2)";
    EXPECT_EQ(failure([&] { BackupScanStore::openForScanning(file); }), expected);
    EXPECT_EQ(failure([&] { BackupScanStore::openExisting(file); }), expected);
    EXPECT_EQ(files::read(file), before);
}

TEST_F(ScanFile, OfAnEarlierKindIsReplaced)
{
    make("CREATE TABLE shadow(a); PRAGMA user_version = 1");
    // A reader only reports the earlier schema and leaves version 1 in place. Replacing the file
    // is left to openForScanning, after which the old table is gone and no pair is there.
    EXPECT_EQ(failure([&] { BackupScanStore::openExisting(file); }),
        concat("backup scan store: ", file,
            " is an earlier scan file (schema 1, the shadow scans); the app makes it again at its next launch"));
    EXPECT_EQ(BackupScanStore::userVersion(file), 1);
    EXPECT_THAT(BackupScanStore::openForScanning(file)->pairs(), IsEmpty());
    EXPECT_FALSE(Database(file, Database::Access::readOnly, 1000).hasTable("shadow"));
}

TEST_F(ScanFile, ThatIsDamagedIsNeverDeleted)
{
    // These bytes lack the SQLite header, so no version can be read. Unlike a file of an earlier
    // version, this one must not be replaced: opening for scanning fails and the content stays.
    const std::string garbage(8192, 'x');
    files::writeAtomically(file, garbage);
    EXPECT_EQ(BackupScanStore::userVersion(file), std::nullopt);
    EXPECT_EQ(failure([&] { BackupScanStore::openForScanning(file); }), "backup scan store: file is not a database");
    EXPECT_EQ(files::read(file), garbage);
    // A folder stands where the file should be, so opening fails before there is any content to
    // judge.
    EXPECT_EQ(
        failure([&] { BackupScanStore(folder.path(), false); }), "backup scan store: cannot open " + folder.path());
}

// MARK: Pairs

class ScanStore : public testing::Test {
protected:
    static constexpr Keys keys{100, 200};

    // Takes the item's name from the path, so that the two agree. Rows share inode 1 unless a test
    // passes another, which matters wherever rows are matched by inode.
    static ScanRow row(const std::string& path, ScanChange change, std::uint64_t inode = 1, Kind kind = Kind::file,
        std::int64_t size = 0, std::optional<ScanChange> side = std::nullopt)
    {
        return {path, change, {platform::paths::lastComponent(path), kind, inode, size, 5}, false, std::nullopt, side};
    }

    // Saves a batch that holds nothing but rows. Such a batch does not count as progress, so it
    // leaves the failure counters of the pair as they are.
    void save(std::vector<ScanRow> rows, Keys pair = keys)
    {
        BackupScanStore::Batch batch{.olderKey = pair.older, .newerKey = pair.newer};
        batch.rows = std::move(rows);
        store->save(batch, {1});
    }

    // Reads one page for the fixture's pair only, so a row of another pair that turns up here
    // means that the pairs are mixed.
    std::vector<std::string> paths(const std::optional<std::string>& folder,
        const std::optional<std::string>& after = std::nullopt, std::int64_t limit = 100)
    {
        std::vector<std::string> paths;
        for (const ScanRow& found : store->rowsPage(keys, folder, after, limit))
            paths.push_back(found.path);
        return paths;
    }

    std::unique_ptr<BackupScanStore> store = BackupScanStore::openInMemory();
};

TEST_F(ScanStore, FollowsAPairFromPendingToBuilt)
{
    store->insertPending(keys, "a", "b", {10});
    store->insertPending(keys, "other", "names", {11});
    // The flag chooses the counter, and the result is the new value of that counter alone: two
    // open failures give 1 and 2, and the permanent one then starts at 1.
    EXPECT_EQ(store->recordFailure(keys, "first", false, {20}), 1);
    EXPECT_EQ(store->recordFailure(keys, "second", false, {21}), 2);
    EXPECT_EQ(store->recordFailure(keys, "third", true, {22}), 1);
    // The names stay "a" and "b", because inserting a known pair again changes nothing. The start
    // of the failing time stays at the first failure, 20, while the other times and the error
    // follow the last one, 22.
    BackupScanStore::PairScan pair{.olderKey = 100, .newerKey = 200, .olderName = "a", .newerName = "b"};
    pair.openFailures = 2;
    pair.permanentFailures = 1;
    pair.failedAt = {22};
    pair.failingSince = {20};
    pair.lastError = "third";
    pair.updatedAt = {22};
    EXPECT_EQ(store->pair(keys), pair);

    store->beginWalk(keys, "A", "B", {30});
    save({row("/x", ScanChange::added)});
    // Beginning again drops the rows of the walk before, so a restarted walk cannot mix old
    // results with new ones.
    store->beginWalk(keys, "A", "B", {31});
    EXPECT_EQ(store->rowCount(), 0);
    store->countAttempt(keys, {32});
    save({row("/y", ScanChange::added)});
    EXPECT_EQ(store->pair(keys)->state, State::walking);
    // Two begun walks and one counted attempt make three. The open failures outlast the start of a
    // walk, but the last error does not.
    EXPECT_EQ(store->pair(keys)->attempts, 3);
    EXPECT_EQ(store->pair(keys)->openFailures, 2);
    EXPECT_EQ(store->pair(keys)->lastError, std::nullopt);

    // Ends the run of open failures together with its starting time. The permanent failures stay
    // until the pair is built.
    store->clearOpenFailures(keys);
    EXPECT_EQ(store->pair(keys)->failingSince, std::nullopt);
    EXPECT_EQ(store->pair(keys)->permanentFailures, 1);
    store->markBuilt(keys, {40});
    EXPECT_EQ(store->pair(keys)->state, State::built);
    EXPECT_EQ(store->pair(keys)->finishedAt, Time{40});
    EXPECT_EQ(store->pair(keys)->permanentFailures, 0);
    EXPECT_EQ(store->allRows(keys).size(), 1u);

    // The rows go, but the attempts stay at 3, so the count covers the whole life of the pair and
    // not just its current walk.
    store->resetToPending(keys, {50});
    EXPECT_EQ(store->pair(keys)->state, State::pending);
    EXPECT_EQ(store->pair(keys)->attempts, 3);
    EXPECT_EQ(store->rowCount(), 0);
    store->setLastError(keys, "gone", {51});
    EXPECT_EQ(store->pair(keys)->lastError, "gone");

    store->insertPending({50, 100}, "", "", {1});
    EXPECT_THAT(store->pairs(), ElementsAre(store->pair(keys).value(), store->pair({50, 100}).value()));
    store->deletePair(keys);
    EXPECT_EQ(store->pair(keys), std::nullopt);
    // Without a record of the pair there is nothing to count, so the result is 0 and no error is
    // raised.
    EXPECT_EQ(store->recordFailure(keys, "", false, {1}), 0);
}

TEST_F(ScanStore, SavesABatchAsAWhole)
{
    store->beginWalk(keys, "a", "b", {1});
    const auto unreadable = [](int number) { return BackupTreeError::unreadable(concat("/", number), EACCES); };
    BackupScanStore::Batch batch{.olderKey = 100, .newerKey = 200};
    batch.skipped = 3;
    store->save(batch, {2});
    EXPECT_EQ(store->pair(keys)->skipped, 0); // that alone is not worth a write

    // Job 1 is pushed and popped in the same batch and must not remain in the frontier. Jobs 2 and
    // 3 do, each with its mode. The batch still holds the 3 skipped folders from above, which are
    // written now.
    batch.pushed = {{1, {"/", ScanJob::Mode::compare}}, {2, {"/a", ScanJob::Mode::walkReference}}, {3, {"/b"}}};
    batch.popped = {1};
    batch.visited = 7;
    batch.activeSeconds = 1.5;
    for (int number = 0; number < 498; ++number)
        batch.errors.push_back(unreadable(number));
    store->recordFailure(keys, "", false, {2});
    store->save(batch, {3});
    using Entry = BackupScanStore::FrontierEntry;
    EXPECT_THAT(store->frontier(keys), ElementsAre(Entry{2, {"/a", ScanJob::Mode::walkReference}}, Entry{3, {"/b"}}));
    EXPECT_EQ(store->pair(keys)->openFailures, 0); // it makes progress

    batch = {.olderKey = 100, .newerKey = 200};
    // These errors bring the total to 498 + 4 = 502. The counter must go on even though fewer
    // errors can be read back, so it cannot be derived from the list.
    batch.errors = {unreadable(600), BackupTreeError::gone(), unreadable(601), unreadable(602)};
    store->recordFailure(keys, "", false, {4});
    store->save(batch, {4});
    const BackupScanStore::PairScan pair = store->pair(keys).value();
    EXPECT_EQ(pair.errors, 502);
    EXPECT_EQ(pair.visited, 7);
    EXPECT_EQ(pair.skipped, 3);
    EXPECT_EQ(pair.activeSeconds, 1.5);
    // The failure recorded just before is still counted: a batch with nothing but errors is no
    // progress, unlike the one before it.
    EXPECT_EQ(pair.openFailures, 1);
    EXPECT_EQ(store->scanErrors(keys, 1000).size(), 499u);
    EXPECT_THAT(store->scanErrors(keys, 1), ElementsAre(unreadable(0)));
}

TEST_F(ScanStore, KeepsRowsAsTheyAre)
{
    // The name is not valid UTF-8 and holds a quote and both wildcards of SQL's LIKE, so it must
    // be stored and compared as plain bytes. The inode of UINT64_MAX does not fit SQLite's signed
    // integers as a number and still has to come back unchanged.
    const std::string oddName = "/\xFF\xC3 '%_\"";
    std::vector<ScanRow> rows = {row(oddName, ScanChange::modified, UINT64_MAX, Kind::other, -1),
        row("/folder", ScanChange::removed, 2, Kind::directory),
        row("/folder/a", ScanChange::present, 3, Kind::symlink, 9, ScanChange::removed)};
    rows[0].reference = ScanItem{platform::paths::lastComponent(oddName), Kind::directory, 7, 8, INT64_MIN, true};
    rows[1].isUnit = true;
    rows[1].item.isOtherDevice = true;
    save(rows);
    // The order is that of unsigned bytes: 0xFF comes after "f". With signed bytes the odd name
    // would come first.
    EXPECT_THAT(store->allRows(keys), ElementsAre(rows[1], rows[2], rows[0]));
    // The row inside the removed folder counts as present and not as a second removal. Its side
    // only tells which backup has it.
    EXPECT_THAT(store->changeCounts(keys),
        ElementsAre(Pair(ScanChange::present, 1), Pair(ScanChange::removed, 1), Pair(ScanChange::modified, 1)));
}

TEST_F(ScanStore, ReadsRowsByPages)
{
    // A space (0x20) and "-" (0x2D) sort before "/" (0x2F), and "0" (0x30) right after it. These
    // neighbours of "/a" show that a folder means the path itself and what begins with "/a/", not
    // whatever begins with "/a". The last path has the highest byte and must not fall off the end
    // of the range.
    for (const char* path : {"/a", "/a/b", "/a/c/d", "/a b", "/a-b", "/a0", "/b", "/a/\xFF"})
        save({row(path, ScanChange::added)});
    save({row("/a/other pair", ScanChange::added)}, {200, 300});

    const std::vector<std::string> below = {"/a", "/a/b", "/a/c/d", "/a/\xFF"};
    EXPECT_EQ(paths("/a/"), below);
    // The path below the data volume's mount point names the same folder, so it must find the same
    // rows. The slash at the end above makes no difference either.
    EXPECT_EQ(paths("/System/Volumes/Data/a"), below);
    // The path to go on after is left out itself, so the last path of one page can be passed for
    // the next without a row coming twice.
    EXPECT_THAT(paths("/a", "/a", 2), ElementsAre("/a/b", "/a/c/d"));
    EXPECT_THAT(paths("/a", "/a/\xFF"), IsEmpty());
    EXPECT_EQ(paths("/").size(), 8u);
    EXPECT_EQ(paths("/"), paths(std::nullopt));
    // Without a folder the page runs over all rows in byte order, where "/a/b" follows "/a-b".
    EXPECT_THAT(paths(std::nullopt, "/a-b", 2), ElementsAre("/a/b", "/a/c/d"));
}

TEST_F(ScanStore, FindsWhatMoved)
{
    const auto added = ScanChange::added;
    const auto removed = ScanChange::removed;
    const auto present = ScanChange::present;
    // A move needs one removed and one added row with the same inode and kind, and for files the
    // same size. The folder still matches when its size goes from 5 to 6. Inode 3 has two
    // candidates, inode 4 two sizes, inode 5 two kinds, and inode 7 no removed row. Inodes 8 and 9
    // have only a present or modified row on one side, without a side to go by. Inode 6 matches
    // through the sides of its present rows.
    save({
        row("/file", removed, 1, Kind::file, 5),
        row("/z/file moved", added, 1, Kind::file, 5),
        row("/folder", removed, 2, Kind::directory, 5),
        row("/folder moved", added, 2, Kind::directory, 6),
        row("/links", removed, 3),
        row("/links 1", added, 3),
        row("/links 2", added, 3),
        row("/size", removed, 4, Kind::file, 5),
        row("/size moved", added, 4, Kind::file, 6),
        row("/kind", removed, 5),
        row("/kind moved", added, 5, Kind::symlink),
        row("/folder/in", present, 6, Kind::file, 0, removed),
        row("/folder moved/in", present, 6, Kind::file, 0, added),
        row("/twice 1", added, 7),
        row("/twice 2", added, 7),
        row("/present", present, 8),
        row("/present moved", added, 8),
        row("/changed", ScanChange::modified, 9),
        row("/changed moved", added, 9),
    });
    // Inodes 7 and 8 appear again in another pair of backups. They must not complete a match in
    // the pair under test.
    save({row("/elsewhere", removed, 7), row("/elsewhere moved", added, 8)}, {200, 300});
    // Sorts after every path used here, so it serves as an upper bound that leaves nothing out.
    const std::string last = "/\xFF";

    store->buildMoves(keys, "/");
    using Move = BackupScanStore::Move;
    // Each move is stored under both paths, so it can be looked up from either end. The flag is
    // false for the file that only went along inside its moved folder.
    EXPECT_THAT(store->moves(std::nullopt, last),
        UnorderedElementsAre(Pair("/file", Move{"/z/file moved", true}), Pair("/z/file moved", Move{"/file", true}),
            Pair("/folder", Move{"/folder moved", true}), Pair("/folder moved", Move{"/folder", true}),
            Pair("/folder/in", Move{"/folder moved/in", false}), Pair("/folder moved/in", Move{"/folder/in", false})));
    // The lower bound is left out and the upper one included: "/file" is missing, "/folder" is
    // there, and "/folder moved" lies beyond.
    EXPECT_THAT(store->moves("/file", "/folder"), UnorderedElementsAre(Pair("/folder", Move{"/folder moved", true})));
    // Building again replaces the earlier moves. Nothing is left for this folder, because the
    // other ends of its moves lie outside it.
    store->buildMoves(keys, "/folder");
    EXPECT_THAT(store->moves(std::nullopt, last), IsEmpty());
    store->dropMoves();
    // Dropping must also work when no moves are there.
    store->dropMoves();
}

// MARK: Checks

class ScanChecks : public ScanStore {
protected:
    using Check = BackupScanStore::Check;

    // Gives each check one sample, so that a test can see whether samples go together with their
    // check. The default keys are not among the live ones used below.
    std::int64_t add(Check::Kind kind, double time, const std::string& outcome = "ok", Keys pair = {1, 2})
    {
        Check check{.kind = kind, .scope = "/", .olderKey = pair.older, .newerKey = pair.newer};
        check.checkedAt = {time};
        check.outcome = outcome;
        return store->recordCheck(check, {{"onlyScan", "/a", ""}});
    }
};

TEST_F(ScanChecks, AreKept)
{
    Check check{.kind = Check::Kind::skipped, .scope = "/Users", .olderKey = 1, .newerKey = 2, .path = "/Users/a"};
    check.checkedAt = {12.5};
    check.outcome = "mismatch";
    check.counts = {{"onlyScan", 3}, {"both", 12}};
    check.visited = 15;
    check.seconds = 0.25;
    check.orientation = "backward";
    const std::vector<BackupScanStore::Sample> samples = {{"b", "/2", "x"}, {"a", "/1", ""}};
    // The store assigns the id, and the expected check needs it for the comparison at the end.
    check.id = store->recordCheck(check, samples);
    EXPECT_EQ(store->samples(*check.id), samples);
    const std::int64_t earlier = add(Check::Kind::pair, 3);
    // This check was recorded second but has the earlier time, so the list is ordered by time,
    // oldest first.
    EXPECT_EQ(store->checks().front().id, earlier);
    EXPECT_THAT(store->checks(Check::Kind::skipped), ElementsAre(check));
}

TEST_F(ScanChecks, GoWhenTheyAreOldAndSayNothing)
{
    const auto pair = Check::Kind::pair;
    const auto skipped = Check::Kind::skipped;
    add(pair, 90); // newest first: three good ones stay, with the failed one among them
    add(pair, 80, "failed");
    add(pair, 70);
    add(pair, 60);
    const std::int64_t old = add(pair, 50);
    const std::int64_t failed = add(pair, 49, "failed");
    // A mismatch stays however old it is, since it says something. The next check is just as old
    // and stays only because both its keys are live.
    add(pair, 48, "mismatch");
    add(pair, 47, "ok", {10, 20});
    const std::int64_t halfLive = add(skipped, 46, "ok", {10, 21});
    add(skipped, 55);

    const std::set<std::int64_t> live = {10, 20};
    // With the limit at 55, the good check at 50 goes because three newer good ones exist, and the
    // failed one at 49 goes too. The one at 46 has only one live key, 10 and not 21, which does
    // not protect it. The check at exactly 55 is not old yet.
    EXPECT_THAT(store->oldChecks({55}, live, 3).ids, ElementsAre(old, failed, halfLive));
    EXPECT_EQ(store->countOldChecks({55}, live, 3), 3);
    EXPECT_EQ(store->deleteOldChecks({55}, live, 3), 3);
    // Only deleted checks of pairs are counted here: two of the three, as the third was of a
    // skipped folder.
    EXPECT_EQ(store->metaValue("deletedPairChecks"), "2");
    EXPECT_THAT(store->samples(old), IsEmpty());
    EXPECT_EQ(store->checks().size(), 7u);
    // Without live keys the check at 47 loses its protection and is the one that goes. The count
    // goes up from 2 to 3 and does not start again.
    EXPECT_EQ(store->deleteOldChecks({55}, {}, 3), 1);
    EXPECT_EQ(store->metaValue("deletedPairChecks"), "3");
    store->deleteMeta("deletedPairChecks");
    EXPECT_EQ(store->metaValue("deletedPairChecks"), std::nullopt);
}

} // namespace
