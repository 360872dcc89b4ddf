/*
 * Lets a random user work between backups and compares what the index says with the trees of the
 * backups. The fixture makes the disk and the first files, and each test then repeats work, backup
 * and index under some hardship: a stopped recorder, a restart, lost events, thinned backups or a
 * second disk. expectAgreement() demands complete and exact sets, while expectHonesty() serves
 * where the index can't know everything. The steps of the user follow from the seed.
 */
#include "Examples/PracticeMachine/Indexed/IndexedMachine.h"
#include "Platform/Events/EventService.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Calendar.h"
#include "Platform/Machine/BackupStatus.h"
#include "Sources/Base/PathSets.h"
#include "Sources/Index/SetNotes.h"
#include "Tests/Support/Practice/RandomUser.h"
#include "Tests/Support/Practice/TreeChanges.h"

#include <cerrno>
#include <cstdlib>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace corvane {
namespace {

using Status = ChangeSetRecord::Status;
using testing::StartsWith;

// Without the variable the seed is 1, so the runs use the same one. A larger number is cut to its
// low 32 bits.
std::uint32_t seed()
{
    std::int64_t value = 1;
    if (const char* text = std::getenv("CORVANE_TEST_SEED"))
        platform::parseNumber(text, value);
    return static_cast<std::uint32_t>(value);
}

/// A user works, backups are made, and what the index says of them is compared with the backups themselves.
/// CORVANE_TEST_SEED makes it another user.
class Indexing : public testing::Test {
protected:
    Indexing()
    {
        machine.addDisk("Backups");
        // The user works below Documents, so the folder comes first. The 60 steps give the first
        // backup something to hold.
        machine.makeFolder("Documents");
        user.work(60);
    }

    PracticeBackup backUpAfterWork(const std::string& disk = "")
    {
        user.work(25);
        return machine.backUp({.to = disk});
    }

    void expectAgreement(const PracticeBackup& older, const PracticeBackup& newer)
    {
        const std::optional<ChangeSetRecord> set = machine.changeSet(newer);
        // Without a set there is nothing to compare. The assertion leaves only this helper, so the
        // test itself goes on.
        ASSERT_TRUE(set) << newer.name;
        // A set that starts at another backup would describe other changes, even if it is
        // complete.
        EXPECT_EQ(set->olderKey, older.key());
        EXPECT_EQ(set->status, Status::complete) << set->note.value_or("");
        const std::vector<ChangeEntry> entries = machine.changes(newer);
        EXPECT_EQ(foldEntries(entries), compareBackups(older, newer, entries))
            << newer.name << ", " << set->note.value_or("");
    }
    void expectAgreement(const std::vector<PracticeBackup>& backups)
    {
        // Checks each backup against the one before it. A list of one checks nothing.
        for (std::size_t index = 1; index < backups.size(); ++index)
            expectAgreement(backups[index - 1], backups[index]);
    }

    /// Where the engine has to guess: no change is missed in silence, and none is told as certain that is not real.
    void expectHonesty(const PracticeBackup& older, const PracticeBackup& newer)
    {
        const std::vector<ChangeEntry> entries = machine.changes(newer);
        const TreeChanges told = foldEntries(entries);
        const TreeChanges real = compareBackups(older, newer, entries);
        // A real change counts as told if its path or a folder above it is told: for a new file in
        // a new folder, the folder is enough.
        for (const auto& [path, change] : real) {
            const auto isTold = [&](std::string_view item) { return told.contains(std::string(item)); };
            EXPECT_TRUE(isTold(path) || anyFolderAbove(path, isTold)) << "missed: " << change << " " << path;
        }
        for (const ChangeEntry& entry : entries) {
            const auto change = told.find(entry.path);
            // Entries that the index itself calls uncertain may be wrong. Those without a line of
            // their own after folding are left out too.
            if (!entry.certain || change == told.end())
                continue;
            const std::string file = entry.path.substr(machine.home().size() + 1);
            // "added" demands that the older backup lacks the file, "removed" that the newer one
            // does. "changed" needs it in both.
            EXPECT_EQ(older.has(file), change->second != "added") << change->second << " " << entry.path;
            EXPECT_EQ(newer.has(file), change->second != "removed") << change->second << " " << entry.path;
        }
    }

    /// The user goes on working while the live files are read.
    PracticeBackup backUpWhileWorking(bool hasRoomForSnapshot)
    {
        namespace phase = platform::timemachine::phase;
        user.work(15);
        int steps = 0;
        return machine.backUp({.onStep = [&](const std::string& now, const platform::timemachine::CopyProgress& done) {
            // Throws before the step is counted, so without room the user's work starts at a later
            // step.
            if (!hasRoomForSnapshot && now == phase::preparing && done.items > 0)
                throw platform::SystemError(ENOSPC, "cannot make a local snapshot");
            // Works at the steps 3, 6 and so on up to 42, which is 14 times. After that the files
            // are left alone, so the backup can come to an end.
            if (done.items > 0 && ++steps % 3 == 0 && steps < 45)
                user.work(1);
        }});
    }

    IndexedMachine machine;
    // Declared after the machine, since it is made with it and members are built in the order of
    // their declaration.
    RandomUser user{machine, seed()};
};

TEST_F(Indexing, AgreesWithTheBackups)
{
    std::vector<PracticeBackup> backups{machine.backUp()};
    for (int hour = 0; hour < 6; ++hour) {
        backups.push_back(backUpAfterWork());
        machine.index();
        expectAgreement(backups[backups.size() - 2], backups.back());
    }
    EXPECT_TRUE(machine.index().empty()) << "nothing is built twice";
    // All pairs once more, since a later run of the index must not spoil the sets of earlier ones.
    expectAgreement(backups);
}

/// Where the home folder takes more than half of its disk, there are no local snapshots to look into.
TEST_F(Indexing, AgreesWithTheBackupsWithoutLocalSnapshots)
{
    const auto haveNoRoom = [](const std::string& phase, const platform::timemachine::CopyProgress& done) {
        if (phase == platform::timemachine::phase::preparing && done.items > 0)
            throw platform::SystemError(ENOSPC, "cannot make a local snapshot");
    };
    std::vector<PracticeBackup> backups;
    for (int hour = 0; hour < 6; ++hour) {
        user.work(25);
        backups.push_back(machine.backUp({.onStep = haveNoRoom}));
        // The live files move on before the index runs. With no local snapshot either, they can't
        // simply be taken for what the backup holds.
        user.work(5);
        machine.index();
    }
    ASSERT_TRUE(machine.localSnapshots().empty());
    expectAgreement(backups);
}

TEST_F(Indexing, KnowsWhatHappenedWhileNobodyRecorded)
{
    std::vector<PracticeBackup> backups{machine.backUp()};
    backups.push_back(backUpAfterWork());
    // The third backup falls into the gap, with changes before and after it that no recorder saw.
    // Only the recorder stops here; the event service is not stopped, as it is in the next test.
    machine.stopRecorder();
    backups.push_back(backUpAfterWork());
    user.work(10);
    machine.startRecorder();
    backups.push_back(backUpAfterWork());
    machine.index();
    expectAgreement(backups);
}

TEST_F(Indexing, KnowsWhatHappenedAroundARestartOfTheMachine)
{
    std::vector<PracticeBackup> backups{machine.backUp()};
    for (int restart = 0; restart < 3; ++restart) {
        // One interval between backups holds all three parts: 8 steps recorded, 25 while recorder
        // and service are down, and 25 after the start.
        user.work(8);
        machine.stopRecorder();
        platform::events::service::stop();
        user.work(25);
        machine.startRecorder();
        backups.push_back(backUpAfterWork());
        machine.index();
    }
    expectAgreement(backups);
}

TEST_F(Indexing, MissesNothingWhileTheUserWorksDuringBackups)
{
    PracticeBackup older = machine.backUp();
    // The order also covers the change from backups with a snapshot to those without, and back.
    for (const bool hasRoomForSnapshot : {true, true, false, false, false, true}) {
        SCOPED_TRACE(hasRoomForSnapshot ? "with a local snapshot" : "without a local snapshot");
        const std::size_t snapshots = machine.localSnapshots().size();
        const PracticeBackup newer = backUpWhileWorking(hasRoomForSnapshot);
        // The bool counts as 1 or 0: one more snapshot with room, none without. This proves that
        // the wanted case was really set up.
        ASSERT_EQ(machine.localSnapshots().size(), snapshots + hasRoomForSnapshot);
        user.work(5);
        machine.index();
        // Files change while they are copied, so exact agreement can't be asked for.
        expectHonesty(older, newer);
        older = newer;
    }
}

TEST_F(Indexing, MissesNothingWhenTheDiskIsUnpluggedRightAfterTheBackup)
{
    // Set before the first backup, so no run of the index in this test has the backups to look
    // into. The comparison itself still reads them.
    machine.canReadBackups = false;
    PracticeBackup older = machine.backUp();
    for (int hour = 0; hour < 6; ++hour) {
        const PracticeBackup newer = backUpAfterWork();
        machine.index();
        expectHonesty(older, newer);
        older = newer;
    }
}

TEST_F(Indexing, SaysWhatTheEventServiceLost)
{
    std::vector<PracticeBackup> backups{machine.backUp()};
    backups.push_back(backUpAfterWork());
    machine.index();
    machine.checkpoint(); // what is still on the way when events are lost counts as lost too
    platform::events::service::dropForGood();
    backups.push_back(backUpAfterWork());
    machine.checkpoint();
    backups.push_back(machine.backUp()); // the loss may have been noticed only after the last one
    backups.push_back(backUpAfterWork());
    machine.index();

    // Only the set that ends at the third backup must admit the loss, with no entries rather than
    // a partial list. The next one is not checked, as the loss may reach into it. The sets before
    // and after have to be exact.
    expectAgreement(backups[0], backups[1]);
    const std::optional<ChangeSetRecord> lost = machine.changeSet(backups[2]);
    ASSERT_TRUE(lost);
    EXPECT_EQ(lost->status, Status::needsFallback);
    EXPECT_THAT(lost->note.value_or(""), StartsWith(std::string(SetNotes::kernelDrop)));
    EXPECT_EQ(lost->entryCount, 0);
    expectAgreement(backups[3], backups[4]);
}

TEST_F(Indexing, JoinsSetsOverBackupsThatWereThinned)
{
    // The index runs as the backups come, so it has sets that end at backups which are thinned
    // later. In the first call there is no backup yet to index.
    machine.backUpHourly(40, platform::Time::now(), [this](int) {
        user.work(6);
        if (!machine.backups("Backups").empty())
            machine.index();
    });
    machine.index();
    const std::vector<PracticeBackup> left = machine.backups("Backups");
    // Makes sure that backups were really thinned; otherwise no sets would have to be joined. The
    // check after it wants sets that reach from each remaining backup to the next.
    ASSERT_LT(left.size(), 40);
    expectAgreement(left);
}

/// Documents are filed in a new folder, which gets its name an hour later. By the time that the backup in between is
/// thinned, they have moved on.
TEST_F(Indexing, FollowsFiledDocumentsOverBackupsThatWereThinned)
{
    constexpr double hour = platform::durations::hour;
    // Counting from a midnight puts 9, 10 and 11 o'clock on the same day. Three days back leaves
    // room for the last backup at hour 57 without reaching into the future.
    const platform::Time midnight =
        platform::Calendar::current().startOfDay(platform::Time::now() - 3 * platform::durations::day);
    const auto backUpAt = [&](double hours) {
        const PracticeBackup backup = machine.backUp({.at = midnight + hours * hour});
        machine.index();
        return backup;
    };
    // The names tell what becomes of each: the first stays in the folder through both of its
    // moves, the second leaves it for Taxes, the third is deleted after the backup of hour 33, and
    // the last is gone before the one of hour 11.
    const std::vector<std::string> filed{"with the folder", "by itself", "deleted in the folder", "deleted before"};
    for (const std::string& document : filed)
        machine.write(document, document);
    backUpAt(9);
    for (const std::string& document : filed)
        machine.move(document, "New/" + document);
    backUpAt(10);
    machine.move("New", "Bills");
    machine.remove("Bills/deleted before");
    const PracticeBackup named = backUpAt(11);
    machine.move("Bills/by itself", "Taxes/by itself");
    machine.move("Bills", "Archive/Bills");
    const PracticeBackup movedOn = backUpAt(24 + 9);
    // Deleted before any sets are merged, so the live files no longer show where this document
    // went.
    machine.remove("Archive/Bills/deleted in the folder");

    const auto moves = [&](const PracticeBackup& backup) {
        std::map<std::string, std::string> found;
        for (const ChangeEntry& entry : machine.changes(backup)) {
            // Folders are left out: only the way of each document is compared, from its old path
            // to its new one.
            if (entry.movedFrom && !entry.isDirectory)
                found.emplace(
                    entry.movedFrom->substr(machine.home().size() + 1), entry.path.substr(machine.home().size() + 1));
        }
        return found;
    };
    const auto moved = [](const std::string& document, const std::string& folder) {
        return std::pair(document, folder + "/" + document);
    };
    // At hour 34.5 the backup of 10 o'clock is more than 24 h old and is thinned. The sets 9-10
    // and 10-11 become one, which has to lead straight from the first place to Bills, without the
    // folder "New" in between.
    backUpAt(24 + 10.5);
    ASSERT_EQ(machine.changeSet(named)->note, "merged 2 sets after thinning");
    EXPECT_THAT(moves(named),
        testing::ElementsAre(moved(filed[1], "Bills"), moved(filed[2], "Bills"), moved(filed[0], "Bills")));
    // Now the backup of hour 11 goes too. The set merged before counts as one piece, joined with
    // the one from 11 to 33, so the note says 2 again.
    backUpAt(48 + 9);
    ASSERT_EQ(machine.changeSet(movedOn)->note, "merged 2 sets after thinning");
    EXPECT_THAT(moves(movedOn), testing::ElementsAre(moved(filed[1], "Taxes"), moved(filed[2], "Archive/Bills"),
                                    moved(filed[0], "Archive/Bills")));
}

TEST_F(Indexing, FollowsSeveralDestinationsAsOneList)
{
    machine.addDisk("Office");
    // The backups go to both disks in turn, yet each is compared with the one made just before it,
    // on whichever disk that is.
    std::vector<PracticeBackup> backups{machine.backUp({.to = "Backups"})};
    backups.push_back(backUpAfterWork("Backups"));
    machine.index();
    for (const char* disk : {"Office", "Backups", "Office", "Office"}) {
        backups.push_back(backUpAfterWork(disk));
        machine.index();
    }
    expectAgreement(backups);

    // The last backup follows one on Office, and the index has to make their set while that disk
    // is away. It is attached again only for the comparison.
    machine.detach("Office");
    backups.push_back(backUpAfterWork("Backups"));
    machine.index();
    machine.attach("Office");
    expectAgreement(backups);
}

} // namespace
} // namespace corvane
