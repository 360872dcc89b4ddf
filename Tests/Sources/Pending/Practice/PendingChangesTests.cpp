/*
 * Compares what the tracker says is pending with what the next backup on a practice machine really
 * holds. `pending` asks the tracker, answers its questions from the newest backup and asks again;
 * `difference` compares the trees of two backups. Both reduce their findings to one word for each
 * path, so the maps can be compared directly. They share `replaced`, which `pending` fills and
 * `difference` reads, so `pending` has to run first.
 */
#include "Examples/PracticeMachine/Indexed/IndexedMachine.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/TreeComparison.h"
#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Pending/PendingTracker.h"
#include "Tests/Support/Practice/RandomUser.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace corvane {
namespace {

using Changes = std::map<std::string, std::string>; // "added", "deleted" or "changed", by path

// The seed is 1 unless the environment names another, so a run of the random user can be repeated
// with the same work.
std::uint32_t seed()
{
    std::int64_t value = 1;
    if (const char* text = std::getenv("CORVANE_TEST_SEED"))
        platform::parseNumber(text, value);
    return static_cast<std::uint32_t>(value);
}

/// A user works after a backup, and what is said to be missing in it is compared with the next backup.
class PendingOnMachine : public testing::Test {
protected:
    // The user works before the first backup, so later rounds have existing files to change, move
    // and delete.
    PendingOnMachine()
    {
        machine.addDisk("Backups");
        machine.makeFolder("Documents");
        user.work(60);
    }

    PendingTracker::SharedSnapshot snapshot(const PracticeBackup& newest)
    {
        // Read once, so that the boundary and the snapshot refer to the same store and the same
        // last event.
        const RecordingState state = machine.journal().recordingState();
        const auto boundary =
            PendingBoundary::forBackupPoint(BackupPoint::read(newest.folder, state.storeUUID), state.storeUUID);
        // Thrown rather than expected, since the snapshot below can't be made without a boundary.
        if (!boundary)
            throw std::runtime_error("the backup has no boundary");
        return tracker.snapshot({.state = state,
            .boundary = *boundary,
            .newest = BrowseBackup::forKey(newest.key()),
            .clock = {},
            .journal = machine.journal(),
            .lookup = [this](const std::string& path) { return files.lookup(path); },
            .home = JournalPath::realPath(machine.home()),
            .lists = true,
            .overrides = {}});
    }

    // Plays the part of whoever reads the backup disk: takes the tracker's open request, looks up
    // each path in the backup and hands back its state. Without a request there is nothing to do.
    void answer(const PracticeBackup& newest)
    {
        const auto request = tracker.nextFactRequest(platform::Time::now());
        if (!request)
            return;
        // No store is needed here, because the backup point only turns paths into their places in
        // the backup.
        const BackupPoint backup = BackupPoint::read(newest.folder, std::nullopt);
        BackupStates states;
        for (const std::string& path : request->paths)
            states[path] = files.lookup(backup.pathInBackup(path).value()).stat();
        // Each path asked for has to be accepted as an answer; a smaller count would mean that
        // some facts were turned away.
        EXPECT_EQ(tracker.recordFacts(states, *request), static_cast<std::int64_t>(request->paths.size()));
    }

    // The first snapshot lets the tracker find out what it must ask, and the second one is made
    // with the answers. Its changes are then trimmed to the form in which a comparison of two
    // backups reports them.
    Changes pending(const PracticeBackup& newest)
    {
        machine.checkpoint();
        snapshot(newest);
        answer(newest);
        const auto pending = snapshot(newest);
        EXPECT_TRUE(pending->isComplete);
        Changes changes;
        // Emptied for each call, as folders from an earlier round would hide real differences in
        // this one.
        replaced.clear();
        for (const BrowseChange& change : pending->changes) {
            // A modified unit is a folder that was replaced as a whole; it is kept for
            // `difference`, which must summarize the same folders.
            if (change.isUnit && change.kind == BrowseChange::Kind::modified)
                replaced.insert(change.path);
            const bool comesOrGoes =
                change.kind == BrowseChange::Kind::added || change.kind == BrowseChange::Kind::deleted;
            changes[change.path] = comesOrGoes ? caseName(change.kind) : "changed";
        }
        // What was moved into a new folder is listed beside it, though the backups differ in the folder alone.
        std::erase_if(changes, [&](const auto& change) {
            return anyFolderAbove(change.first, [&](std::string_view folder) {
                const auto above = changes.find(std::string(folder));
                return above != changes.end() && above->second == "added";
            });
        });
        dropBelowReplaced(changes);
        return changes;
    }

    /// A replaced folder's own entry stands for its contents.
    void dropBelowReplaced(Changes& changes) const
    {
        // Only folders above a path are looked at, so the replaced folder's own entry remains.
        std::erase_if(changes, [&](const auto& change) {
            return anyFolderAbove(change.first, [&](std::string_view folder) { return replaced.contains(folder); });
        });
    }

    // Expects `older` to be the backup that the last `pending` was asked about, since the replaced
    // folders of that answer are used here.
    Changes difference(const PracticeBackup& older, const PracticeBackup& newer)
    {
        using platform::timemachine::TreeDifference;
        Changes changes;
        platform::timemachine::compareTrees(older.home, newer.home, [&](const TreeDifference& difference) {
            const bool isGone = difference.kind == TreeDifference::Kind::removed;
            // A removed item exists only in the older backup, so its path begins with that
            // backup's folder; the others begin with the newer one's.
            const std::string& folder = (isGone ? older : newer).folder;
            // Drops the backup folder and the name after it. With the folder "/B/1", the path
            // "/B/1/Data/Users/a" is searched from the "D" on and becomes "/Users/a".
            const std::string path = difference.path.substr(difference.path.find('/', folder.size() + 1));
            const char* change = isGone                                           ? "deleted"
                                 : difference.kind == TreeDifference::Kind::added ? "added"
                                                                                  : "changed";
            // The same path can be reported as removed and as added, for example when a file gave
            // way to a folder.
            if (const auto [known, isNew] = changes.emplace(path, change); !isNew)
                known->second = "changed"; // one kind of item went, another came
        });
        // The comparison may name only the contents of a replaced folder, so its entry is added
        // before everything below it is dropped.
        for (const std::string& path : replaced)
            changes[path] = "changed";
        dropBelowReplaced(changes);
        return changes;
    }

    // Stands before `user`, which is constructed with it.
    IndexedMachine machine;
    RandomUser user{machine, seed()};
    LiveFileSystem files;
    PathSet replaced; // in the last answer of `pending`
    PendingTracker tracker{PendingTracker::defaultPathLimit, 0};
};

TEST_F(PendingOnMachine, IsWhatTheNextBackupWillHold)
{
    PracticeBackup newest = machine.backUp();
    EXPECT_EQ(pending(newest), Changes());
    for (int round = 0; round < 4; ++round) {
        user.work(10);
        // The result is ignored; the call makes the tracker go on from an earlier look instead of
        // starting afresh at the end of the round.
        pending(newest); // somebody looked in between
        user.work(10);
        // Has to be asked before the backup is made, as it is the forecast that the backup is
        // measured against.
        const Changes expected = pending(newest);
        EXPECT_FALSE(expected.empty());
        const PracticeBackup next = machine.backUp();
        EXPECT_EQ(expected, difference(newest, next));
        newest = next;
    }
}

TEST_F(PendingOnMachine, AFolderThatIsMadeAgainIsNotNew)
{
    for (const char* file : {"kept.txt", "gone.txt", "Gone/inside.txt", "Made again/old.txt"})
        machine.write(platform::concat("Documents/F/", file), "one");
    const PracticeBackup newest = machine.backUp();
    // Takes the whole folder away, so the writes below create a new one at the same path, with
    // some of the old names in it.
    machine.move("Documents/F", machine.folder() + "/elsewhere");
    for (const char* file : {"kept.txt", "new.txt", "Made again/new.txt"})
        machine.write(platform::concat("Documents/F/", file), "another");
    const Changes told = pending(newest);
    EXPECT_EQ(told, difference(newest, machine.backUp()));
    const std::string folder = JournalPath::realPath(machine.path("Documents/F"));
    EXPECT_EQ(told, Changes({{folder, "changed"}}));
    // The folder's single entry hides its contents, so the untrimmed changes are checked too: just
    // the two files called new.txt are added, while kept.txt and "Made again" were in the backup
    // before.
    for (const BrowseChange& change : snapshot(newest)->changes)
        EXPECT_EQ(change.kind == BrowseChange::Kind::added, change.name().starts_with("new")) << change.path;
}

TEST_F(PendingOnMachine, KnowsWhereThingsWereMovedFrom)
{
    for (const char* file : {"a.txt", "bill.txt", "draft.txt", "plan.txt", "Old/inside.txt"})
        machine.write(platform::concat("Documents/", file), "one");
    const PracticeBackup newest = machine.backUp();
    // Saves the way many editors do: a new file takes the place of the old one, so the document's
    // origin can't be found from the file alone.
    const auto save = [&](const std::string& document) {
        machine.write(document + ".tmp", "two");
        machine.move(document + ".tmp", document);
    };
    // Two moves in a row: the origin has to be a.txt, which the backup holds, and not b.txt, which
    // it never saw.
    machine.move("Documents/a.txt", "Documents/b.txt");
    machine.move("Documents/b.txt", "Documents/c.txt");
    for (const char* file : {"bill.txt", "draft.txt", "plan.txt"})
        machine.move(platform::concat("Documents/", file), platform::concat("Documents/Old/", file));
    save("Documents/Old/plan.txt");
    machine.checkpoint();
    snapshot(newest); // somebody looked in between
    // Moves files that had themselves been moved into this folder. Their origin is their place in
    // the backup, so New/plan.txt comes from plan.txt and not from Old/plan.txt. Old/inside.txt
    // went along with its folder and isn't expected as a move of its own.
    machine.move("Documents/Old", "Documents/New");
    save("Documents/New/draft.txt");
    machine.checkpoint();

    const std::string documents = JournalPath::realPath(machine.path("Documents"));
    const std::map<std::string, std::string> expected{{documents + "/c.txt", documents + "/a.txt"},
        {documents + "/New", documents + "/Old"}, {documents + "/New/bill.txt", documents + "/bill.txt"},
        {documents + "/New/draft.txt", documents + "/draft.txt"},
        {documents + "/New/plan.txt", documents + "/plan.txt"}};
    // The round without answers comes first, because facts can't be taken back from the tracker
    // once recorded. Its snapshot also precedes the request that the second round answers.
    for (const bool canAsk : {false, true}) {
        SCOPED_TRACE(canAsk ? "the backup was asked" : "the backup can't be asked");
        if (canAsk)
            answer(newest);
        std::map<std::string, std::string> origins;
        for (const BrowseChange& change : snapshot(newest)->changes) {
            if (change.isMove())
                origins[change.path] = *change.movedFrom;
        }
        EXPECT_EQ(origins, expected);
    }
}

} // namespace
} // namespace corvane
