/*
 * Checks how change entries are read back from the index store: by set, below a folder, by path
 * history and by move. Each test writes sets through replaceSet(), with the helpers of IndexTest,
 * and compares what comes back with the entries put in or with a result worked out beforehand.
 * EntryTest's own store lives in memory; tests that need raw access or a second connection open a
 * store file and point the fixture's file at it.
 */
#include "Tests/Sources/Index/IndexTest.h"

#include <random>

namespace corvane {

using testing::ElementsAre;
using testing::Pair;
using Plan = ChangeIndexStore::EntryPlan;

struct EntryTest : IndexTest {
    ChangeIndexStore store{":memory:"};

    EntryTest() { store.collectsPathsAfterWrites = false; }

    std::int64_t add(const ChangeSetRecord& record, const std::vector<ChangeEntry>& entries)
    {
        return *store.replaceSet(record, entries).id;
    }
};

TEST_F(EntryTest, AFolderHoldsTheSameWhicheverWayItIsRead)
{
    std::mt19937 random(7);
    // The seed is fixed, so the same paths come up on every run. Among the names, a-b sorts
    // between a and a/, the accented e comes in two encodings, \xff is not valid UTF-8, and % is a
    // wildcard in SQL's LIKE.
    const std::vector<std::string> names = {"a", "a-b", "ab", "Z", "\xc3\xa9", "e\xcc\x81", "\xff", "a b", "%"};
    const auto name = [&] { return names[random() % names.size()]; };
    std::set<std::string> everything;
    while (everything.size() < 300) {
        std::string path = random() % 3 == 0 ? "" : "/home";
        for (std::size_t depth = random() % 4 + 1; depth > 0; --depth)
            path += "/" + name();
        everything.insert(path);
    }
    std::vector<ChangeEntry> entries;
    for (const std::string& path : everything) {
        entries.push_back(entry(path, static_cast<Change>(random() % 4),
            random() % 5 == 0 ? Evidence::scan | Evidence::unitContents : Evidence::scan));
        if (random() % 4 == 0)
            entries.back().movedFrom = "/from/" + name();
    }
    std::vector<ChangeEntry> shuffled = entries;
    std::ranges::shuffle(shuffled, random);
    const std::int64_t set = add(this->set(1, 2), shuffled);
    // The std::set sorted the paths by their bytes, and the store must give the entries back in
    // that order however they were written.
    EXPECT_EQ(store.checkedEntries(set), entries);

    const EntryFilter filter{.kinds = std::set{Change::added, Change::metadata}};
    for (const std::string inside : {"/home", "/home/a", "/home/a/ab", "/home/\xff", "/home/none", "/Z"}) {
        std::vector<ChangeEntry> expected;
        for (const ChangeEntry& item : entries) {
            // The added slash keeps /home/a-b out of /home/a. Unit contents are left out because
            // this filter doesn't ask for them.
            if ((item.path == inside || item.path.starts_with(inside + "/")) && filter.kinds->contains(item.change) &&
                item.evidence == Evidence::scan)
                expected.push_back(item);
        }
        for (const Plan plan : {Plan::cheapest, Plan::walkFolder, Plan::scanSet})
            EXPECT_EQ(store.readEntriesBelow(set, filter, inside, plan), expected) << inside;
        EXPECT_EQ(store.filteredEntries(set, filter, inside + "/"), expected);
        // A limit keeps the first three matches in path order; the minimum stops resize() from
        // adding empty entries where fewer match.
        expected.resize(std::min<std::size_t>(expected.size(), 3));
        EXPECT_EQ(store.filteredEntries(set, filter, inside, 3), expected);
    }
    EXPECT_EQ(store.filteredEntries(set, {.includesUnitContents = true}, "/"), entries);
    EXPECT_THAT(store.filteredEntries(set, {}, "/home", 0), ElementsAre());
    EXPECT_THAT(store.filteredEntries(set, {.kinds = std::set<Change>()}, std::nullopt), ElementsAre());
}

TEST_F(EntryTest, TellsWhichSetsChangedSomethingBelowAFolder)
{
    ChangeEntry certain = entry("/home/f/x", Change::added);
    const std::int64_t first = add(set(1, 2), {certain, entry("/home/f", Change::added)});
    const std::int64_t second = add(set(2, 3), {entry("/home/f/y", Change::modified, Evidence::nearBoundary)});
    add(set(3, 4), {entry("/home/f/z", Change::metadata), entry("/home/f/w", Change::added, Evidence::unitContents)});
    add(set(4, 5), {entry("/home/f", Change::modified)});
    // Four entries lie below the folder, which just fits the limit; with 3 the answer is nothing
    // at all. The third set holds just metadata and unit contents there, and the fourth just the
    // folder itself, so neither is told.
    EXPECT_THAT(
        *store.subtreeChanges("/home/f", 4), ElementsAre(Pair(first, ChangeIndexStore::SubtreeChange{true, false}),
                                                 Pair(second, ChangeIndexStore::SubtreeChange{false, true})));
    EXPECT_EQ(store.subtreeChanges("/home/f", 3), std::nullopt);
    EXPECT_THAT(*store.subtreeChanges("/home/none", 0), ElementsAre());
    EXPECT_EQ(store.subtreeChanges("/home/f", ChangeIndexStore::noLimit)->size(), 2u);
}

TEST_F(EntryTest, TellsThePastOfPathsFromCompleteSets)
{
    add(set(100, 200), {entry("/a"), entry("/b")});
    add(set(50, 100), {entry("/a", Change::added)});
    add(set(50, 100, "/a"), {entry("/a", Change::removed)});
    ChangeSetRecord failed = set(200, 300);
    failed.status = Status::failed;
    add(failed, {entry("/a")});

    std::vector<std::string> history;
    for (const auto& item : store.historyEntries({"/b", "/a", "/none", "/a"}))
        history.push_back(item.set.newer + " " + item.set.scope + " " + item.entry.path);
    // The order is by newer backup, then scope, then path. /a was asked for twice but comes once
    // per set, and the failed set is left out.
    EXPECT_THAT(history, ElementsAre("100 /a /a", "100 /home /a", "200 /home /a", "200 /home /b"));
    EXPECT_EQ(store.pathHistory("/b").at(0).newer, "200");
    EXPECT_TRUE(store.historyEntries({}).empty());
}

TEST_F(EntryTest, ListsMovesOfCompleteSets)
{
    ChangeEntry moved = entry("/new/a");
    moved.movedFrom = "/old/a";
    add(set(1, 2), {moved});
    ChangeSetRecord failed = set(2, 3);
    failed.status = Status::failed;
    add(failed, {moved});
    EXPECT_THAT(store.moves(), ElementsAre(ChangeIndexStore::MovedPath{"/old/a", "/new/a", 2}));
}

TEST_F(EntryTest, KnowsWhichPathsHaveAPast)
{
    add(set(1, 2),
        {entry("/in/set"), entry("/App.app/Contents/x", Change::added), entry("/folder/x", Change::added),
            entry("/Unit.app/x", Change::added, Evidence::unitContents), entry("/Old.app/x", Change::metadata)});
    ChangeSetRecord failed = set(2, 3);
    failed.status = Status::failed;
    add(failed, {entry("/failed")});
    store.saveBackupReads({BackupObservation("/read \xff", 5, std::nullopt, BackupObservation::State::absent,
        std::nullopt, std::nullopt, BackupObservation::Source::backupDisk, {1})});

    std::vector<std::string> asked(1100, "/nothing");
    for (const char* path : {"/in/set", "/App.app", "/folder", "/Unit.app", "/Old.app", "/failed", "/read \xff", "/in"})
        asked.emplace_back(path);
    // An entry of its own, an added item inside App.app or a backup read is enough for a past. An
    // added item in a plain folder, unit contents, a metadata change inside Old.app and a failed
    // set are not.
    EXPECT_THAT(store.pathsWithHistory(asked), ElementsAre("/App.app", "/in/set", "/read \xff"));
}

TEST_F(EntryTest, ABrokenReadIsEmptyOnlyWhereItIsShown)
{
    IndexTest::file = folder / "broken";
    ChangeIndexStore broken(file);
    broken.collectsPathsAfterWrites = false;
    const std::int64_t id = *broken.replaceSet(set(1, 2), {entry("/home/deep/a")}).id;
    // A path is stored in parts, so without the row for home the entry's full path can't be
    // rebuilt. readEntries() then gives an empty list, while checkedEntries() throws.
    raw().execute("DELETE FROM paths WHERE name = 'home'");
    EXPECT_THAT(broken.readEntries(id), ElementsAre());
    try {
        broken.checkedEntries(id);
        FAIL();
    } catch (const ChangeIndexStore::StoreError& error) {
        EXPECT_THAT(error.message(), testing::MatchesRegex("paths row [0-9]+ missing"));
    }
    EXPECT_EQ(broken.replaceSet(set(2, 3), {}).entryCount, 0); // no transaction was left open
}

TEST_F(EntryTest, ReadsInOneScopeBelongToOneMoment)
{
    IndexTest::file = folder / "shared";
    ChangeIndexStore reader(file);
    ChangeIndexStore writer(file);
    {
        const auto reading = reader.read();
        EXPECT_TRUE(reader.allChangeSets().empty());
        // Written through the other connection, this set stays hidden from the reader until the
        // reading scope ends. Afterwards both sets show, the one with the lower newer key first.
        writer.replaceSet(set(1, 2), {});
        EXPECT_TRUE(reader.allChangeSets().empty());
        EXPECT_TRUE(reader.invariantsSnapshot().sets.empty());
    }
    writer.replaceSet(set(2, 3), {});
    const IndexSnapshot snapshot = reader.invariantsSnapshot();
    ASSERT_EQ(snapshot.sets.at("/home").size(), 2u);
    EXPECT_EQ(snapshot.sets.at("/home").front().newerKey, 2);
    EXPECT_EQ(snapshot.listed, std::nullopt);
}

} // namespace corvane
