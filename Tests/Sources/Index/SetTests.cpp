/*
 * Checks how change sets and their entries are stored, replaced, scanned in batches and deleted. A
 * set is identified by its scope and newer key, and a write for the same pair takes the place of
 * the one before. Entries share a table of paths, so the tests also follow which paths and folders
 * remain when their last use is gone. Several tests change the tables with plain SQL or throw from
 * a fault hook, to see what the store makes of foreign data and that a broken write leaves the old
 * set.
 */
#include "Tests/Sources/Index/IndexTest.h"

namespace corvane {

using testing::ElementsAre;
using testing::Optional;

struct SetTest : IndexTest {
    ChangeIndexStore store{file};

    std::vector<std::string> pathsOf(std::int64_t newerKey)
    {
        return paths(store.checkedEntries(*store.changeSetByNewerKey("/home", newerKey)->id));
    }
    // Counts paths that have lost their last use but haven't been removed yet; their folders are
    // not among them.
    std::int64_t candidates() { return *raw().integer("SELECT count(*) FROM paths_gc"); }
};

TEST_F(SetTest, EverythingThatIsWrittenComesBack)
{
    ChangeSetRecord record = set(10, 20);
    record.newerDate = platform::Time{20.25};
    record.lowerID = 5;
    // Above the largest signed 64-bit number, so it comes back only if its bits are kept. The
    // empty note below must stay apart from no note at all.
    record.upperID = 0xFFFF'FFFF'FFFF'FFF0;
    record.rescan = ChangeSetRecord::Rescan::truncated;
    record.note = "";
    // A count from the caller is ignored; the store puts in the 4 entries that it wrote.
    record.entryCount = 99;
    ChangeEntry moved("/home/n\xff", Change::removed, true, true, std::nullopt, ItemState::directory, std::nullopt,
        StateBasis::placeholder, std::nullopt, Evidence::rename | Evidence::nearBoundary, "/elsewhere/e\xcc\x81");
    // In the order in which they are read back, by the bytes of the whole path: "-" sorts before
    // "/", and "/" before "b".
    const std::vector<ChangeEntry> entries = {entry("/home/a-b"), entry("/home/a/c"), entry("/home/ab"), moved};

    const ChangeSetRecord stored = store.replaceSet(record, entries);
    record.id = stored.id;
    record.entryCount = 4;
    EXPECT_EQ(stored, record);
    EXPECT_THAT(store.changeSets("/home"), ElementsAre(record));
    EXPECT_EQ(store.readEntries(*stored.id), entries);
    EXPECT_EQ(store.changeSetByNewerName("/home", "20"), stored);
    EXPECT_EQ(store.changeSetByNewerName("/home", "10"), std::nullopt);
}

TEST_F(SetTest, WordsOfOtherBuildsReadAsTheLeastThatTheyCanMean)
{
    const ChangeSetRecord stored = store.replaceSet(set(1, 2), {entry("/home/a")});
    // Words that this build doesn't know, and the ID of a path that doesn't exist. Reading must go
    // on and take the weakest meaning, while untouched fields keep theirs.
    raw().execute(
        "UPDATE change_sets SET status = 'new', boundary = 'new', method = 'new', rescan = 'new';"
        "UPDATE change_entries SET change = 'new', older_state = 'new', newer_basis = 'new', moved_from_id = 999");
    const ChangeSetRecord set = store.allChangeSets().at(0);
    EXPECT_EQ(set.status, Status::failed);
    EXPECT_EQ(set.boundary, ChangeSetRecord::Boundary::estimated);
    EXPECT_EQ(set.method, std::nullopt);
    EXPECT_EQ(set.rescan, ChangeSetRecord::Rescan::none);
    const ChangeEntry read = store.checkedEntries(*stored.id).at(0);
    EXPECT_EQ(read.change, Change::modified);
    EXPECT_EQ(read.olderState, std::nullopt);
    EXPECT_EQ(read.olderBasis, std::nullopt);
    EXPECT_EQ(read.newerState, ItemState::file);
    EXPECT_EQ(read.newerBasis, std::nullopt);
    EXPECT_EQ(read.movedFrom, std::nullopt);
    EXPECT_TRUE(read.certain);
}

TEST_F(SetTest, ASetTakesThePlaceOfTheOneForTheSameBackup)
{
    store.replaceSet(set(1, 2), {entry("/home/old/a"), entry("/home/both")});
    store.replaceSet(set(1, 2), {entry("/home/both")});
    EXPECT_EQ(store.changeSets("/home").size(), 1u);
    EXPECT_THAT(pathsOf(2), ElementsAre("/home/both"));
    EXPECT_EQ(store.pathCount(), 3); // "", "home", "both"

    // The complete set wins, so nothing is written. The failed one further down is replaced even
    // by an empty set.
    EXPECT_EQ(store.replaceSetUnlessComplete(set(1, 2), {}), std::nullopt);
    EXPECT_THAT(pathsOf(2), ElementsAre("/home/both"));
    ChangeSetRecord failed = set(2, 3);
    failed.status = Status::failed;
    store.replaceSet(failed, {entry("/home/x")});
    EXPECT_TRUE(store.replaceSetUnlessComplete(set(2, 3), {}));
    EXPECT_THAT(pathsOf(3), ElementsAre());
}

TEST_F(SetTest, UnusedPathsAreOnlyCandidatesUntilTheyAreCollected)
{
    store.collectsPathsAfterWrites = false;
    ChangeEntry moved = entry("/home/deep/er/a");
    moved.movedFrom = "/home/from";
    store.replaceSet(set(1, 2), {moved, entry("/home/b")});
    store.replaceSet(set(1, 2), {});
    // "/home/deep/er/a", "/home/from" and "/home/b" lost their use. The next set uses "/home/b"
    // again, which takes it off the list.
    EXPECT_EQ(candidates(), 3);
    store.replaceSet(set(2, 3), {entry("/home/b")});
    EXPECT_EQ(candidates(), 2);

    ChangeIndexStore other(file); // it remembers IDs of folders that will be gone
    EXPECT_THAT(other.readEntriesBelow(1, {}, "/home/deep/er/a"), ElementsAre());
    int rounds = 0;
    // Four paths go although only two were candidates: "er" and "deep" become empty with their
    // last child. "/home" stays because of "/home/b".
    EXPECT_EQ(store.collectUnusedPaths({.batch = 1, .pause = 0, .observer = [&](double) { ++rounds; }}), 4);
    EXPECT_EQ(candidates(), 0);
    EXPECT_EQ(rounds, 2); // "/home/from", then "/home/deep/er/a" with its folders
    EXPECT_EQ(store.collectUnusedPaths(), 0);
    // The folders that this store remembers were removed by the other one, so it has to make them
    // anew instead of using the old IDs.
    other.replaceSet(set(3, 4), {entry("/home/deep/er/c")});
    EXPECT_THAT(pathsOf(4), ElementsAre("/home/deep/er/c"));
}

TEST_F(SetTest, SeveralSetsAreWrittenWholeOrNotAtAll)
{
    store.replaceSet(set(1, 4), {entry("/home/before")});
    const std::vector<ChangeIndexStore::SetWithEntries> parts = {
        {set(1, 2), {entry("/home/a")}}, {set(2, 4), {entry("/home/b"), entry("/home/new/c")}}};
    std::vector<std::int64_t> positions;
    // Called with -1 first and then with the position of each part. Throwing at 1 breaks the write
    // when the first part has already been handled.
    store.faults.replaceSet = [&](std::int64_t position) {
        positions.push_back(position);
        if (position == 1)
            throw std::runtime_error("fault");
    };
    EXPECT_THROW(store.writeSet("/home", 4, parts), std::runtime_error);
    EXPECT_THAT(positions, ElementsAre(-1, 0, 1));
    EXPECT_EQ(store.changeSets("/home").size(), 1u);
    EXPECT_THAT(pathsOf(4), ElementsAre("/home/before"));

    store.faults.replaceSet = nullptr;
    EXPECT_EQ(store.writeSet("/home", 4, parts).size(), 2u);
    EXPECT_THAT(pathsOf(2), ElementsAre("/home/a"));
    EXPECT_THAT(pathsOf(4), ElementsAre("/home/b", "/home/new/c"));
    // No parts at all is a valid write too: it takes one of the two sets away and puts nothing in
    // its place.
    EXPECT_THAT(store.writeSet("/home", 4, {}), ElementsAre());
    EXPECT_EQ(store.changeSets("/home").size(), 1u);
}

TEST_F(SetTest, AScannedSetGrowsInBatches)
{
    const std::int64_t id = *store.saveScanSet(set(10, 20));
    const ChangeSetRecord pending = *store.changeSetByNewerKey("/home", 20);
    EXPECT_EQ(pending.status, Status::pending);
    EXPECT_EQ(pending.note, "backup scan being saved");
    store.appendEntries({entry("/home/a"), entry("/home/b")}, id);
    // An empty batch does nothing, not even for an ID that doesn't exist; a batch with entries
    // would throw there.
    store.appendEntries({}, 12345);
    store.appendEntries({entry("/home/c")}, id);
    ChangeSetRecord finished = set(10, 20);
    finished.note = "done";
    finished.builtAt = {77};
    EXPECT_TRUE(store.finishScanSet(id, finished));
    finished.id = id;
    finished.entryCount = 3;
    EXPECT_EQ(store.changeSetByNewerKey("/home", 20), finished);
    // A set can be finished once. After that it is no longer pending, and the second call changes
    // nothing.
    EXPECT_FALSE(store.finishScanSet(id, set(10, 20)));
}

TEST_F(SetTest, AScanNeverTouchesACompleteSet)
{
    store.replaceSet(set(10, 30), {});
    ChangeSetRecord pending = set(40, 60);
    pending.status = Status::needsFallback;
    store.replaceSet(pending, {});
    EXPECT_EQ(store.saveScanSet(set(10, 30)), std::nullopt); // there already
    EXPECT_EQ(store.saveScanSet(set(10, 20)), std::nullopt); // inside of a complete set
    EXPECT_TRUE(store.saveScanSet(set(5, 10)));              // ends where it begins
    EXPECT_TRUE(store.saveScanSet(set(10, 20, "/other")));
    EXPECT_TRUE(store.saveScanSet(set(40, 50))); // inside of one that isn't complete

    // The new set gets the ID of the one that it replaces: batches of the scan must not end up in it.
    const std::int64_t id = *store.saveScanSet(set(70, 80));
    // Replacing the pending set keeps its ID but makes it complete, so the ID alone can't tell a
    // late batch that its set is gone.
    ASSERT_EQ(store.replaceSet(set(70, 80), {entry("/home/x")}).id, id);
    EXPECT_THROW(store.appendEntries({entry("/home/late")}, id), ChangeIndexStore::StoreError);
    EXPECT_FALSE(store.finishScanSet(id, pending));
    EXPECT_THAT(pathsOf(80), ElementsAre("/home/x"));
    store.deleteSets("/home", {});
    EXPECT_THROW(store.appendEntries({entry("/home/late")}, id), ChangeIndexStore::StoreError);
}

TEST_F(SetTest, SetsOfBackupsThatAreGoneAreDeleted)
{
    for (const std::int64_t key : {100, 200, 300})
        store.replaceSet(set(key - 100, key), {entry("/home/" + std::to_string(key))});
    store.replaceSet(set(0, 100, "/other"), {});
    int calls = 0;
    store.faults.deleteSets = [&] { ++calls; };
    // The list names the newer keys to keep. 400 has no set and is ignored, and with the other
    // three kept nothing is deleted.
    EXPECT_EQ(store.deleteSets("/home", {100, 200, 300, 400}), 0);
    EXPECT_EQ(store.deleteSets("/home", {200}), 2);
    EXPECT_EQ(calls, 2);
    // The keys come from both ends of the sets in all scopes: 100 to 200 in "/home" and 0 to 100
    // in "/other", with 100 listed once.
    EXPECT_THAT(store.setEndKeys(), testing::Pair(ElementsAre(0, 100, 200), Optional(200)));
    EXPECT_THAT(store.scopes(), ElementsAre("/home", "/other"));
    EXPECT_EQ(store.pathCount(), 3);

    // Without the table reading gives an empty list, but deleting has to throw, or the caller
    // would think that it had worked.
    raw().execute("DROP TABLE change_sets");
    EXPECT_THAT(store.changeSets("/home"), ElementsAre());
    EXPECT_THROW(store.deleteSets("/home", {}), ChangeIndexStore::StoreError);
}

TEST_F(SetTest, ANoteIsAddedOnce)
{
    const std::vector<std::optional<std::string>> notes = {std::nullopt, "", "A", "A; T", "A; T begins so"};
    std::vector<std::int64_t> ids;
    for (const auto& note : notes) {
        ChangeSetRecord record = set(1, static_cast<std::int64_t>(ids.size()) + 2);
        record.note = note;
        ids.push_back(*store.replaceSet(record, {}).id);
    }
    const auto read = [&] {
        std::vector<std::string> texts;
        for (const ChangeSetRecord& record : store.changeSets("/home"))
            texts.push_back(record.note.value_or("-"));
        return texts;
    };
    // Three notes change, as the fourth holds "T" already. A missing or empty note becomes the
    // text itself, others get it after "; ", and the fifth isn't in the list.
    EXPECT_EQ(store.appendNote("T", std::nullopt, {ids[0], ids[1], ids[2], ids[3]}), 3);
    EXPECT_THAT(read(), ElementsAre("T", "T", "A; T", "A; T", "A; T begins so"));
    // The second argument is what to look for in place of the whole text. Only the fifth note
    // contains "begins", so the other four are extended.
    EXPECT_EQ(store.appendNote("begins otherwise", "begins", ids), 4);
    // An empty list of IDs means no set, not all of them.
    EXPECT_EQ(store.appendNote("T", std::nullopt, {}), 0);
}

} // namespace corvane
