/*
 * Puts the browser in front of stores that are absent, too new, damaged, or changed while a
 * request runs. Most tests send the same list of requests, so a fault meets the different ways of
 * reading the index. A request may answer or fail with the store's own error, but it must not mix
 * two states, keep a failed or cancelled result, or create the file it wanted to read. The later
 * tests use the file system hook to rebuild sets or cancel in mid-request, and the last one does
 * so from several threads.
 */
#include "Sources/Base/BlockingWork.h"
#include "Sources/Index/SetNotes.h"
#include "Tests/Sources/StoreBrowser/BrowserTest.h"

#include <thread>

namespace corvane {
namespace {

using testing::ElementsAre;

struct FaultTest : BrowserTest {
    /// Every request that reads the index.
    std::vector<std::function<void()>> requests(StoreBrowser& source)
    {
        // Copied into the requests, which run after this function has returned. The browser is
        // held by reference and must outlive the list.
        const ChangeGroup::Header backup = BrowseBackup::forKey(key(1));
        return {
            [&source] { source.locations(); },
            [&source] { source.backups(std::nullopt); },
            [&source] { source.changes({}); },
            [&source, backup] { source.level(backup, {}, "/", 10); },
            [&source, backup] { source.hiddenLevel(backup, {}, std::nullopt, 10); },
            [&source] { source.level(NotBackedUpYet(), {}, "/", 10); },
            [&source] { source.search("txt", 10); },
            [&source, this] { source.history(path("a.txt")); },
            [&source, this] { source.glance({.now = date(4), .overrides = {}}); },
            [&source, this] {
                // 200 hours after the start, later than the backups of these tests.
                source.lastCopyAtRisk({date(200), {}, 10});
            },
            [&source, this] { source.olderChanges(date(1), {}); },
            [&source] { source.pendingSummary({}); },
        };
    }
};

TEST_F(FaultTest, OpensTheStoreOnceItIsThere)
{
    const std::string file = folder / "later.sqlite";
    // The browser is built before its store exists, and the same object has to find it later.
    StoreBrowser early(file, files, home);
    early.destinationsWithBackups = [] { return 1; };
    for (const auto& request : requests(early))
        EXPECT_THROW(request(), ChangeIndexReadOnlyError);
    // Judging a path needs no index, so this works without a store.
    EXPECT_TRUE(early.classifier({}).isHidden(path(".a"), false));
    // The failed requests must not have left an empty store behind.
    EXPECT_FALSE(platform::files::exists(file));

    // An index without a journal: no times, nothing pending.
    ChangeIndexStore(file).replaceSet(setFor(1), {added("a.txt")});
    // The earlier failures must not stick.
    for (const auto& request : requests(early))
        EXPECT_NO_THROW(request());
    EXPECT_THAT(describe(early.changes({})), ElementsAre(Texts{"added a.txt"}));
}

TEST_F(FaultTest, RefusesAStoreOfANewerVersionButStillListsBackups)
{
    damage("UPDATE index_schema SET version = 99");
    // Caught by hand, since the reason has to be checked as well as the type.
    try {
        browser.changes({});
        ADD_FAILURE() << "it was read";
    } catch (const ChangeIndexReadOnlyError& error) {
        EXPECT_EQ(error.reason(), ChangeIndexReadOnlyError::Reason::newerSchema);
    }
    // The store cannot be read and no other list is set, so there is no answer, which is different
    // from an empty list.
    EXPECT_EQ(StoreBrowser::listedBackups(browser, folder / "no preferences"), std::nullopt);
    browser.backupList = [&](ChangeIndexStore* opened) {
        // The store could not be opened, so the list has to do without it.
        EXPECT_EQ(opened, nullptr);
        MergedBackupList list;
        list.points = {{date(0), "disk"}};
        return list;
    };
    EXPECT_EQ(StoreBrowser::listedBackups(browser, "").value().readableDates(), std::vector{date(0)});
}

TEST_F(FaultTest, SurvivesDamagedRows)
{
    // The statements add up, as they all hit the same store. The tables are dropped last because
    // earlier statements still need the entries. A folder that is its own parent checks that the
    // walk up a path ends.
    const std::vector<std::string> damages = {
        "UPDATE change_sets SET older_key = newer_key",
        "UPDATE change_sets SET older_key = newer_key + 1, lower_id = -1, upper_id = 0, newer_date = 1e300",
        "UPDATE change_sets SET newer_key = 9223372036854775807 WHERE id = (SELECT max(id) FROM change_sets)",
        "UPDATE change_entries SET change = 'what', older_state = 'x', evidence = 17",
        "UPDATE change_entries SET moved_from_id = 999999",
        "UPDATE paths SET parent = id WHERE name = 'Folder'",
        "DELETE FROM paths WHERE name = 'Folder'",
        "UPDATE change_sets SET status = 'what', scope = ''",
        "DROP TABLE backups",
        "DROP TABLE change_entries",
    };
    backUp(1, {added("a.txt"), added("Folder/b.txt")});
    backUp(2, {modified("a.txt")});
    for (const std::string& sql : damages) {
        SCOPED_TRACE(sql);
        damage(sql);
        // A new browser for each damage, so that no answer comes from a cache filled before it.
        StoreBrowser fresh(storeFile, files, home, [&] { return std::vector{date(0), date(1), date(2)}; });
        fresh.destinationsWithBackups = [] { return 1; };
        fresh.placeholders = nullptr;
        for (const auto& request : requests(fresh)) {
            try {
                request(); // an answer or the store's error: no crash, no endless loop, no other exception
            } catch (const ChangeIndexError&) {
            }
        }
    }
}

TEST_F(FaultTest, TellsPrunedEventsFromAPurgedHistory)
{
    addBackup(1);
    ChangeSetRecord set = setFor(1);
    set.status = ChangeSetRecord::Status::needsFallback;
    set.note = std::string(SetNotes::historyTooShort);
    index.replaceSet(set, {});
    // The journal holds no events here, so nothing speaks against the note in the set.
    EXPECT_THAT(browser.changes({}).groups.at(0).unknownReasons, ElementsAre(UnknownReason::historyPurged));
    record(150, "a.txt", ChangeEvent::Kind::created);
    // Event 150 lies between the boundaries 100 and 200. The journal had it and then lost it by
    // deletion, so the reason changes although the set is the same.
    journal->deleteRange({100, 160}, {});
    EXPECT_THAT(browser.changes({}).groups.at(0).unknownReasons, ElementsAre(UnknownReason::pruned));
}

TEST_F(FaultTest, AnUnreadableSetIsAnErrorAndIsNotCached)
{
    backUp(1, {added("Folder/b.txt")});
    // Renamed and not dropped, so that the rows can come back and the same browser can be asked
    // again.
    damage("ALTER TABLE change_entries RENAME TO away");
    EXPECT_THROW(browser.changes({}), ChangeIndexError);
    damage("ALTER TABLE away RENAME TO change_entries");
    EXPECT_THAT(describe(browser.changes({})), ElementsAre(Texts{"added Folder/b.txt"}));
}

TEST_F(FaultTest, AnAnswerNeverMixesTwoStatesOfTheIndex)
{
    int state = 0;
    const auto rebuild = [&] {
        ++state;
        // Both backups get the same state number, so "state 3 of 1.txt" must appear together with
        // "state 3 of 2.txt".
        for (const int backup : {1, 2})
            backUp(backup, {added(platform::concat("state ", state, " of ", backup, ".txt"))});
    };
    // The sets are rebuilt whenever a change is classified, which is between two reads of every attempt.
    files->onFlags = [&](const std::string&) { rebuild(); };
    // Cuts "state 3 of 1.txt" to "state 3".
    const auto stateIn = [&](const std::string& file) { return name(file).substr(0, name(file).find(" of")); };

    rebuild();
    const ChangeListing listing = browser.changes({});
    ASSERT_EQ(listing.shownCount(), 2);
    // Different numbers would mean that one backup was read before a rebuild and the other after
    // it.
    EXPECT_EQ(stateIn(listing.groups[0].changes().at(0).path), stateIn(listing.groups[1].changes().at(0).path));

    const SearchListing found = browser.search("state", 10);
    ASSERT_EQ(found.results.size(), 2u);
    // A path found in one state and looked up in the next would have no change and no version.
    for (const SearchResult& result : found.results)
        EXPECT_TRUE(result.lastChange && result.versionCount == 1) << result.path;
}

TEST_F(FaultTest, ACancelledRequestStopsWithinOneBackup)
{
    backUp(1, many("a", 100));
    const CancelFlag flag;
    int looked = 0;
    // Cancels at the first of the 100 files, so a second look would show that the request went on.
    files->onFlags = [&](const std::string&) {
        ++looked;
        flag.cancel();
    };
    {
        // Ties the flag to the requests made on this thread until the block ends.
        const BlockingWork::detail::Scope scope(flag);
        EXPECT_THROW(browser.changes({}), platform::TaskCancelled);
        EXPECT_EQ(looked, 1);
        // The flag stays cancelled, so these requests stop as well.
        EXPECT_THROW(browser.search("txt", 10), platform::TaskCancelled);
        EXPECT_THROW(browser.level(BrowseBackup::forKey(key(1)), {}, "/", 10), platform::TaskCancelled);
    }
    // Outside the scope the flag has no effect. The full count shows that the cancelled attempt
    // left no partial listing in a cache.
    EXPECT_EQ(browser.changes({}).shownCount(), 100);
}

TEST_F(FaultTest, ManyRequestsRunAndAreCancelledWhileSetsAreRebuilt)
{
    constexpr int readerCount = 4;
    // The build count goes into the names, so each rebuild brings new files, but a set has 20 of
    // them at whatever moment it is read.
    const auto rebuild = [&](int backup) { backUp(backup, many(platform::concat("file ", builds.load(), "-"), 20)); };
    for (const int backup : {1, 2, 3})
        rebuild(backup);
    browser.setBoundaryStates([](const BrowseBackup&, const Texts&) { return BackupStates(); });

    Locked<std::vector<CancelFlag>> flags{std::vector<CancelFlag>(readerCount)};
    std::atomic<int> running = readerCount;
    std::vector<std::jthread> readers;
    for (std::size_t reader = 0; reader < readerCount; ++reader) {
        readers.emplace_back([&, reader] {
            for (int round = 0; round < 4; ++round) {
                for (const auto& request : requests(browser)) {
                    // A new flag for each request, as a cancelled one stays so. The reader keeps a
                    // copy while the main thread cancels the one in the slot, which works because
                    // copies share their state.
                    const CancelFlag flag = flags.with([&](auto& all) { return all[reader] = CancelFlag(); });
                    const BlockingWork::detail::Scope scope(flag);
                    try {
                        request();
                    } catch (const platform::TaskCancelled&) {
                    }
                }
                // Runs outside the scope of a flag, so it must give a full answer. Each reader has
                // its own override, which makes the readers compete for the caches.
                ChangeQuery query;
                query.overrides.setFileSetting(path(platform::concat("choice of ", reader)), ChangeVisibility::hidden);
                const ChangeListing listing = browser.changes(query);
                // A set read halfway through a rebuild would not have 20 changes. Backup 0 has no
                // set and is not among the three.
                EXPECT_EQ(std::ranges::count(listing.groups, 20, &ChangeGroup::shownCount), 3);
            }
            // Tells the main thread to stop once the last reader is done.
            --running;
        });
    }
    for (std::size_t step = 0; running > 0; ++step) {
        // Goes round the backups 1, 2 and 3.
        rebuild(1 + static_cast<int>(step % 3));
        // Backup 3 ends at event 400, so these events are pending.
        record(401 + step, ".pending", ChangeEvent::Kind::removed);
        flags.with([&](auto& all) { all[step % readerCount].cancel(); });
    }
}

} // namespace
} // namespace corvane
