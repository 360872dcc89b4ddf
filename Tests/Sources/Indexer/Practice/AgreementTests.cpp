/*
 * Makes backups on a practice machine and checks that the indexed changes between two of them are
 * the differences between their trees. Most tests go through Agreement::backUp(), which remembers
 * the latest backup, so each call is compared with the one before and the order of calls matters.
 * The tests change files during the snapshot, through links and mappings, under exclusions or
 * behind closed permissions. What backUp() returns shows which changes were told, on top of the
 * comparison it makes itself.
 */
#include "Examples/PracticeMachine/Indexed/IndexedMachine.h"
#include "Platform/Events/EventService.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupStatus.h"
#include "Tests/Support/Practice/TreeChanges.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/capability.h>
#include <linux/magic.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

// A backup and its event position agree, also while the user works and where the kernel reports nothing.

namespace corvane {
namespace {

using platform::concat;
using platform::timemachine::CopyProgress;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

class Agreement : public testing::Test {
protected:
    Agreement() { machine.addDisk("Backups"); }

    /// Makes a backup, checks its change set against the two trees, and returns the set by paths in the home folder.
    TreeChanges backUp(const std::function<void()>& duringSnapshot = nullptr)
    {
        // The hook runs at every step of the preparing phase that has items, so it may run many
        // times in one backup. It may also throw, which is how tests make the local snapshot fail.
        const auto onStep = [&](const std::string& phase, const CopyProgress& progress) {
            if (duringSnapshot && phase == platform::timemachine::phase::preparing && progress.items > 0)
                duringSnapshot();
        };
        // The new backup is made before exchange() puts it into latest, so older is the previous
        // one. The first call has none: it returns an empty result and leaves the indexing to the
        // second.
        const std::optional<PracticeBackup> older = std::exchange(latest, machine.backUp({.onStep = onStep}));
        TreeChanges told;
        if (!older)
            return told;
        // With pullsDisk the disk goes away as soon as the index reports progress. It has to be
        // back before the comparison, which reads both trees.
        machine.index({.progress = [&](std::int64_t, std::int64_t) {
            if (pullsDisk)
                machine.detach("Backups");
        }});
        machine.attach("Backups");
        const std::vector<ChangeEntry> entries = machine.changes(*latest);
        TreeChanges real = compareBackups(*older, *latest, entries);
        for (const auto& [path, change] : foldEntries(entries)) {
            // Cuts off the home folder and the slash after it, so that tests can write "A/first".
            const std::string relative = path.substr(machine.home().size() + 1);
            told[relative] = change;
            // Only a file that both backups have is excused. emplace() leaves a difference that
            // was really found as it is.
            if (change == "changed" && older->has(relative) && latest->has(relative))
                real.emplace(path, change); // an unchanged file may be told as modified
        }
        EXPECT_EQ(foldEntries(entries), real);
        return told;
    }

    IndexedMachine machine;
    std::optional<PracticeBackup> latest;
    bool pullsDisk = false; // before the index looks into the backups
};

TEST_F(Agreement, HoldsWhatChangedDuringTheSnapshot)
{
    // Each of the ten folders gives four paths to tell: "old" and "Folder" go, "New" and a "Moved"
    // folder come. That makes the 40 expected below.
    for (int number = 0; number < 10; ++number) {
        machine.write(concat("Documents/", number, "/old"), "old");
        machine.write(concat("Documents/", number, "/Folder/kept"), "kept");
    }
    backUp();
    int step = 0;
    const TreeChanges told = backUp([&] {
        // Acts on the steps 4, 8 and so on up to 40, which is ten times. step / 4 * 7 % 10 then
        // gives 7, 4, 1, 8, 5, 2, 9, 6, 3, 0: each folder once, and not in their order.
        if (++step % 4 != 0 || step > 40)
            return;
        const std::string folder = concat("Documents/", step / 4 * 7 % 10);
        machine.remove(folder + "/old");
        machine.write(folder + "/New/file", "new");
        machine.move(folder + "/Folder", concat("Moved ", step));
    });
    EXPECT_EQ(told.size(), 40u);
    // Nothing may be left over for the next backup, and nothing told a second time.
    EXPECT_THAT(backUp(), IsEmpty());
}

TEST_F(Agreement, TellsWhatNeverComesToRestWithTheNextBackup)
{
    for (int number = 0; number < 100; ++number)
        machine.write(concat("Old/", number), "old");
    backUp();
    int step = 0;
    backUp([&] {
        // Something changes at every step, so the files are not at rest while the snapshot is
        // prepared. After 100 steps the old files are all gone, and the writes go on until step
        // 1999.
        ++step;
        machine.remove(concat("Old/", step % 100));
        if (step < 2000)
            machine.write(concat("Documents/", step), "new");
    });
    // What came too late for the last backup has to turn up in this one, and only once: the one
    // after it is empty.
    EXPECT_THAT(backUp(), testing::Not(IsEmpty()));
    EXPECT_THAT(backUp(), IsEmpty());
}

TEST_F(Agreement, TellsChangesThatHaveNoEvent)
{
    machine.write("A/first", "one");
    machine.makeFolder("B");
    // Both names lead to the same file. A later write through A/first changes B/second too,
    // without an event for that name.
    ASSERT_EQ(::link(machine.path("A/first").c_str(), machine.path("B/second").c_str()), 0);
    machine.write("C/mapped", "aaaa");
    machine.write("D/Project/file", "text");
    // A shared mapping that can be written needs a descriptor open for reading and writing. Writes
    // through it change the file without a write call, and inotify doesn't report them.
    const platform::Descriptor file(::open(machine.path("C/mapped").c_str(), O_RDWR | O_CLOEXEC));
    auto* const mapping = static_cast<char*>(::mmap(nullptr, 4, PROT_WRITE, MAP_SHARED, file.get(), 0));
    ASSERT_NE(mapping, MAP_FAILED);
    backUp();

    machine.write("A/first", "two");
    // The pipe is not among the expected changes, although it is new.
    ASSERT_EQ(::mkfifo(machine.path("pipe").c_str(), 0600), 0);
    EXPECT_THAT(backUp(), ElementsAre(Pair("A/first", "changed"), Pair("B/second", "changed")));
    machine.stopRecorder();
    platform::events::service::stop();
    machine.startRecorder();
    EXPECT_THAT(backUp(), IsEmpty()) << "a restart doesn't find that change again";

    // The second write finds its page dirty, unless the backup has cleaned it. On tmpfs and overlayfs it can't, so
    // there a second write leaves no trace.
    struct statfs fileSystem {};
    ASSERT_EQ(::fstatfs(file.get(), &fileSystem), 0);
    const bool cleansPages = fileSystem.f_type != TMPFS_MAGIC && fileSystem.f_type != OVERLAYFS_SUPER_MAGIC;
    // Each round changes one of four bytes, so the size stays the same and can't give the change
    // away.
    for (const char letter : std::string_view(cleansPages ? "bc" : "b")) {
        mapping[0] = letter;
        ::usleep(50'000); // older than the clock's step, so that the backup trusts the file's times
        EXPECT_THAT(backUp(), ElementsAre(Pair("C/mapped", "changed")));
        EXPECT_EQ(latest->read("C/mapped")[0], letter);
    }

    // The files stay as they are; only the exclusion changes. The folder still has to be told as
    // removed, and later as added.
    machine.tmutil({"addexclusion", "-p", machine.path("D/Project")});
    EXPECT_THAT(backUp(), ElementsAre(Pair("D/Project", "removed")));
    machine.tmutil({"removeexclusion", "-p", machine.path("D/Project")});
    EXPECT_THAT(backUp(), ElementsAre(Pair("D/Project", "added")));
    ::munmap(mapping, 4);
}

TEST_F(Agreement, TellsExclusionsWithoutALookIntoTheBackups)
{
    // The index can look neither into the backups, whose disk is pulled, nor into a local
    // snapshot, since noRoom prevents each one. The last line checks that none was made.
    pullsDisk = true;
    const auto noRoom = [] { throw platform::SystemError(ENOSPC, "cannot make a local snapshot"); };
    machine.write("Project/main", "text");
    machine.write("Project/deleted later", "text");
    machine.write("large", "text");
    backUp(noRoom);
    machine.tmutil({"addexclusion", "-p", machine.path("Project")});
    machine.tmutil({"addexclusion", "-p", machine.path("large")});
    EXPECT_THAT(backUp(noRoom), ElementsAre(Pair("Project", "removed"), Pair("large", "removed")));
    // Changes to excluded items are not told, not even for "large", which is deleted and written
    // again.
    machine.remove("Project/deleted later");
    machine.remove("large");
    machine.write("large", "another");
    EXPECT_THAT(backUp(noRoom), IsEmpty());
    machine.tmutil({"removeexclusion", "-p", machine.path("Project")});
    EXPECT_THAT(backUp(noRoom), ElementsAre(Pair("Project", "added")));
    EXPECT_THAT(machine.localSnapshots(), IsEmpty());
}

TEST_F(Agreement, TellsOfAFolderThatLeftAndWasMadeAgain)
{
    for (const char* file : {"kept.txt", "gone.txt", "Gone/inside.txt", "Made again/old.txt"})
        machine.write(concat("Documents/F/", file), "one");
    backUp();
    // The move takes the whole folder away at once, so its contents get no events of their own. A
    // new folder then stands at the same path, with some of the same names.
    machine.move("Documents/F", machine.folder() + "/elsewhere");
    for (const char* file : {"kept.txt", "new.txt", "Made again/new.txt"})
        machine.write(concat("Documents/F/", file), "another");
    EXPECT_THAT(backUp(), testing::Contains(Pair("Documents/F", "changed"))) << "what it held left without events";

    // Deleting a folder unlinks each item in it, unlike the move above. The changes are therefore
    // expected item by item, and the folder itself is not told.
    machine.remove("Documents/F");
    machine.write("Documents/F/kept.txt", "one more");
    EXPECT_THAT(backUp(), ElementsAre(Pair("Documents/F/Made again", "removed"),
                              Pair("Documents/F/kept.txt", "changed"), Pair("Documents/F/new.txt", "removed")));
}

/// Takes from root what it may do beyond the permissions of a file, as long as it lives.
class OrdinaryRights {
public:
    OrdinaryRights() { set(0); }
    ~OrdinaryRights() { set(~0U); }
    OrdinaryRights(const OrdinaryRights&) = delete;
    OrdinaryRights& operator=(const OrdinaryRights&) = delete;

private:
    // Returns void because the ASSERT macros leave the function with a plain return, which a
    // constructor or destructor doesn't allow.
    static void set(std::uint32_t wanted)
    {
        // The 0 stands for the calling thread; threads that already run keep their rights. Version
        // 3 takes two structs of 32 bits each, and both capabilities used here are in the first.
        __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
        __user_cap_data_struct rights[2];
        ASSERT_EQ(::syscall(SYS_capget, &header, rights), 0);
        constexpr std::uint32_t readsAll = 1U << CAP_DAC_OVERRIDE | 1U << CAP_DAC_READ_SEARCH;
        // With 0 both bits are cleared. With ~0U they come back, but only as far as the permitted
        // set still has them, so a user without these rights gains nothing.
        rights[0].effective = (rights[0].effective & ~readsAll) | (rights[0].permitted & readsAll & wanted);
        ASSERT_EQ(::syscall(SYS_capset, &header, rights), 0);
    }
};

TEST_F(Agreement, TellsWhatTheBackupCouldNotRead)
{
    const auto noRoom = [] { throw platform::SystemError(ENOSPC, "cannot make a local snapshot"); };
    // Without this, root would read the files in spite of mode 0, and no backup would miss them.
    const OrdinaryRights rights;
    // Runs once with a local snapshot and once without. The items are removed at the end of a
    // round so that "new" and "New folder" are new again in the next.
    for (const std::function<void()>& duringSnapshot : {std::function<void()>(), std::function<void()>(noRoom)}) {
        const auto setMode = [&](mode_t mode) {
            for (const char* item : {"closed", "Folder", "new", "New folder"})
                EXPECT_EQ(::chmod(machine.path(item).c_str(), mode), 0);
        };
        machine.write("closed", "text");
        machine.write("Folder/inside", "text");
        backUp(duringSnapshot);
        machine.write("new", "text");
        machine.write("New folder/Inner/inside", "text");
        setMode(0);
        // Only what the last backup had can be told as removed. "new" and "New folder" have not
        // been in any backup of this round, so they stay out until they can be read.
        EXPECT_THAT(backUp(duringSnapshot), ElementsAre(Pair("Folder", "removed"), Pair("closed", "removed")));
        setMode(0700);
        EXPECT_THAT(backUp(duringSnapshot), ElementsAre(Pair("Folder", "added"), Pair("New folder", "added"),
                                                Pair("closed", "added"), Pair("new", "added")));
        for (const char* item : {"closed", "Folder", "new", "New folder"})
            machine.remove(item);
    }
}

TEST_F(Agreement, TellsMovesToTheTrashAndDaysApart)
{
    machine.write("b", "b");
    machine.write("c", "c");
    machine.write("letter", "text");
    machine.makeFolder(".local/share/Trash/files");
    // Calls the machine directly because the backups need set times, three days apart. Both are
    // made before the index runs once.
    const platform::Time start = platform::Time::now() - platform::durations::week;
    const PracticeBackup older = machine.backUp({.at = start});
    // b replaces c and then moves on to d. In the end b and c are gone, and d holds what b held.
    machine.move("b", "c");
    machine.move("c", "d");
    machine.move("letter", ".local/share/Trash/files/letter");
    const PracticeBackup newer = machine.backUp({.at = start + 3 * platform::durations::day});
    machine.index();
    const std::vector<ChangeEntry> entries = machine.changes(newer);
    EXPECT_EQ(foldEntries(entries), compareBackups(older, newer, entries));
    EXPECT_EQ(entries.at(0).movedFrom, machine.path("letter"));
}

} // namespace
} // namespace corvane
