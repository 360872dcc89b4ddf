/*
 * Runs updates of the change index on prepared backups, journal events and files, and checks which
 * sets are stored afterwards. A set covers two neighbouring backups, and `stored()` sums it up as
 * in "1-2 complete 1": the pair, its status and the number of its entries. Most tests put sets or
 * events in place, call `update` with a list of backups and compare these lines; the last one
 * calls `compareFallback` instead. Sets stay in `indexer.store` from one update to the next, so
 * the order of calls within a test matters, and loops over cases start each case with a new store.
 */
#include "Sources/Index/SetNotes.h"
#include "Tests/Sources/Indexer/IndexerTest.h"

#include <gmock/gmock.h>

namespace corvane {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Kind = ChangeEvent::Kind;

class IndexUpdateTest : public IndexerTest {
protected:
    using Change = ChangeEntry::Change;
    static constexpr auto absent = ItemState::absent;

    // An entry counts as a folder and as a unit if either side is a directory, so a removed folder
    // is marked just like an added one. Both states claim to come from a backup.
    static ChangeEntry entry(std::string path, Change change, ItemState older, ItemState newer,
        std::optional<std::string> from = std::nullopt)
    {
        const bool isFolder = older == ItemState::directory || newer == ItemState::directory;
        return ChangeEntry(std::move(path), change, isFolder, isFolder, older, newer, StateBasis::backup,
            StateBasis::backup, std::nullopt, ChangeEntry::Evidence::journal, std::move(from));
    }

    // Needs a set that ends at `newer`, because the result of the lookup is dereferenced
    // unchecked. A set without a note gives an empty string.
    std::string noteOf(std::int64_t newer) const
    {
        return indexer.store->changeSetByNewerKey("/Users", key(newer))->note.value_or("");
    }
};

TEST_F(IndexUpdateTest, BuildsASetForEachPairOnce)
{
    files->add("/Users/a");
    files->add("/Users/b");
    journal->all = {testEvent(150, "/Users/a", Kind::created), testEvent(250, "/Users/b", Kind::created),
        testEvent(260, "/Users/a")};
    std::vector<std::pair<std::int64_t, std::int64_t>> progress;
    const auto count = [&](std::int64_t done, std::int64_t total) { progress.emplace_back(done, total); };
    // The list is out of order on purpose: the pairs are still 1-2 and 2-3. Progress is reported
    // once before the first pair and once after each.
    EXPECT_EQ(update(backups({3, 1, 2}), {.progress = count}).size(), 2);
    EXPECT_THAT(stored(), ElementsAre("1-2 complete 1", "2-3 complete 2"));
    EXPECT_THAT(progress, ElementsAre(std::pair(0, 2), std::pair(1, 2), std::pair(2, 2)));
    // Nothing has changed since, so no set is built a second time.
    EXPECT_THAT(update(backups({1, 2, 3})), IsEmpty());

    std::vector<BackupPoint> moved = backups({1, 2, 3});
    // Event 250 now lies before the boundary of backup 2 and passes to the first pair: the counts
    // 1 and 2 become 2 and 1.
    moved[1].lastEventID = 255;
    EXPECT_EQ(update(moved).size(), 2) << "a boundary that is known better now";
    EXPECT_THAT(stored(), ElementsAre("1-2 complete 2", "2-3 complete 1"));
    // The boundary moves back, which makes both sets outdated. But the journal now starts at 200,
    // so the second pair alone can be built again; the first keeps its 2 entries, as an outdated
    // set is better than none.
    journal->coverage = {{"/", 200, 100'000, "A"}};
    EXPECT_THAT(update(backups({1, 2, 3})), testing::SizeIs(1)) << "the events of the first pair are gone";
    EXPECT_THAT(stored(), ElementsAre("1-2 complete 2", "2-3 complete 2"));
}

TEST_F(IndexUpdateTest, SaysWhyThereIsNoSet)
{
    std::vector<BackupPoint> listed = backups({1, 2, 3, 4, 5, 6});
    // One missing boundary affects the pairs on both sides of it, 1-2 and 2-3. They are pending,
    // not in need of a fallback, since the boundary may still become known.
    listed[1].lastEventID = std::nullopt;
    // Event IDs of different stores can't be compared, so 3-4 and 4-5 have no range to read.
    listed[3].fsEventStoreUUID = "B";
    journal->lost = {{540, 550}};
    journal->coverage = {{"/", 450, 100'000, "A"}};
    update(listed);
    EXPECT_THAT(stored(), ElementsAre("1-2 pending 0", "2-3 pending 0", "3-4 needsFallback 0", "4-5 needsFallback 0",
                              "5-6 needsFallback 0"));
    EXPECT_EQ(noteOf(2), "FSEvents boundary unknown (not mounted, no samples): " + listed[1].name);
    EXPECT_EQ(noteOf(4), SetNotes::otherEventStore);
    EXPECT_EQ(noteOf(6), "FSEvents kernel drop: the journal can't be complete over (540, 550]");

    listed = backups({1, 2});
    journal->lost = {};
    // The list now ends before the newest indexed backup, which an update would otherwise refuse.
    // The boundaries are known this time, but the journal starts at 450, long after this pair.
    update(listed, {.skipsListChecks = true});
    EXPECT_EQ(noteOf(2), SetNotes::historyTooShort);
    // 99 lies before the boundary of backup 1, so the range would run backwards.
    listed[1].lastEventID = 99;
    update(listed);
    EXPECT_EQ(noteOf(2), SetNotes::backwards);
}

TEST_F(IndexUpdateTest, SeveralBackupsInOneSecondAreOne)
{
    std::vector<BackupPoint> listed = backups({1, 2, 2, 3});
    // Of the two backups 2, the first has no boundary. The other one has to supply it, or both
    // pairs would be pending. The second update shows that the result is stable.
    listed[1].lastEventID = std::nullopt;
    update(listed);
    update(listed);
    EXPECT_THAT(stored(), ElementsAre("1-2 complete 0", "2-3 complete 0"));

    ChangeSetRecord loop = store(2, 3);
    // A set that leads from backup 3 to itself. It fits no pair of the list and has to disappear
    // without harm to its neighbours.
    loop.olderKey = loop.newerKey;
    indexer.store->replaceSet(loop, {});
    update(listed);
    EXPECT_THAT(stored(), ElementsAre("1-2 complete 0", "2-3 complete 0")) << "an older build left this set behind";
}

TEST_F(IndexUpdateTest, AHoleSpoilsOnlySetsOfItsOwnEvents)
{
    store(1, 2);
    store(2, 3);
    journal->coverage = {}; // nothing could be built again
    // The hole (140, 150] lies in the first pair. It counts against a set only if the backups have
    // boundaries in the same event store as the journal.
    journal->lost = {{140, 150}};

    std::vector<BackupPoint> listed = backups({1, 2, 3});
    for (BackupPoint& point : listed)
        point.fsEventStoreUUID = "old";
    update(listed);
    EXPECT_THAT(stored(), ElementsAre("1-2 complete 1", "2-3 complete 1")) << "the volume has another event store now";
    for (BackupPoint& point : listed)
        point.lastEventID = std::nullopt;
    update(listed);
    EXPECT_THAT(stored(), ElementsAre("1-2 complete 1", "2-3 complete 1")) << "their boundaries can't be read now";

    // Store and boundaries match now, so the hole applies: the first set loses its entries and,
    // without coverage, can't be rebuilt. The second doesn't touch the hole.
    update(backups({1, 2, 3}));
    EXPECT_THAT(stored(), ElementsAre("1-2 needsFallback 0", "2-3 complete 1"));
}

TEST_F(IndexUpdateTest, ReadsThatFailCostNothing)
{
    store(1, 2);
    store(2, 3);
    // The list lacks backup 2, so this update would join the two sets. The failed read has to
    // surface before anything is written, or the sets would be lost with nothing in their place.
    journal->holesFail = true;
    EXPECT_THROW(update(backups({1, 3, 4})), std::runtime_error);
    EXPECT_THAT(stored(), ElementsAre("1-2 complete 1", "2-3 complete 1"));
}

TEST_F(IndexUpdateTest, JoinsSetsOverAThinnedBackup)
{
    store(1, 2, "/Users/a");
    store(2, 3, "/Users/b");
    store(3, 4, "/Users/c");
    // Backup 2 is gone, so 1-2 and 2-3 become 1-3 with the entries of both. 3-4 is already stored,
    // hence one new set.
    EXPECT_EQ(update(backups({1, 3, 4})).size(), 1);
    EXPECT_THAT(stored(), ElementsAre("1-3 complete 2", "3-4 complete 1"));
    EXPECT_EQ(noteOf(3), "merged 2 sets after thinning");
}

// Joining carries the paths of the first set through the rename in the second: "/Users/New/kept"
// becomes "/Users/Bills/kept". A document that can't be shown to have arrived there must be told
// as removed, not as moved.
TEST_F(IndexUpdateTest, HidesNoLossBehindAFolderThatWasMoved)
{
    indexer.store->replaceSet(
        store(1, 2), {entry("/Users/New", Change::added, absent, ItemState::directory),
                         entry("/Users/New/kept", Change::added, absent, ItemState::file, "/Users/kept"),
                         entry("/Users/New/lost", Change::added, absent, ItemState::file, "/Users/lost"),
                         entry("/Users/kept", Change::removed, ItemState::file, absent),
                         entry("/Users/lost", Change::removed, ItemState::file, absent)});
    // "lost" was deleted once the folder had its new name, of which no entry tells.
    indexer.store->replaceSet(
        store(2, 3), {entry("/Users/Bills", Change::added, absent, ItemState::directory, "/Users/New"),
                         entry("/Users/New", Change::removed, ItemState::directory, absent)});
    // `kept` alone is found at its new path. A live file is weaker proof than the newer backup, so
    // its move is told with a question mark, while `lost` appears just as a removal.
    files->add("/Users/Bills/kept");
    const std::vector<ChangeSetRecord> merged = update(backups({1, 3}));
    ASSERT_EQ(merged.size(), 1u);
    std::vector<std::string> told;
    for (const ChangeEntry& one : indexer.store->checkedEntries(*merged[0].id))
        told.push_back(testing::PrintToString(one));
    EXPECT_THAT(told, ElementsAre("added /Users/Bills/", "added? /Users/Bills/kept from /Users/kept",
                          "removed /Users/kept", "removed /Users/lost"));
}

/// A document is filed in a new folder, which is then renamed. Whether it was still there, the newer backup knows.
TEST_F(IndexUpdateTest, LooksForFiledDocumentsInTheNewerBackup)
{
    constexpr auto file = ItemState::file, folder = ItemState::directory;
    const std::vector<ChangeEntry> gone{entry("/Users/Bills", Change::removed, folder, absent)};
    // The folder is renamed once more after backup 3, so a live document has to be looked for
    // under "/Users/Old".
    const std::vector<ChangeEntry> movedOn{gone[0], entry("/Users/Old", Change::added, absent, folder, "/Users/Bills")};
    struct Case {
        // Three answers: the backup has the document, it can be read but lacks it, or (no value)
        // backups can't be read at all.
        std::optional<ItemState> held; // by the newer backup
        std::vector<ChangeEntry> later;
        std::string live;
        bool isMoved;
    };
    // Without a backup, the later set and the live files have to decide. An entry that removes the
    // document later, or moves it away, proves that it was there at backup 3; one that adds it
    // later proves that it wasn't, even if it exists now. With `movedOn`, "/Users/Bills/doc" is
    // found live as "/Users/Old/doc".
    const Case cases[] = {
        {file, {}, "", true},
        {file, {entry("/Users/Bills/doc", Change::removed, file, absent)}, "", true},
        {file, movedOn, "", true},
        {file, gone, "", false}, // no entry tells of this loss otherwise
        {absent, {}, "/Users/Bills/doc", false},
        {std::nullopt, {}, "/Users/Bills/doc", true},
        {std::nullopt, {}, "", false},
        {std::nullopt, {entry("/Users/Bills/doc", Change::added, absent, file)}, "/Users/Bills/doc", false},
        {std::nullopt, {entry("/Users/Bills/doc", Change::removed, file, absent)}, "", true},
        {std::nullopt, {entry("/Users/b", Change::added, absent, file, "/Users/Bills/doc"), movedOn[1]}, "", true},
        {std::nullopt, movedOn, "/Users/Old/doc", true},
        {std::nullopt, movedOn, "", false},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(platform::concat(&one - cases, ". case"));
        // Each update replaces 1-2 and 2-3 by the joined set, so every case needs a store of its
        // own.
        indexer.store = ChangeIndexStore::inMemory();
        indexer.store->replaceSet(store(1, 2), {entry("/Users/New", Change::added, absent, folder),
                                                   entry("/Users/New/doc", Change::added, absent, file, "/Users/doc"),
                                                   entry("/Users/doc", Change::removed, file, absent)});
        indexer.store->replaceSet(store(2, 3), {entry("/Users/Bills", Change::added, absent, folder, "/Users/New"),
                                                   entry("/Users/New", Change::removed, folder, absent)});
        indexer.store->replaceSet(store(3, 4), one.later);
        files->items.clear();
        files->add(one.live);
        const auto contents = std::make_shared<FakeContents>();
        contents->items[backup(1).name]["/Users/doc"] = file;
        // If `held` is absent, the contents are there but lack this path, which `FakeContents`
        // reports as absent once it was fetched.
        if (one.held == file)
            contents->items[backup(3).name]["/Users/Bills/doc"] = file;
        indexer.builder.backupContents = one.held ? contents : nullptr;

        // Stays empty if the document has no entry as well as if its entry names no origin; either
        // way no move is told.
        std::optional<std::string> origin;
        for (const ChangeEntry& told : indexer.store->checkedEntries(*update(backups({1, 3, 4})).at(0).id)) {
            if (told.path == "/Users/Bills/doc")
                origin = told.movedFrom;
        }
        EXPECT_EQ(origin, one.isMoved ? std::optional<std::string>("/Users/doc") : std::nullopt);
    }
}

/// A folder is renamed, and an hour earlier or later something happens to a document in it. Then all of it is deleted.
TEST_F(IndexUpdateTest, AsksTheBackupsWhatWasRemovedFromAMovedFolder)
{
    constexpr auto file = ItemState::file, folder = ItemState::directory;
    // A rename is stored as two entries: the new path, which names its origin, and the removal of
    // the old one.
    const std::vector<ChangeEntry> renamed{entry("/Users/New", Change::added, absent, folder, "/Users/Old"),
        entry("/Users/Old", Change::removed, folder, absent)};
    // The name of the folder in the path shows when the document was lost: under "Old" before the
    // rename, under "New" after it.
    const std::vector<ChangeEntry> lostBefore{entry("/Users/Old/doc", Change::removed, file, absent)};
    const std::vector<ChangeEntry> lostAfter{entry("/Users/New/doc", Change::removed, file, absent)};
    const std::vector<ChangeEntry> named{
        entry("/Users/Old/named", Change::added, absent, file, "/Users/Old/doc"), lostBefore[0]};
    const std::vector<ChangeEntry> renamedAndLost{renamed[0], renamed[1], lostBefore[0]};
    const std::vector<ChangeEntry> restored{entry("/Users/New/doc", Change::added, absent, file)};
    const std::vector<ChangeEntry> putBack{
        renamed[0], entry("/Users/New/doc", Change::added, absent, file, "/Users/Old/doc"), renamed[1], lostBefore[0]};
    const std::vector<ChangeEntry> packageLost{entry("/Users/Old/book.rtfd", Change::removed, folder, absent)};
    const std::vector<ChangeEntry> nothing;
    struct Case {
        // References to the lists above, which therefore have to outlive `cases`; that is why even
        // the empty list has a name.
        const std::vector<ChangeEntry>&first, &second;
        bool canRead, isInOlder, isInNewer;
        std::vector<std::string> told;
    };
    // A loss is told by the path the document had in the older backup: "/Users/New/doc" removed
    // after the rename becomes "/Users/Old/doc". If the older backup lacks it, or the newer one
    // has it in the renamed folder, there is no loss to tell. Without backups the entries are all
    // there is, so the loss is marked uncertain.
    const Case cases[] = {
        {renamed, lostAfter, true, true, false, {"removed /Users/Old/doc"}},
        {renamed, lostAfter, true, false, false, {}}, // it came after the older backup
        {renamed, lostAfter, false, true, false, {"removed? /Users/Old/doc"}},
        {lostBefore, renamed, true, true, false, {"removed /Users/Old/doc"}},
        {lostBefore, renamed, true, true, true, {}}, // it was restored to the renamed folder
        {lostBefore, renamed, false, true, false, {"removed? /Users/Old/doc"}},
        {renamedAndLost, restored, true, true, true, {}},
        {packageLost, renamed, true, true, true, {}}, // restored, too
        {putBack, nothing, true, true, true, {}},     // else its next deletion would cancel the move
        {named, renamed, false, true, false,
            {"added? /Users/New/named from /Users/Old/doc", "removed? /Users/Old/doc"}},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(platform::concat(&one - cases, ". case"));
        indexer.store = ChangeIndexStore::inMemory();
        indexer.store->replaceSet(store(1, 2), one.first);
        indexer.store->replaceSet(store(2, 3), one.second);
        // The renamed folder is deleted after backup 3, so what remains on the computer can't tell
        // what backup 3 held.
        indexer.store->replaceSet(store(3, 4), {entry("/Users/New", Change::removed, folder, absent)});
        const auto contents = std::make_shared<FakeContents>();
        // The package is in both backups, first under the old folder name and then under the new
        // one. This matters to `packageLost`, whose removal must vanish.
        contents->items[backup(1).name]["/Users/Old/book.rtfd"] = folder;
        contents->items[backup(3).name]["/Users/New/book.rtfd"] = folder;
        if (one.isInOlder)
            contents->items[backup(1).name]["/Users/Old/doc"] = file;
        if (one.isInNewer)
            contents->items[backup(3).name]["/Users/New/doc"] = file;
        indexer.builder.backupContents = one.canRead ? contents : nullptr;

        std::vector<std::string> told;
        for (const ChangeEntry& each : indexer.store->checkedEntries(*update(backups({1, 3, 4})).at(0).id)) {
            // The entries of the folders themselves are left out, so a case lists just what
            // happened inside them.
            if (each.path != "/Users/Old" && each.path != "/Users/New")
                told.push_back(testing::PrintToString(each));
        }
        EXPECT_EQ(told, one.told);
    }
}

/// A folder is renamed and loses a document. Another folder with such a document gets its old name, and loses it too.
TEST_F(IndexUpdateTest, TellsALossWhereAnotherFolderHasTheNameOfAMovedOne)
{
    constexpr auto file = ItemState::file, folder = ItemState::directory;
    const auto contents = std::make_shared<FakeContents>();
    // Both backups have a document at this path, but not the same one: the first went with the
    // folder to "New" and was lost there, the second came with "Other". Equal paths alone must not
    // hide the loss.
    contents->items[backup(1).name]["/Users/Old/doc"] = file;
    contents->items[backup(3).name]["/Users/Old/doc"] = file;
    for (const bool canRead : {true, false}) {
        indexer.store = ChangeIndexStore::inMemory();
        indexer.builder.backupContents = canRead ? contents : nullptr;
        indexer.store->replaceSet(store(1, 2), {entry("/Users/New", Change::added, absent, folder, "/Users/Old"),
                                                   entry("/Users/Old", Change::removed, folder, absent)});
        indexer.store->replaceSet(store(2, 3), {entry("/Users/New/doc", Change::removed, file, absent),
                                                   entry("/Users/Old", Change::added, absent, folder, "/Users/Other"),
                                                   entry("/Users/Other", Change::removed, folder, absent)});
        // Belongs to the pair 3-4, which has no set yet and is built from the journal in the same
        // update.
        journal->all = {testEvent(350, "/Users/Old/doc", Kind::removed)};
        update(backups({1, 3, 4}));
        // The number of entries has to be the same with and without readable backups.
        EXPECT_THAT(stored(), ElementsAre("1-3 complete 4", "3-4 complete 1")) << canRead;
    }
}

TEST_F(IndexUpdateTest, LeavesOldBackupsAlone)
{
    store(2, 3);
    const auto replayer = std::make_shared<FakeReplayer>();
    indexer.replayer = replayer;
    journal->coverage = {{"/", 350, 450, "A"}};
    // Just the newest pair, 4-5, is within the horizon. The set 2-3 no longer fits the list, and
    // without one for 1-2 there is nothing to join it with, so 1-3 is left pending. 3-4 had no set
    // and gets none.
    update(backups({1, 3, 4, 5}), {.horizonPairs = 1});
    EXPECT_THAT(stored(), ElementsAre("1-3 pending 0", "4-5 needsFallback 0"));
    EXPECT_EQ(noteOf(3), SetNotes::outsideHorizon);
    EXPECT_THAT(replayer->asked, ElementsAre(450)) << "from where the journal ends";

    // With no pair in the horizon, the sets that are there stay as they were.
    update(backups({1, 3, 4, 5}), {.horizonPairs = 0});
    EXPECT_THAT(stored(), ElementsAre("1-3 pending 0", "4-5 needsFallback 0"));
}

/// A user who changes a file whenever the history is asked for.
struct BusyHistory : FakeReplayer {
    // Keeps a reference, so the journal has to outlive this object.
    explicit BusyHistory(FakeJournal& own) : journal(own) {}

    std::optional<std::uint64_t> replay(const std::string& path, std::uint64_t since) override
    {
        FakeReplayer::replay(path, since);
        // Takes the last event as the newest, so the journal must be in order and must not be
        // empty.
        const std::uint64_t head = journal.all.back().eventID + 1;
        journal.all.push_back(testEvent(head, "/Users/a"));
        // The coverage grows along with the new event, so the next request starts one event later.
        journal.coverage = {{"/", 0, head, "A"}};
        return head;
    }

    FakeJournal& journal;
};

TEST_F(IndexUpdateTest, EventsThatArriveMeanwhileServeTheNextPairs)
{
    const auto history = std::make_shared<BusyHistory>(*journal);
    indexer.replayer = history;
    files->add("/Users/a");
    files->add("/Users/b");
    journal->all = {testEvent(150, "/Users/a", Kind::created), testEvent(250, "/Users/b", Kind::created),
        testEvent(350, "/Users/x")};
    journal->coverage = {{"/", 0, 350, "A"}};
    update(backups({1, 2, 3}));
    EXPECT_THAT(stored(), ElementsAre("1-2 complete 1", "2-3 complete 1"));
    // The journal ends at 350 at first. Each request adds an event and moves the end on by one,
    // hence 351 and 352.
    EXPECT_THAT(history->asked, ElementsAre(350, 351, 352)) << "once at first, then from where each pair ended";
    EXPECT_EQ(noteOf(2), "") << "its state comes from events after the backup";
}

TEST_F(IndexUpdateTest, RefusesAListThatLooksWrong)
{
    // The sets reach from backup 1 to backup 5, so a list that ends at 4 looks cut off.
    for (int number = 1; number < 5; ++number)
        store(number, number + 1);
    const std::vector<std::string> before = stored();
    try {
        update(backups({1, 2, 3, 4}));
        FAIL();
    } catch (const ChangeIndexer::IndexError& error) {
        EXPECT_STREQ(
            error.what(), "change index: refusing to update: the backup list ends before the newest indexed backup");
        EXPECT_TRUE(error.listEndsEarly);
        EXPECT_FALSE(error.listReplaced);
    }
    EXPECT_THROW(update({}), ChangeIndexer::IndexError);
    EXPECT_EQ(stored(), before);
    // Without the checks an empty list is accepted, but it must not be taken as a sign that the
    // sets are outdated.
    EXPECT_THAT(update({}, {.skipsListChecks = true}), IsEmpty());
    EXPECT_EQ(stored(), before);
}

// MARK: Comparisons

struct FakeCompare : CompareRunner {
    std::optional<std::string> failure;

    std::vector<CompareEntry> compare(const std::string&, const BackupPoint&, const BackupPoint&) override
    {
        if (failure)
            throw std::runtime_error(*failure);
        // The second path begins with the same letters as "/Users" but lies outside it. The set
        // must end up with one entry, so paths have to be matched by whole folder names.
        return {{CompareEntry::Change::changed, "/Users/a", {"data"}, 1},
            {CompareEntry::Change::changed, "/UsersOther/a", {"data"}, 1}};
    }
};

TEST_F(IndexUpdateTest, AFailedComparisonLeavesAGoodSetAlone)
{
    const auto compare = std::make_shared<FakeCompare>();
    indexer.compare = compare;
    const auto run = [this](std::int64_t number) {
        // The folder has a slash at the end and the list is out of order; the set is still found
        // under "/Users" and paired with the next older backup.
        return indexer.compareFallback("/Users/", backup(number).name, backups({3, 1, 2}));
    };
    // Backup 1 is the oldest, so there is nothing to compare it with.
    EXPECT_THROW(run(1), ChangeIndexer::IndexError);
    compare->failure = "not mounted";
    // No good set is at stake yet, so the failure is stored, with its message as the note, and a
    // later success may replace it.
    EXPECT_EQ(run(2).status, Status::failed);
    EXPECT_EQ(noteOf(2), "not mounted");
    compare->failure.reset();
    EXPECT_EQ(run(2).method, Method::compare);
    EXPECT_THAT(stored(), ElementsAre("1-2 complete 1"));

    compare->failure = "not mounted";
    // Now there is a complete set. Storing the failure would overwrite it, so the error is thrown
    // instead, and likewise if there is nothing to run a comparison with.
    EXPECT_THROW(run(2), ChangeIndexer::IndexError);
    indexer.compare = nullptr;
    EXPECT_THROW(run(2), ChangeIndexer::IndexError);
    EXPECT_THAT(stored(), ElementsAre("1-2 complete 1"));

    // This set spans backup 3. A set ending there would overlap it, so the request is refused, and
    // the message names the set that has the changes.
    store(2, 4);
    try {
        run(3);
        FAIL();
    } catch (const ChangeIndexer::IndexError& error) {
        EXPECT_EQ(error.message, platform::concat(backup(3).name,
                                     " lies inside a longer set: its changes are in the set ending at ", key(4)));
    }
}

} // namespace
} // namespace corvane
