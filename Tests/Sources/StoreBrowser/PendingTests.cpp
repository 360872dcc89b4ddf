/*
 * Checks the group of changes that no backup holds yet, which the browser works out from the
 * events after the newest backup. Backup 1 is there from the start, and events from 201 on come
 * after it. The tests cover how this group shares the list with the backups, what it admits not to
 * know, when levels reuse a snapshot, and how a question about the backup's contents turns an
 * inferred change into a certain one. Moving clockOffset makes snapshots and failures age without
 * waiting.
 */
#include "Platform/Threads/Semaphore.h"
#include "Tests/Sources/StoreBrowser/BrowserTest.h"

namespace corvane {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct NotBackedUpTest : BrowserTest {
    NotBackedUpTest() { backUp(1, many("old", 3)); }

    // Leaves both traces of a new file, the file itself and its event. The number must lie beyond
    // the newest backup's last event for the file to be pending.
    void create(std::uint64_t id, const std::string& file)
    {
        write(file);
        record(id, file, ChangeEvent::Kind::created);
    }
    ChangeGroup group(const ChangeQuery& query = {})
    {
        ChangeGroup first = browser.changes(query).groups.at(0);
        EXPECT_TRUE(std::holds_alternative<NotBackedUpYet>(first.header));
        return first;
    }
    Texts shownLevel() { return describe(browser.level(NotBackedUpYet(), {}, home, 10)); }
};

TEST_F(NotBackedUpTest, TakesAtMostHalfOfTheList)
{
    for (std::uint64_t id = 201; id <= 204; ++id)
        create(id, platform::concat("new", id, ".txt"));
    create(205, ".hidden");
    // Of 4 rows the pending group gets 2, latest event first, and the backup the other 2. The
    // second round must agree with the first, whatever was remembered in between.
    for (int repetition = 0; repetition < 2; ++repetition) {
        EXPECT_THAT(describe(browser.changes(limitedTo(4))),
            ElementsAre(Texts{"added new204.txt", "added new203.txt", "hidden 1", "cut"},
                Texts{"added old1000.txt", "added old1001.txt", "cut"}));
    }
    EXPECT_TRUE(browser.changes({.filter = ChangeFilter::deleted, .overrides = {}}).isEmpty());
    EXPECT_THAT(describe(browser.hiddenLevel(NotBackedUpYet(), {}, std::nullopt, 10)), ElementsAre(".hidden"));
    EXPECT_EQ(browser.pendingSummary({}), (PendingSummary{date(1), {.documents = 4}}));
}

TEST_F(NotBackedUpTest, SaysSoWhenEventsAreMissingOrTooMany)
{
    browser.maxPendingPaths = 2;
    EXPECT_EQ(browser.changes({}).groups.size(), 1u);
    loseEventsBefore(300);
    // No change is known, yet the lost events bring up a group, since its absence would claim that
    // everything is backed up.
    EXPECT_TRUE(group().mayBeIncomplete);

    for (std::uint64_t id = 301; id <= 305; ++id)
        create(id, platform::concat("new", id, ".txt"));
    // Five paths exceed the limit of 2, so no count is given rather than a wrong one.
    EXPECT_EQ(browser.pendingSummary({}), std::nullopt);
    EXPECT_THAT(shownLevel(), testing::Contains("new305.txt")); // not from the summary's snapshot, which only counted
    EXPECT_TRUE(group().tooManyToList);
    EXPECT_TRUE(group().listsKeptPaths);
}

TEST_F(NotBackedUpTest, FallsBackOnAnOlderBackupsBoundary)
{
    create(250, "a.txt");
    // This backup is listed but has no point in the index, so the boundary of backup 1 must serve.
    // Event 250 may already be in the newer backup, hence nearBoundary.
    listed.with([&](auto& dates) { dates.insert(date(2)); });
    const ChangeGroup pending = group();
    EXPECT_EQ(pending.trust, BackupTrust::estimated);
    EXPECT_EQ(pending.changes().at(0).certainty, BrowseChange::Certainty::nearBoundary);
}

/// As where the disk was pulled right after the backup.
TEST_F(NotBackedUpTest, CountsOnlyWhatTheNewestBackupCannotHold)
{
    BackupPoint newest = point(2);
    newest.lastEventID = 320;
    // The backup ended somewhere between events 280 and 320. Event 300 may be in it and is not
    // counted, while 330 is surely later.
    newest.boundaryEstimate = ClosedEventRange{280, 320};
    index.saveBackup(newest);
    listed.with([&](auto& dates) { dates.insert(date(2)); });

    create(300, "near.txt");
    EXPECT_EQ(browser.pendingSummary({}), std::nullopt);
    create(330, "later.txt");
    EXPECT_EQ(browser.pendingSummary({}), (PendingSummary{date(2), {.documents = 1, .mayBeIncomplete = true}}));

    // Of the next one the index learns nothing, since the home folder leaves no room for snapshots.
    listed.with([&](auto& dates) { dates.insert(date(3)); });
    create(350, "after the backup.txt");
    EXPECT_EQ(browser.pendingSummary({}), std::nullopt);
    index.write({date(3) - 30, 322, eventStore});
    index.write({date(3) + 20, 310, eventStore}); // while the clock was ahead
    // This sample bounds the third backup: event 350 lies beyond 340 and counts, 330 does not. Had
    // 310 been taken as the bound, 330 would count too and make 2.
    index.write({date(3) + 30, 340, eventStore});
    const PendingSummary afterThird{date(3), {.documents = 1, .mayBeIncomplete = true}};
    EXPECT_EQ(browser.pendingSummary({}), afterThird);
    // Event 350 lies below both later samples, so neither may take the place of 340 as the bound.
    index.write({date(3) + 3600, 355, eventStore});
    index.write({date(3) + 4 * platform::durations::day, 360, eventStore});
    EXPECT_EQ(browser.pendingSummary({}), afterThird) << "though samples are kept for three days only";
}

TEST_F(NotBackedUpTest, LevelsReuseOnlyARecentSnapshotOfTheSameBackup)
{
    create(201, "a.txt");
    const platform::Time begin = platform::Time::now();
    // Takes the snapshot while only a.txt exists, so a level that reuses it cannot know of b.txt.
    group();
    create(202, "b.txt");
    const Texts reused = shownLevel();
    if (platform::Time::now() - begin < 60) { // a stalled machine rightly takes a new snapshot
        EXPECT_THAT(reused, ElementsAre("a.txt"));
    }
    clockOffset = 61;
    EXPECT_EQ(shownLevel().size(), 2u);

    create(203, "c.txt");
    // Seen from here the last snapshot was taken in the future, and its negative age must not pass
    // for a recent one.
    clockOffset = -3'600; // the clock was set back
    EXPECT_EQ(shownLevel().size(), 3u);

    clockOffset = 0;
    backUp(2, {});
    EXPECT_THAT(shownLevel(), IsEmpty());
}

/// Written and renamed into place: the events don't tell whether the backup has the file.
struct FactsTest : NotBackedUpTest {
    FactsTest()
    {
        write("saved.txt");
        record(201, "saved.txt", ChangeEvent::Kind::renamed | ChangeEvent::Kind::modified);
    }
    // Answers for every path that the backup lacks it. The empty value is a real answer, which
    // makes the file an addition.
    static std::optional<BackupStates> nothingThere(const BrowseBackup&, const Texts& paths)
    {
        BackupStates states;
        for (const std::string& file : paths)
            states[file] = std::nullopt;
        return states;
    }
};

TEST_F(FactsTest, AreAskedForInTheBackgroundAndAnnounced)
{
    // Shared, so that the callback can still signal it should it outlive this test's locals.
    const auto answered = std::make_shared<platform::Semaphore>();
    browser.setBoundaryStates(nothingThere);
    browser.setFactsAnswered([answered] { answered->signal(); });
    // The first call returns the inference at once and leaves the question running. Only after
    // wait() is the answer certain to be there for the next call.
    EXPECT_EQ(group().changes().at(0).certainty, BrowseChange::Certainty::inferred);
    answered->wait();
    EXPECT_THAT(describe(group()), ElementsAre("added saved.txt"));
    EXPECT_EQ(group().changes().at(0).certainty, BrowseChange::Certainty::certain);
}

TEST_F(FactsTest, AreAskedForAgainAfterTheProviderFailed)
{
    browser.pendingFactsInline = true;
    browser.setBoundaryStates([](const BrowseBackup&, const Texts&) -> std::optional<BackupStates> {
        throw std::runtime_error("unplugged");
    });
    EXPECT_EQ(group().changes().at(0).certainty, BrowseChange::Certainty::inferred);
    browser.setBoundaryStates(nothingThere);
    // A failure leaves the change inferred but is not kept as an answer for good: 301 seconds
    // later the new provider is asked, within the call itself.
    clockOffset = 301;
    EXPECT_EQ(group().changes().at(0).certainty, BrowseChange::Certainty::certain);
}

} // namespace
} // namespace corvane
