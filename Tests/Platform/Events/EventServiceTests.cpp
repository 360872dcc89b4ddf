/*
 * Makes real changes in a test machine's data folder and checks what the event service records of
 * them. A test usually takes currentEventID as its start, changes files and then compares the
 * paths and flags in the history since that ID; a Listener shows what a live stream gets. Asking
 * for the current ID also brings the service up to date, and starts it if it isn't running. The
 * tests rely on this after service::stop or a kill: changes made in between must be found by
 * comparison with the stored inventory or be told as a loss.
 */
#include "Platform/Database/Database.h"
#include "Platform/Events/EventHistory.h"
#include "Platform/Events/EventService.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/Text.h"
#include "Tests/Platform/Events/Listener.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <set>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>
#include <unordered_set>

namespace platform::events {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::Field;
using testing::Not;

// The flags of an entry that admits a loss: single changes are unknown, and the folder has to be
// scanned with all that is below it.
constexpr std::uint32_t loss = mustScanSubfolders | kernelDropped;

// A failed ASSERT ends this helper but not the test that called it.
void writeSmallFile(const std::string& path)
{
    const Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
    ASSERT_EQ(::write(file.get(), "x", 1), 1) << path;
}

// Flags must match exactly, so callers have to name the kind of item too. An additional flag makes
// the match fail; the ID isn't compared.
auto entry(const std::string& path, std::uint32_t flags)
{
    return AllOf(Field("path", &Entry::path, path), Field("flags", &Entry::flags, flags));
}
auto at(const std::string& path) { return Field("path", &Entry::path, path); }
auto flagged(std::uint32_t flags) { return Field("flags", &Entry::flags, flags); }

std::uint64_t device(const TestMachine& machine) { return files::info(machine.data())->device; }

TEST(EventService, KeepsItsFilesToItself)
{
    const TestMachine machine;
    // The question starts the service, so its folder and files exist when they are looked at
    // below.
    ASSERT_NE(currentEventID(), 0);
    EXPECT_EQ(files::info(machine.serviceFolder())->mode, 0700);
    for (const std::string& name : files::contents(machine.serviceFolder()))
        EXPECT_EQ(files::info(paths::append(machine.serviceFolder(), name))->mode, 0600) << name;
}

TEST(EventService, KnowsWhichIDWasTheLastAtATime)
{
    const TestMachine machine;
    const std::uint64_t first = currentEventID();
    touch(machine / "a");
    const std::uint64_t id = currentEventID();
    EXPECT_GT(id, first);
    // A time ahead gives the latest ID. A time before the history gives 0, and so does a device
    // number that the service doesn't know.
    EXPECT_EQ(lastEventID(device(machine), Time::now() + 10), id);
    EXPECT_EQ(lastEventID(device(machine), Time::now() - 1000), 0);
    EXPECT_EQ(lastEventID(device(machine) + 1, Time::now() + 10), 0);
}

TEST(EventService, FindsOutWhatChangedWhileItWasAway)
{
    const TestMachine machine;
    writeSmallFile(machine / "older than the history");
    const std::uint64_t start = currentEventID();
    const auto uuid = storeUUID(device(machine));
    ASSERT_TRUE(uuid);
    EXPECT_EQ(uuid->size(), 36);
    for (const char* folder : {"kept", "removed/below", "moved"})
        files::createFolders(machine / folder);
    for (const char* file : {"kept/same", "kept/written", "kept/locked", "kept/saved", "removed/below/a",
             "removed/rescued", "moved/inside", "moved/deleted", "b", "c"})
        writeSmallFile(machine / file);
    // The question below takes this move in while the service still runs, so it must not appear
    // again among the entries after `last`.
    files::move(machine / "kept/same", machine / "kept/renamed in time");
    const std::uint64_t last = currentEventID();
    EXPECT_GT(last, start);
    service::stop();
    EXPECT_EQ(currentEventID(), last) << "nothing has changed";
    // The first stop had no changes after it and the ID stayed the same. The changes below are
    // made during this second one, so no report of the kernel's reaches the service.
    service::stop();

    // A replaced file is another file under the same name and gives a removal and a creation.
    // Truncating and chmod keep the file and give one entry each.
    files::writeQuickly(machine / "kept/saved", "a new file under the old name");
    ASSERT_EQ(::truncate((machine / "kept/written").c_str(), 5), 0);
    ASSERT_EQ(::chmod((machine / "kept/locked").c_str(), 0400), 0);
    files::createFolders(machine / "new");
    files::move(machine / "removed/rescued", machine / "new/rescued");
    files::remove(machine / "removed");
    files::remove(machine / "moved/deleted");
    files::move(machine / "moved", machine / "kept/moved");
    // The name `c` is given up here and taken again on the next line, which tests that the two
    // files behind it aren't confused.
    files::move(machine / "c", machine / "d");
    files::move(machine / "b", machine / "c");

    const std::vector<Entry> entries = history(machine.data(), last);
    EXPECT_EQ(storeUUID(device(machine)), uuid);
    const auto file = [&](const char* name, std::uint32_t flags) { return entry(machine / name, flags | itemIsFile); };
    const auto folder = [&](const char* name, std::uint32_t flags) {
        return entry(machine / name, flags | itemIsFolder);
    };
    // A removed folder is told with everything that was in it. A moved one is told by its old and
    // new path alone, so moved/inside doesn't appear. The order isn't compared here.
    const std::vector<testing::Matcher<Entry>> expected{file("kept/saved", itemRemoved),
        file("kept/saved", itemCreated), file("kept/written", itemModified), file("kept/locked", itemMetadataChanged),
        folder("new", itemCreated), file("removed/rescued", itemRenamed), file("new/rescued", itemRenamed),
        file("removed/below/a", itemRemoved), folder("removed/below", itemRemoved), folder("removed", itemRemoved),
        file("moved/deleted", itemRemoved), folder("moved", itemRenamed), folder("kept/moved", itemRenamed),
        file("c", itemRenamed), file("d", itemRenamed), file("b", itemRenamed), file("c", itemRenamed),
        flagged(historyDone)};
    EXPECT_THAT(entries, testing::UnorderedElementsAreArray(expected));
    std::string renames;
    // For the one-letter names the order does count: "cdbc" is c to d, then b to c. Told the other
    // way round, b would seem to have replaced a file that was still at c.
    for (const Entry& one : entries) {
        if (paths::lastComponent(one.path).size() == 1 && one.flags & itemRenamed)
            renames += paths::lastComponent(one.path);
    }
    EXPECT_EQ(renames, "cdbc");

    // The first start has stored what it found and brought the inventory up to date, so the next
    // comparison must find no difference.
    const std::uint64_t caughtUp = currentEventID();
    service::stop();
    EXPECT_EQ(currentEventID(), caughtUp) << "nothing is told twice";
}

/// As after a start at which some folder could not be watched.
void spoilInventory(const TestMachine& machine)
{
    // Both callers stop the service first. Without this state the next start can't tell which
    // changes it has missed.
    Database(paths::append(machine.serviceFolder(), "history.sqlite"), Database::Access::readWrite, 5000)
        .execute("DELETE FROM inventory_state");
}

TEST(EventService, TellsALossWhereItCanNotFindOut)
{
    const TestMachine machine;
    const std::uint64_t start = currentEventID();
    touch(machine / "before");
    service::stop();
    spoilInventory(machine);
    // This file falls into the gap, and the start below can tell only a loss for the whole data
    // folder. The same start takes a new inventory, so `found`, made during the next stop, is told
    // by its name again.
    touch(machine / "missed");
    currentEventID();
    service::stop();
    touch(machine / "found");
    EXPECT_THAT(history(machine.data(), start),
        ElementsAre(at(machine / "before"), entry(machine.data(), loss), at(machine / "found"), flagged(historyDone)));
}

TEST(EventService, NeverBeginsItsHistoryWithALoss)
{
    const TestMachine machine;
    const std::uint64_t start = currentEventID();
    service::stop();
    spoilInventory(machine);
    // Nothing but the loss has an ID yet: whoever asks for the time since `start` must see a history that begins later.
    const std::vector<Entry> entries = history("/", 0);
    ASSERT_THAT(entries, ElementsAre(flagged(historyDone)));
    // The closing entry's ID lies more than one after `start`, so the gap is visible although the
    // loss itself isn't in the history.
    EXPECT_GT(entries[0].id, start + 1);
    touch(machine / "a");
    EXPECT_THAT(history("/", 0), ElementsAre(at(machine / "a"), flagged(historyDone)));
}

TEST(EventService, LosesNothingWhenItIsKilled)
{
    const TestMachine machine;
    const std::uint64_t start = currentEventID();
    Listener listener({.paths = {machine.data()}});
    std::set<std::uint64_t> told;
    std::atomic<int> made = 0;
    std::atomic<bool> ends = false;
    // The writer goes on during the kills, so they strike in the middle of changes. There are 50
    // files to a folder: number 120 is folder2/120.
    std::thread writer([&] {
        for (; !ends; ++made) {
            const std::string folder = machine / concat("folder", made / 50);
            if (made % 50 == 0)
                files::createFolders(folder);
            touch(concat(folder, "/", made.load()));
            // Without a pause, each catch-up would find more files than the one before, until the service no longer
            // answers in time.
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
    });
    for (int round = 0; round < 4; ++round) {
        const std::uint64_t id = currentEventID();
        // The set is sorted. If a new ID could be inserted and is also the last element, it is
        // greater than all those before it.
        EXPECT_TRUE(told.insert(id).second) << "an ID was told twice";
        EXPECT_EQ(id, *told.rbegin()) << "an ID fell";
        const int pid = servicePID(machine);
        ASSERT_GT(pid, 0);
        ::kill(pid, SIGKILL);
        // Another 300 files are made after the kill before the next round asks, so a good many
        // changes surround the restart.
        const int before = made;
        while (made < before + 300)
            std::this_thread::yield();
    }
    ends = true;
    writer.join();

    const std::vector<Entry> entries = history(machine.data(), start);
    std::unordered_set<std::string> recorded;
    std::size_t losses = 0;
    for (const Entry& one : entries) {
        recorded.insert(one.path);
        losses += one.flags == loss;
    }
    EXPECT_EQ(losses, 0);
    // The folder is worked out by the same division as in the writer. `made` no longer changes, as
    // the writer has been joined.
    for (int file = 0; file < made; ++file)
        ASSERT_TRUE(recorded.contains(machine / concat("folder", file / 50, "/", file))) << file;
    touch(machine / "last");
    const std::vector<Entry> live = listener.entries();
    EXPECT_THAT(live, Not(Contains(flagged(loss))));
    EXPECT_THAT(live, Contains(at(machine / "last")));
}

/// A shutdown signals every process once, and the service may be the first.
TEST(EventService, IsNotLeftBehindByAProcessThatIsToldToEnd)
{
    const TestMachine machine;
    SerialQueue queue("stream");
    const auto stream = EventStream::create({.paths = {machine.data()}}, [](const std::vector<Entry>&) {});
    ASSERT_TRUE(stream && stream->start(queue));
    const TestFolder programs;
    // The script takes the service's place: it signals the process that started it and then
    // becomes the real service. The order to end thus arrives just while the stream is starting
    // the service. The real path has to be written into it before the next variable is set;
    // afterwards the lookup would lead to the script itself, which would execute itself without
    // end.
    files::writeQuickly(programs / "fseventsd",
        concat("#!/bin/sh\nkill -USR1 $PPID\nexec '", machine::path(machine::fseventsd), "'\n"), 0755);
    const TestVariable programFolder("CORVANE_PROGRAMS", programs.path());
    // Setting an atomic flag is one of the few things that a signal handler may do.
    const auto formerHandler = std::signal(SIGUSR1, [](int) { isToldToEnd.test_and_set(); });

    service::stop();
    const Deadline patience = Deadline::after(60);
    // The flush has to give up, and the service that was started meanwhile has to end as well. One
    // deadline of 60 seconds covers both, and it must not run out.
    EXPECT_FALSE(stream->flush([&] { return patience; }));
    EXPECT_TRUE(isToldToEnd.test()) << "while the stream started the service again";
    while (servicePID(machine) && !patience.hasPassed())
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_FALSE(patience.hasPassed());
    // A process that has been told to end gets 0 for the position.
    EXPECT_EQ(currentPosition().eventID, 0);
    // The handler and the flag belong to the whole process. Left as they are, they would tell
    // later tests to end too.
    std::signal(SIGUSR1, formerHandler);
    isToldToEnd.clear();
}

TEST(EventService, RecordsAFloodWithoutALoss)
{
    constexpr int threads = 4;
    constexpr int folders = 100;
    constexpr int filesInEach = 125; // each made, written and renamed: 4 × 100 × (1 + 125 × 4) is over 200,000 changes
    const TestMachine machine;
    const std::uint64_t start = currentEventID();
    std::vector<std::thread> writers;
    for (int thread = 0; thread < threads; ++thread) {
        writers.emplace_back([&, thread] {
            for (int folder = 0; folder < folders; ++folder) {
                const std::string made = machine / concat("making", thread, "-", folder);
                const std::string path = machine / concat(thread, "-", folder);
                files::createFolders(made + "/below");
                for (int file = 0; file < filesInEach; ++file) {
                    // Files get their final names in a folder that then moves itself, so the
                    // service may come upon one before or after that move. The count below accepts
                    // either path.
                    writeSmallFile(concat(made, "/below/new", file));
                    files::move(concat(made, "/below/new", file), concat(made, "/below/", file));
                }
                files::move(made, path); // often before anybody has seen what is in it
            }
        });
    }
    for (std::thread& writer : writers)
        writer.join();

    std::unordered_set<std::string> seen;
    for (const Entry& one : history(machine.data(), start)) {
        ASSERT_FALSE(one.flags & kernelDropped);
        seen.insert(one.path);
    }
    int missing = 0;
    for (int thread = 0; thread < threads; ++thread) {
        for (int folder = 0; folder < folders; ++folder) {
            const std::string path = machine / concat(thread, "-", folder);
            const std::string made = machine / concat("making", thread, "-", folder);
            EXPECT_TRUE(seen.contains(path));
            for (int file = 0; file < filesInEach; ++file) {
                // Recorded before its folder moved, or found in the folder afterwards.
                missing +=
                    !seen.contains(concat(path, "/below/", file)) && !seen.contains(concat(made, "/below/", file));
            }
        }
    }
    EXPECT_EQ(missing, 0);
}

TEST(EventService, RecoversWhenTheKernelLosesReports)
{
    const TestMachine machine;
    touch(machine / "first");
    const std::uint64_t start = currentEventID();
    files::createFolders(machine / "known");
    currentEventID();
    const int pid = servicePID(machine);
    ASSERT_GT(pid, 0);
    ::kill(pid, SIGSTOP); // nobody takes the reports over, and the kernel keeps 16,384
    // These are more files than the kernel keeps reports, so the queue overflows in this loop. The
    // folder changes that follow fall into the lost part.
    for (int number = 0; number < 20'000; ++number)
        touch(machine / concat("known/", number));
    files::createFolders(machine / "made/unseen");
    files::move(machine / "known", machine / "renamed");
    ::kill(pid, SIGCONT);

    const std::uint64_t after = currentEventID();
    std::unordered_set<std::string> seen;
    // The overflow must not reach the reader. The service has to look through the folders itself
    // and tell the single changes instead of a loss.
    for (const Entry& one : history(machine.data(), start)) {
        ASSERT_FALSE(one.flags & kernelDropped);
        seen.insert(one.path);
    }
    // The first path was still reported before the queue was full. The others came after it was,
    // so they must have been found by looking.
    for (const char* path : {"known/0", "renamed", "renamed/19999", "made/unseen"})
        EXPECT_TRUE(seen.contains(machine / path)) << path;
    // Recording the folders isn't enough: new files show whether they are watched again, and under
    // the names they have now.
    touch(machine / "made/unseen/a");
    touch(machine / "renamed/b");
    const std::vector<Entry> entries = history(machine.data(), after);
    EXPECT_THAT(entries, Contains(at(machine / "made/unseen/a")));
    EXPECT_THAT(entries, Contains(at(machine / "renamed/b")));
}

TEST(EventService, FindsFoldersWhereverTheyWent)
{
    const TestMachine machine;
    const std::uint64_t start = currentEventID();
    // New folders change their places while the service is still busy with where they were.
    for (int round = 0; round < 100; ++round) {
        // One round in steps: b goes from a to x, what is left of a goes into b, x becomes y, and
        // b leaves y and ends in `new`. So c lies at new/b/c, a lies at new/b/a, and y stays
        // behind empty. These are the three places in which files are made later.
        const std::string name = machine / concat(round);
        files::createFolders(name + "/a/b/c");
        files::createFolders(name + "/x");
        touch(concat(name, "/a/b/c/early", round));
        files::move(name + "/a/b", name + "/x/b");
        files::move(name + "/a", name + "/x/b/a");
        files::move(name + "/x", name + "/y");
        files::move(name + "/y/b", name + "/b");
        files::createFolders(name + "/new");
        files::move(name + "/b", name + "/new/b");
    }
    const std::uint64_t before = currentEventID();
    for (int round = 0; round < 100; ++round) {
        for (const char* place : {"/new/b/c/file", "/new/b/a/file", "/y/file"})
            touch((machine / concat(round)) + place);
    }
    std::unordered_set<std::string> early;
    std::unordered_set<std::string> seen;
    for (const Entry& one : history(machine.data(), start)) {
        // An early file may be recorded under any of the paths its folder had, so its name alone
        // is compared, but its ID must not be later than `before`. A later file has to appear at
        // its exact final place.
        if (one.id <= before)
            early.insert(paths::lastComponent(one.path));
        else
            seen.insert(one.path);
    }
    for (int round = 0; round < 100; ++round) {
        EXPECT_TRUE(early.contains(concat("early", round))) << "what happens before a question has no later ID";
        for (const char* place : {"/new/b/c/file", "/new/b/a/file", "/y/file"})
            EXPECT_TRUE(seen.contains((machine / concat(round)) + place)) << round << place;
    }
}

TEST(EventService, TellsWhatIsMovedIntoANewFolderAtOnceAsMoved)
{
    const TestMachine machine;
    for (const char* name : {"bill", "letter"})
        touch(machine / name);
    files::createFolders(machine / "Work/Old");
    const std::uint64_t start = currentEventID();
    // The service may look into the new folder only after the moves. What it finds there must
    // still be told as renamed, under the old path and the new one, and not as created. The cases
    // are a file that keeps its name, one that changes it in a folder further down, and a whole
    // folder.
    files::createFolders(machine / "New/Inner");
    files::move(machine / "bill", machine / "New/bill");
    files::move(machine / "letter", machine / "New/Inner/note");
    files::move(machine / "Work/Old", machine / "New/Old");
    const std::vector<Entry> entries = history(machine.data(), start);
    for (const char* path : {"bill", "New/bill", "letter", "New/Inner/note", "Work/Old", "New/Old"}) {
        EXPECT_TRUE(std::ranges::any_of(entries, [&](const Entry& one) {
            return one.path == machine / path && one.flags & itemRenamed;
        })) << path;
    }
}

TEST(EventService, ForgetsTheOldestWhenItsHistoryIsFull)
{
    // The limit has to be in place before the first question starts the service.
    const TestVariable limit("CORVANE_EVENT_HISTORY", "1000");
    const TestMachine machine;
    const std::uint64_t start = currentEventID();
    for (int number = 0; number < 3000; ++number) {
        touch(machine / concat(number));
        // A question after every hundredth file makes the service take the changes in by portions,
        // so the history can outgrow its limit more than once.
        if (number % 100 == 0)
            currentEventID();
    }
    const std::vector<Entry> entries = history("/", start);
    // Of at least 3000 changes, the oldest 1000 or more must be gone. Between 1000 and 1500
    // entries may remain, so trimming may lag behind the limit by half of it. The last entry is
    // historyDone, hence the newest change is the one before it.
    EXPECT_GT(entries.front().id, start + 1000);
    EXPECT_GE(entries.size(), 1000);
    EXPECT_LE(entries.size(), 1500);
    EXPECT_EQ(entries[entries.size() - 2].path, machine / "2999");
}

TEST(EventService, StartsANewHistoryWhenTheOldOneIsBroken)
{
    const TestMachine machine;
    const std::uint64_t last = currentEventID();
    const auto uuid = storeUUID(device(machine));
    service::stop();
    // The service can't open this as a database. IDs must not fall all the same, and the new UUID
    // tells whoever has kept an ID that the old history is over.
    files::writeAtomically(paths::append(machine.serviceFolder(), "history.sqlite"), std::string(100'000, 'x'));
    EXPECT_GE(currentEventID(), last);
    EXPECT_NE(storeUUID(device(machine)), uuid);
}

TEST(EventService, GivesWayToOneForAnotherVolume)
{
    const TestMachine machine;
    const std::uint64_t last = currentEventID();
    const auto uuid = storeUUID(device(machine));
    const TestFolder other;
    // The service for the first volume is still running. The next question has to replace it by
    // one for the other folder, with IDs that go on above the former ones.
    const TestVariable volume("CORVANE_DATA_VOLUME", other.path());
    const std::uint64_t start = currentEventID();
    EXPECT_GT(start, last);
    EXPECT_NE(storeUUID(files::info(other.path())->device), uuid);
    touch(other / "a");
    EXPECT_THAT(history(other.path(), start), ElementsAre(at(other / "a"), flagged(historyDone)));
    // Stopped while the variable still points to this volume and its folder still exists.
    service::stop();
}

TEST(EventService, EndsWithItsMachine)
{
    const TestMachine machine;
    currentEventID();
    const int pid = servicePID(machine);
    ASSERT_GT(pid, 0);
    // Without its socket the service can't be reached any more and has to end by itself. The loop
    // gives it 1000 times 10 ms, which is 10 seconds.
    files::remove(paths::append(machine.serviceFolder(), "socket"));
    for (int wait = 0; wait < 1000 && servicePID(machine) == pid; ++wait)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_NE(servicePID(machine), pid);
}

/// The kernel's limit holds for a user namespace, where anybody may lower it.
TEST(EventService, TellsOfALossAgainAndAgainWhileItCanNotWatchAll)
{
    const TestMachine machine;
    for (int folder = 0; folder < 20; ++folder)
        files::createFolders(machine / concat("folder", folder));
    // In a user namespace of its own the shell may lower the limit, and the service that it then
    // becomes, given as `$0`, is bound by it. Ten marks can't cover the twenty folders.
    const auto started = runProcess("/usr/bin/unshare",
        {"-Ur", "/bin/sh", "-c", "echo 10 >/proc/sys/user/max_fanotify_marks && exec \"$0\"",
            machine::path(machine::fseventsd)},
        20);
    if (!started || started->exitCode != 0)
        GTEST_SKIP() << "no user namespaces here: " << (started ? started->errors : "");

    Listener listener({.paths = {machine.data()}});
    touch(machine / "file"); // a history never begins with a loss
    const std::uint64_t first = currentEventID();
    for (int folder = 0; folder < 20; ++folder)
        touch(machine / concat("folder", folder, "/file"));
    const std::uint64_t second = currentEventID();
    const std::uint64_t third = currentEventID();
    // Since some folders aren't watched, changes in them can't be ruled out at any question. The
    // history therefore begins with a loss here, and another one comes after `second` although
    // nothing has been touched since.
    const std::vector<Entry> entries = history("/", first);
    EXPECT_EQ(entries.front().flags, loss) << "before anything else";
    EXPECT_LT(second, third) << "no two questions without a loss between them";
    EXPECT_THAT(history("/", second), Contains(flagged(loss)));
    EXPECT_THAT(listener.entries(), Contains(flagged(loss)));
}

TEST(EventService, WatchesFoldersBeyondTheLongestPath)
{
    const TestMachine machine;
    const std::uint64_t start = currentEventID();
    const std::string name(250, 'd');
    std::string path = machine.data();
    Descriptor folder(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    // 40 names of 250 characters, each with a slash, make 10,040 characters, more than the 4096
    // that Linux takes in one path. The folders are therefore made and opened step by step,
    // relative to the one above.
    for (int depth = 0; depth < 40; ++depth, path += "/" + name) {
        ASSERT_EQ(::mkdirat(folder.get(), name.c_str(), 0700), 0);
        folder = Descriptor(::openat(folder.get(), name.c_str(), O_RDONLY | O_CLOEXEC));
    }
    const std::uint64_t made = currentEventID();
    ASSERT_EQ(::symlinkat("target", folder.get(), "link"), 0);
    EXPECT_THAT(history("/", made), Contains(entry(path + "/link", itemCreated | itemIsLink)));
    EXPECT_THAT(history("/", start), Not(Contains(flagged(loss))));
    runProcess("/bin/rm", {"-r", machine / name}, 60);
}

TEST(EventService, WatchesFoldersThatLieTooDeepOnceTheyMoveUp)
{
    const TestMachine machine;
    currentEventID();
    std::string upper = machine / "upper";
    std::string lower = "/lower";
    // Both halves get 250 levels, so the whole is over 500 folders deep. At some 1000 characters
    // the path can still be used in one piece, which makes this a test of depth and not of length.
    for (int level = 0; level < 250; ++level) {
        upper += "/d";
        lower += "/d";
    }
    files::createFolders(upper + lower);
    const std::uint64_t made = currentEventID();
    // A change at this depth isn't expected in the history. After the two moves the same folder is
    // 250 levels higher, and there a new file must be seen.
    touch(upper + lower + "/unseen");
    files::move(upper + "/lower", machine / "moving");
    files::move(machine / "moving", machine / "lower"); // before the service has seen the first move
    currentEventID();
    touch(machine.data() + lower + "/seen");
    const std::vector<Entry> entries = history(machine.data(), made);
    EXPECT_THAT(entries, Not(Contains(at(upper + lower + "/unseen"))));
    EXPECT_THAT(entries, Contains(at(machine.data() + lower + "/seen")));
}

TEST(EventService, RecordsReportedChangesAfterTheKernels)
{
    const TestMachine machine;
    const Position start = currentPosition();
    touch(machine / "real");
    // The first change lies outside the data folder and isn't stored, while the kernel's change to
    // `real` is. So both lists have 3001 elements, and from index 1 on they match position by
    // position.
    std::vector<Entry> changes{{.flags = itemModified | itemIsFile, .path = "/outside"}};
    // Two neighbouring numbers share a folder: 0 and 1 lie in "a b/0", 2 and 3 in "a b/1".
    for (int number = 0; number < 3000; ++number) // more than one message holds
        changes.push_back(
            {.flags = itemModified | itemIsFile, .path = machine / concat("a b/", number / 2, "/", number)});
    ASSERT_TRUE(recordChanges(changes));

    std::vector<Entry> stored;
    ASSERT_TRUE(
        readHistory(start.eventID, currentPosition().eventID, [&](const Entry& one) { stored.push_back(one); }));
    ASSERT_EQ(stored.size(), changes.size());
    EXPECT_EQ(stored.front().path, machine / "real");
    for (std::size_t index = 1; index < stored.size(); ++index)
        ASSERT_THAT(stored[index], entry(changes[index].path, changes[index].flags));
}

TEST(EventService, FailsOnPurpose)
{
    const TestMachine machine;
    const std::uint64_t start = currentEventID();
    {
        Listener listener({.paths = {machine.data()}});
        // This drop concerns the streams alone. The listener gets a request to scan, while the
        // history below still has the file.
        service::dropForStreams();
        touch(machine / "dropped");
        EXPECT_THAT(listener.entries(), ElementsAre(entry(machine.data(), mustScanSubfolders | userDropped)));
        // This one puts a loss into the history, so the listener and the history both show it. The
        // two announcements after it reach the listener but aren't recorded. The listener keeps
        // what it got earlier, which is why its list begins with the first drop.
        service::dropForGood();
        service::announce(idsWrapped);
        service::announce(rootChanged);
        touch(machine / "told");
        EXPECT_THAT(
            listener.entries(), ElementsAre(flagged(mustScanSubfolders | userDropped), entry(machine.data(), loss),
                                    flagged(idsWrapped), flagged(rootChanged), at(machine / "told")));
        EXPECT_THAT(history(machine.data(), start),
            ElementsAre(at(machine / "dropped"), flagged(loss), at(machine / "told"), flagged(historyDone)));
    }
    const auto uuid = storeUUID(device(machine));
    const std::uint64_t last = currentEventID();
    // A new store means a new UUID and an empty history, but the IDs go on from where they were.
    service::renewStore();
    EXPECT_NE(storeUUID(device(machine)), uuid);
    EXPECT_GE(currentEventID(), last);
    EXPECT_THAT(history("/", 0), ElementsAre(flagged(historyDone)));

    const StreamOptions options{.paths = {"/"}, .since = 0};
    SerialQueue queue("faults");
    // The faults come one step later each time: no stream is created, then one doesn't start, then
    // one starts but neither calls back nor finishes its flush within 0.2 seconds.
    service::setStreamFault(service::StreamFault::notCreated);
    EXPECT_EQ(EventStream::create(options, {}), nullptr);
    service::setStreamFault(service::StreamFault::notStarted);
    EXPECT_FALSE(EventStream::create(options, {})->start(queue));
    service::setStreamFault(service::StreamFault::hangs);
    {
        const auto stream = EventStream::create(options, [](const auto&) { ADD_FAILURE(); });
        EXPECT_TRUE(stream->start(queue));
        touch(machine / "unheard");
        EXPECT_FALSE(stream->flush(deadlineAfter(0.2)));
    }
    // The fault stays set until it is taken back. The file was recorded all the same, as the
    // stream was hanging and not the service.
    service::setStreamFault(service::StreamFault::none);
    EXPECT_THAT(history("/", 0), ElementsAre(at(machine / "unheard"), flagged(historyDone)));
}

} // namespace
} // namespace platform::events
