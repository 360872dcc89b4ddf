/*
 * Drives the state behind the history views without showing a view: reading a version, comparing
 * two files, restoring, and reading a file's backups in full. The work goes on beside the test, so
 * a test starts something on an object wired to fakes and polls with waitUntil until the expected
 * state turns up. Where the moment matters, isClosed holds the work at a fake's gate, and arrived
 * tells how many pieces of work have come to it. The fixtures pass their fakes through lambdas
 * that look at a member when called, so a test can swap or clear it midway.
 */
#include "Corvane/Browser/Compare/Comparisons.h"
#include "Corvane/Browser/Compare/VersionReads.h"
#include "Corvane/Browser/History/FullHistoryReading.h"
#include "Corvane/Browser/History/QuickLookController.h"
#include "Corvane/Browser/History/Restores.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Interface/Desktop/Dialogs.h"
#include "Sources/Index/Store/ChangeIndexErrors.h"
#include "Tests/Corvane/Browser/History/Fakes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace corvane;
using fakes::backup;
using fakes::waitUntil;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
namespace files = platform::files;

namespace {

// A version with this source stops at VersionNeedsClick unless the request lets the disk be read
// at once.
const VersionSource backupDisk = VersionSource::backup("disk");

// Wires VersionReads to fake versions and a real QuickLookController. The controller is declared
// before reads because reads is built from it, and so it also outlives reads.
class Reading : public testing::Test {
protected:
    // Looks only at which kind of state the version has, not at its contents, and gives false when
    // that kind doesn't turn up in time.
    template <class Kind>
    [[nodiscard]] bool reaches(const VersionKey& which)
    {
        return waitUntil([&] { return reads.stateAs<Kind>(which) != nullptr; });
    }
    // Does what a view does when it appears. Two calls for the same version stand for two views,
    // so one setOnScreen with false then takes away just one of them.
    void show(const VersionKey& which)
    {
        reads.setOnScreen({which}, true);
        reads.checkVersion(which, {});
    }

    std::shared_ptr<fakes::Versions> versions = std::make_shared<fakes::Versions>();
    QuickLookController quickLook;
    // The lambda returns the member as it is at the time of the call, so clearing versions later
    // makes reads get null.
    VersionReads reads{{[this] { return versions; }, fakes::text}, quickLook};
    const VersionKey key{"/home/ann/a.txt", backup(1)};
};

// The size limit and the need for a click apply to the backup disk. A local snapshot one byte
// above the limit is still read, and a thinned backup is unavailable even when the request allows
// reading.
TEST_F(Reading, TheBackupDiskIsReadWithoutAClickOnlyOnRequestAndUpToTheLimit)
{
    // 100 × 1024 × 1024 bytes. The cases stand exactly on the limit, which is still read, and one
    // byte above it, which isn't.
    constexpr std::int64_t limit = 104'857'600;
    struct Case {
        VersionSource source;
        VersionReads::Request request;
        // A ready version carries the place of its copy, which the table can't foretell, so for
        // that state only the kind is checked.
        std::optional<VersionState> state; // none: ready
    };
    // VersionNeedsClick carries the size only when the size is the reason. With reading not
    // allowed, as for the 5 bytes, it stays empty.
    const Case cases[] = {
        {VersionSource::localSnapshot("s"), {false, limit + 1}, std::nullopt},
        {backupDisk, {true, limit}, std::nullopt},
        {backupDisk, {true, limit + 1}, VersionNeedsClick{limit + 1}},
        {backupDisk, {false, 5}, VersionNeedsClick{}},
        {VersionSource::unavailable(VersionSource::Unavailable::thinned), {true}, VersionUnavailable{}},
    };
    int hours = 0;
    for (const Case& test : cases) {
        // Gives each case its own backup, 1 to 5 hours back, so that no state is left over from
        // the case before. The number also names the case when it fails.
        const VersionKey which{key.path, backup(++hours)};
        versions->set(which.backup, {test.source});
        reads.checkVersion(which, test.request);
        // The state is dereferenced without a test for null, so checkVersion has to leave one
        // behind by the time it returns.
        EXPECT_TRUE(
            test.state ? waitUntil([&] { return *reads.state(which) == *test.state; }) : reaches<VersionReady>(which))
            << hours;
    }
    // Only the two cases that became ready may have reached the reader, in table order since each
    // case is awaited. The snapshot's request carries neither a click nor a limit. The disk's
    // carries both, though nobody clicked.
    const auto requests = versions->requests.value();
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_FALSE(requests[0].userClicked || requests[0].sizeLimit);
    EXPECT_TRUE(requests[1].userClicked && requests[1].sizeLimit == limit);

    // Four hours back is the case that ended in VersionNeedsClick because reading wasn't allowed.
    // A later check that allows it must not stop at that earlier answer.
    const VersionKey waiting{key.path, backup(4)};
    reads.checkVersion(waiting, {true});
    EXPECT_TRUE(reaches<VersionReady>(waiting)) << "a view that reads the disk at once takes over";
}

// The view goes and returns while the first read is held at the gate. That read is already being
// cancelled and can't serve the returning view, so a second one has to follow.
TEST_F(Reading, AVersionThatComesBackWhileItsReadIsBeingCancelledIsReadAgain)
{
    versions->reads.isClosed = true;
    show(key);
    // Without this wait the view could go before the read has begun, and then one arrival would be
    // enough for the whole test.
    ASSERT_TRUE(waitUntil([&] { return versions->reads.arrived == 1; }));
    reads.setOnScreen({key}, false);
    show(key);
    versions->reads.isClosed = false;
    EXPECT_TRUE(reaches<VersionReady>(key));
    EXPECT_EQ(versions->reads.arrived, 2);
}

// The first version is shown twice and the other once, then one view of each goes. The first still
// has a view and is read to the end, while the other is cancelled.
TEST_F(Reading, OnlyTheLastViewThatGoesCancelsTheRead)
{
    versions->reads.isClosed = true;
    const VersionKey left{key.path, backup(2)};
    show(key);
    show(key);
    show(left);
    // Three views make two reads, as both views of the same version share one.
    ASSERT_TRUE(waitUntil([&] { return versions->reads.arrived == 2; }));
    reads.setOnScreen({key, left}, false);
    versions->reads.isClosed = false;
    EXPECT_TRUE(reaches<VersionReady>(key));
    // A cancelled read leaves no state at all, not a failed one, so a later view starts afresh.
    EXPECT_TRUE(waitUntil([&] { return !reads.state(left); }));
    EXPECT_EQ(versions->reads.arrived, 2);
}

// Going off screen cancels a read that a view started, but not one the user asked for. The click
// is still remembered after the read has ended.
TEST_F(Reading, AReadAfterAClickOutlivesItsView)
{
    versions->set(key.backup, {backupDisk});
    show(key);
    // Comes before the check has found out where the version is, so there is nothing to confirm
    // yet. The second click, after VersionNeedsClick, is the one that counts.
    reads.readOnClick(key);
    ASSERT_TRUE(reaches<VersionNeedsClick>(key)) << "a click during the check does nothing";
    reads.readOnClick(key);
    reads.setOnScreen({key}, false);
    EXPECT_TRUE(reaches<VersionReady>(key));
    EXPECT_TRUE(reads.wasClicked(key));
}

TEST_F(Reading, FailuresSayWhyAndWhetherToTryAgain)
{
    using Kind = ReadError::Kind;
    // Each read uses up one failure of the list. The vanished snapshot gets two, so that a second
    // attempt would fail as well. The disk name with % and @ has to appear in the sentence
    // unchanged, not be taken for a placeholder.
    const std::pair<std::vector<ReadError>, VersionFailed> cases[] = {
        {{Kind::fileNotInBackup}, {"The backup from today, 13:10 doesn’t hold this file.", false}},
        {{Kind::snapshotGone, Kind::snapshotGone},
            {"The local snapshot of the backup from today, 13:10 was removed meanwhile.", true}},
        {{Kind::cancelled}, {"The backup from today, 13:10 wasn’t read.", true}}, // by the reader itself
        {{ReadError::otherDiskNotConnected("100%@", false)},
            {"The backup from today, 13:10 is on 100%@, which isn’t connected. Connect it, then try again.", true}},
    };
    VersionKey which = key;
    for (const auto& [failures, expected] : cases) {
        // States are kept per path and backup. A longer path gives each case a fresh version,
        // while the backup and thus the time in the sentences stay the same.
        which.path += "x";
        versions->set(which.backup, {.failures = failures});
        show(which);
        ASSERT_TRUE(reaches<VersionFailed>(which));
        EXPECT_EQ(fakes::plain(reads.stateAs<VersionFailed>(which)->text), expected.text);
        EXPECT_EQ(reads.stateAs<VersionFailed>(which)->canRetry, expected.canRetry);
    }
    // The last case had a single failure, which its first read used up, so trying again succeeds.
    reads.retryRead(which, {});
    EXPECT_TRUE(reaches<VersionReady>(which));
}

// Follows one copy through its users: a view, then the view and Quick Look, then Quick Look alone.
// It is listed once however many show it.
TEST_F(Reading, ACopyIsInUseWhileAViewOrQuickLookShowsIt)
{
    show(key);
    ASSERT_TRUE(reaches<VersionReady>(key));
    const std::string copy = reads.stateAs<VersionReady>(key)->url;
    EXPECT_THAT(versions->inUse, ElementsAre(copy));
    // Quick Look has to take the copy before the view lets go of it. The other way round nobody
    // would hold it for a moment.
    quickLook.setItems({{copy, "title"}}, QuickLookController::makeOwner());
    reads.setOnScreen({key}, false);
    EXPECT_THAT(versions->inUse, ElementsAre(copy));

    // The state still says ready, but the file behind it is gone. Showing the version again must
    // notice that and read it anew.
    files::remove(copy);
    show(key);
    // Ready alone could be the old state, so the second arrival is asked for too.
    EXPECT_TRUE(waitUntil([&] { return versions->reads.arrived == 2 && reads.stateAs<VersionReady>(key); }));
    // Closing gives the copy back even though Quick Look still lists it.
    reads.close();
    EXPECT_THAT(versions->inUse, IsEmpty());
}

// The check may still be under way when the window closes. It has to end without starting a read
// and without leaving a state.
TEST_F(Reading, AWindowThatClosesDuringACheckLeavesNoRead)
{
    show(key);
    reads.close();
    // From here on the lambda in reads returns null, so what is left of the check has to cope with
    // that. The fake is kept alive here for the count below.
    const auto former = std::exchange(versions, nullptr);
    EXPECT_TRUE(waitUntil([&] { return !reads.state(key); }));
    EXPECT_EQ(former->reads.arrived, 0);
}

// The version being read is the oldest of them and has to survive. If three were remembered, the
// loop would check numbers 0 to 3: number 0 is dropped, while number 1 and the one being read
// remain.
TEST_F(Reading, TheOldestVersionsAreForgottenUnlessTheyAreBeingRead)
{
    versions->reads.isClosed = true;
    show(key);
    ASSERT_TRUE(reaches<VersionBeingRead>(key));
    // The source is set by backup, so it applies to the many paths below. They stop at
    // VersionNeedsClick, which keeps them away from the closed gate and free to be forgotten.
    versions->set(backup(2), {backupDisk});
    const auto numbered = [](std::size_t number) { return VersionKey{platform::concat("/", number), backup(2)}; };
    for (std::size_t number = 0; number <= VersionReads::versionsRemembered; ++number) {
        reads.checkVersion(numbered(number), {});
        // Waits for each check before the next starts, so that the age of the versions follows
        // their numbers.
        ASSERT_TRUE(reaches<VersionNeedsClick>(numbered(number)));
    }
    EXPECT_FALSE(reads.state(numbered(0)) || reads.info(numbered(0)));
    EXPECT_TRUE(reads.state(numbered(1)) && reads.state(key));
    versions->reads.isClosed = false;
    EXPECT_TRUE(reaches<VersionReady>(key));
}

// A comparison is kept under both paths and the generation of this Mac's files. Writing to a file
// doesn't change the generation; invalidateMacComparisons does.
TEST(Comparing, AResultHoldsUntilThisMacsFilesMayHaveChanged)
{
    const TestFolder folder;
    files::writeQuickly(folder / "old", "a\n");
    files::writeQuickly(folder / "new", "a\nb\n");
    Comparisons comparisons;
    const auto linesAdded = [&] {
        // The key is built anew on each call to pick up the current generation. The comparison is
        // null until the work is done, and 0 lines stand for a wait that failed.
        const ComparisonKey key{folder / "old", folder / "new", comparisons.macGeneration()};
        comparisons.compare(key);
        return waitUntil([&] { return comparisons.comparison(key) != nullptr; })
                   ? comparisons.comparison(key)->diff->added
                   : 0;
    };
    EXPECT_EQ(linesAdded(), 1u);
    files::writeQuickly(folder / "new", "a\nb\nc\n");
    // The file now has two lines more than the old one, but the key is the same, so the kept
    // result of 1 is returned.
    EXPECT_EQ(linesAdded(), 1u);
    comparisons.invalidateMacComparisons();
    EXPECT_EQ(linesAdded(), 2u);
}

// Restores sits inside a shared owner, as a running restore holds on to that owner through the
// last function of the context.
class Restoring : public testing::Test {
protected:
    struct Owner {
        explicit Owner(Restores::Context context) : restores(std::move(context)) {}
        Restores restores;
    };

    ~Restoring() override { platform::ui::setDialogStandIn({}); }

    // Expects the choice to have a state; a choice that never started or was cancelled has none.
    const RestoreState& stateOf(const RestoreChoice& which) { return restores.restoreStates().at(versionKey(which)); }
    [[nodiscard]] bool ends()
    {
        return waitUntil([&] { return !restores.isRestoring(); });
    }

    TestFolder folder;
    std::shared_ptr<fakes::Versions> versions = std::make_shared<fakes::Versions>();
    bool isActive = true;
    // The last function returns the very member being initialised here, so it may be called only
    // once the owner is complete.
    std::shared_ptr<Owner> owner = std::make_shared<Owner>(Restores::Context{
        [this] { return versions; }, fakes::text, [this] { return isActive; }, [this] { return owner; }});
    // Refers into the owner and is valid only as long as the owner lives, which matters in the
    // test that gives the owner up.
    Restores& restores = owner->restores;
    const RestoreChoice choice{folder / "a.txt", backup(1)};
};

// A second start for the same choice is ignored, and the first name stays. A start for another
// choice fails at once, without waiting, and leaves the running one alone.
TEST_F(Restoring, OnlyOneRunsAtATime)
{
    versions->restores.isClosed = true;
    const RestoreChoice other{choice.path, backup(2)};
    restores.startRestore(choice, "/to", "first");
    restores.startRestore(choice, "/to", "second");
    restores.startRestore(other, "/to", "third");
    EXPECT_EQ(stateOf(other), RestoreState(RestoreFailed{"Another restore is running."}));
    const RestoreRunning latest{{{.kind = Restorer::Stage::Kind::copying, .done = 1000, .total = 4000}}};
    // Progress comes in while the restore is held at the gate, so it has to be awaited, unlike the
    // refusal above.
    EXPECT_TRUE(waitUntil([&] { return stateOf(choice) == RestoreState(latest); }));
    versions->restores.isClosed = false;
    ASSERT_TRUE(ends());
    EXPECT_EQ(stateOf(choice), RestoreState(RestoreDone{"/to/first", false, "first"}));
    EXPECT_EQ(versions->restores.arrived, 1);
    // The window was active when the restore ended, so the result counts as seen.
    EXPECT_THAT(restores.unseenRestores(), IsEmpty());
}

TEST_F(Restoring, CancellingLeavesNoState)
{
    restores.startRestore(choice, "/to", "a.txt");
    restores.cancelRestore(versionKey(choice));
    ASSERT_TRUE(ends());
    EXPECT_TRUE(restores.restoreStates().empty());
}

// A restore that ends while the window isn't active is put among the unseen ones. The second half
// checks that a running restore alone keeps the owner alive, and only until it ends.
TEST_F(Restoring, ItKeepsItsOwnerAliveAndItsResultForTheNextWindow)
{
    restores.startRestore(choice, "/to", "a.txt");
    isActive = false;
    ASSERT_TRUE(ends());
    EXPECT_TRUE(restores.unseenRestores().contains(versionKey(choice)));

    restores.startRestore(choice, "/to", "a.txt");
    // The pointer taken out is dropped at the end of this statement, so from here only the restore
    // holds the owner. It must have taken hold of it inside startRestore, since the context now
    // returns null.
    const std::weak_ptr<Owner> weak = std::exchange(owner, nullptr);
    EXPECT_FALSE(weak.expired());
    // Once this is true the object behind restores is gone, so nothing below may use it.
    EXPECT_TRUE(waitUntil([&] { return weak.expired(); }));
    EXPECT_EQ(versions->restores.arrived, 2);
}

// The user's sentence may quote a file name, while the public log gets the kind of the error
// instead.
TEST_F(Restoring, AFailureIsWordedForTheUserAndNamesNoFileInThePublicLog)
{
    std::string log;
    // The sink writes to a local string, so the former one has to be put back before the test
    // returns.
    const auto outer = platform::Log::replaceSink([&](const platform::Log::Line& line) { log += line.text(false); });
    // 1,200,000,000 bytes are worded in decimal units as 1.2 GB; the second number doesn't appear.
    // A backup's kind of error and a read error are accepted as restore errors too.
    const std::pair<RestoreError, std::string> cases[] = {
        {RestoreError::failed("cannot write “Diary”"), "The restore failed: cannot write “Diary”"},
        {RestoreError::notEnoughSpace(1'200'000'000, 5), "Not enough space there: it needs 1.2 GB."},
        {RestoreError::Kind::thinned,
            "Time Machine has removed the backup from today, 13:10, and no local snapshot of it is left."},
        {ReadError(ReadError::Kind::fileNotInBackup), "The backup from today, 13:10 doesn’t hold this file."},
    };
    for (const auto& [error, text] : cases) {
        versions->restoreFailure = error;
        // The same choice is used again, so a failed state must neither block a new start nor
        // outlast it.
        restores.startRestore(choice, "/to", "a.txt");
        // Not an ASSERT, which would return from the test and leave the sink behind.
        EXPECT_TRUE(ends());
        EXPECT_EQ(fakes::plain(std::get<RestoreFailed>(stateOf(choice)).text), text);
    }
    platform::Log::replaceSink(outer);
    EXPECT_THAT(log, HasSubstr("restore failed: notEnoughSpace"));
    EXPECT_THAT(log, Not(testing::AnyOf(HasSubstr("Diary"), HasSubstr("a.txt"))));
}

// Three dialogs are answered: the item's name is free, then taken, then its folder is gone. The
// first two are cancelled and must start no restore.
TEST_F(Restoring, TheDialogProposesAFreeNameInTheItemsFolderOrOnTheDesktop)
{
    std::vector<std::string> proposed;
    platform::ui::setDialogStandIn({.save = [&](const platform::ui::SaveDialog& dialog) {
        // Cuts the test folder off the front, so that the expected names don't depend on where it
        // lies.
        proposed.push_back(dialog.folder.substr(folder.path().size()) + "/" + dialog.name);
        return proposed.size() < 3 ? std::nullopt : std::optional<std::string>("/to/chosen");
    }});
    const auto ask = [&](const RestoreChoice& which) {
        const std::size_t before = proposed.size();
        restores.askWhereToRestore(which);
        restores.askWhereToRestore(which); // a double click
        // A new proposal shows that the dialog has come up. The exact list at the end shows that
        // the second call opened none.
        EXPECT_TRUE(waitUntil([&] { return proposed.size() > before; }));
    };
    ask(choice);
    // With the name taken, the next proposal adds the time of the backup, 13:10, not that of the
    // restore.
    files::writeQuickly(choice.path, "");
    ask(choice);
    EXPECT_EQ(versions->restores.arrived, 0);

    const TestVariable home("HOME", folder.path());
    const TestVariable preferences("XDG_CONFIG_HOME", folder.path());
    // The desktop is looked up in this file. To get from it to the folder below, the comment has
    // to be skipped, $HOME replaced and the escaped quotes undone.
    files::writeQuickly(folder / "user-dirs.dirs", "# comment\nXDG_DESKTOP_DIR=\"$HOME/My \\\"desk\\\"\"\n");
    files::createFolders(folder / "My \"desk\"");
    ask({folder / "gone/b.txt", backup(1)});
    EXPECT_THAT(proposed, ElementsAre("/a.txt", "/a (restored 2026-10-03 13.10).txt", "/My \"desk\"/b.txt"));
    // The third dialog chose a place, so one restore runs. It has to end before the fixture it
    // works with goes away.
    EXPECT_TRUE(waitUntil([&] { return versions->restores.arrived == 1 && !restores.isRestoring(); }));
}

// Sets up a read of one file across three listed backups. Since no index can be read, the history
// has to be built from the backup reads alone.
class FullRead : public testing::Test {
protected:
    using Mode = FullHistoryReader::Mode;

    FullRead()
    {
        source->historyOf = [](const std::string&, const std::vector<BackupObservation>&) -> FileHistory {
            throw ChangeIndexReadOnlyError(ChangeIndexReadOnlyError::Reason::missing);
        };
    }
    // Oldest first; these three are the total that the state reports.
    static std::vector<platform::Time> listed() { return {backup(2).date, backup(1).date, backup(0).date}; }
    std::optional<FullHistoryState::Kind> kind() const
    {
        const std::optional<FullHistoryState> state = reading.fullHistoryState();
        return state ? std::optional(state->kind) : std::nullopt;
    }

    // The fakes, the counter and the flag are shared and not plain members, as the services hold
    // them too and may be used beside the test.
    std::shared_ptr<fakes::Source> source = std::make_shared<fakes::Source>();
    std::shared_ptr<fakes::Stats> stats = std::make_shared<fakes::Stats>();
    std::shared_ptr<std::atomic<std::size_t>> saved = std::make_shared<std::atomic<std::size_t>>();
    std::shared_ptr<std::atomic<bool>> isBackingUp = std::make_shared<std::atomic<bool>>();
    // Stands for the path on screen. It comes before history, which is built from it, and the file
    // doesn't exist on this Mac.
    std::optional<std::string> shown = "/nowhere/a.txt";
    FileHistory history = FileHistory::fromBackupReads(*shown, listed(), {});
    FullHistoryReading reading{{[this] { return shown; }, [this] { return &history; },
        [this](FileHistory loaded) { history = std::move(loaded); },
        [this] {
            // Captures the shared flag and counter themselves rather than the fixture, so these
            // two functions don't depend on its lifetime.
            return FullHistoryReading::Services{source, stats, [flag = isBackingUp] { return flag->load(); }, listed,
                [count = saved](const std::vector<BackupObservation>& batch) { *count += batch.size(); }};
        }}};
};

// The state is checked at each poll, as a short flash of progress would be wrong too. The three
// backups hold the same file, so they give three saved observations but one version.
TEST_F(FullRead, AQuietReadShowsNothingAndCompletesTheHistoryEvenWithoutAnIndex)
{
    stats->isFree = true;
    reading.readFullHistory(Mode::freeOnly);
    EXPECT_TRUE(waitUntil([&] {
        EXPECT_EQ(kind(), std::nullopt);
        return history.isComplete();
    }));
    EXPECT_EQ(history.versions.size(), 1u);
    EXPECT_EQ(history.onThisMac, FileLookup::missing());
    EXPECT_EQ(*saved, 3u);
}

// The state goes at once, while the stopped read still hands in the backup it was busy with: one
// out of three is kept.
TEST_F(FullRead, CancellingClearsTheStateAtOnceAndKeepsWhatWasRead)
{
    stats->gate.isClosed = true;
    reading.readFullHistory(Mode::full);
    // Checked without a wait, so the total must be known when readFullHistory returns.
    EXPECT_EQ(reading.fullHistoryState(), FullHistoryState{.total = 3});
    // Makes sure that one backup is under way; cancelling earlier could leave nothing to keep.
    ASSERT_TRUE(waitUntil([&] { return stats->gate.arrived == 1; }));
    reading.cancelFullHistory();
    stats->gate.isClosed = false;
    EXPECT_TRUE(waitUntil([&] { return history.versions.size() == 1; }));
    EXPECT_EQ(kind(), std::nullopt);
    EXPECT_EQ(reading.backupReads(*shown).size(), 1u);
}

// Neither waiting for a backup nor a disk that isn't connected blocks the next call, which starts
// over. Success clears the state.
TEST_F(FullRead, ItWaitsForARunningBackupAndSaysWhyItStopped)
{
    *isBackingUp = true;
    reading.readFullHistory(Mode::full);
    ASSERT_TRUE(waitUntil([&] { return kind() == FullHistoryState::Kind::waitingForBackup; }));
    *isBackingUp = false;
    stats->failure.setValue(ReadError::destinationNotConnected());
    reading.readFullHistory(Mode::full);
    ASSERT_TRUE(waitUntil([&] { return kind() == FullHistoryState::Kind::diskNotConnected; }));
    // The state belongs to the path it was started for, so another file on screen shows none.
    const auto path = std::exchange(shown, "/another");
    EXPECT_EQ(kind(), std::nullopt);

    shown = path;
    stats->failure.setValue(std::nullopt);
    reading.readFullHistory(Mode::full);
    EXPECT_TRUE(waitUntil([&] { return history.isComplete() && !kind(); }));
}

// Both are folders and only the path differs, so the name decides: the .pages ending marks a
// package, which is read like a file.
TEST_F(FullRead, APackageIsReadButNoPlainFolder)
{
    history.isFolder = true;
    history.path = "/a/Report.pages";
    EXPECT_TRUE(canLoadFullHistory(history));
    history.path = "/a/Reports";
    EXPECT_FALSE(canLoadFullHistory(history));
}

} // namespace
