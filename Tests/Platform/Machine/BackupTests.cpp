/*
 * Makes real backups of a PracticeMachine, which has a home folder, disks and servers of its own,
 * and checks what ends up on its disks. A test changes the home folder, calls backUp and compares
 * the copy with the live tree, mostly through described(), or looks at inodes, local snapshots,
 * the latest report and the output of tmutil. Dates are handed in through .at, so months pass
 * without waiting. The .onStep callback runs in the middle of a backup, and tests use it to throw,
 * fill or pull a disk, or change files at a chosen phase.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Disks/Disks.h"
#include "Platform/Disks/SnapshotUse.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/DeepPath.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupName.h"
#include "Platform/Machine/BackupStatus.h"
#include "Platform/Machine/BackupVolume.h"
#include "Platform/Machine/Destinations.h"
#include "Platform/Machine/Exclusions.h"
#include "Platform/Machine/Schedule.h"
#include "Platform/Machine/SparedBackups.h"

#include <algorithm>
#include <csignal>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/fs.h>
#include <new>
#include <random>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace platform;
using namespace platform::timemachine;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

// Gives 0 for a path where nothing is, which one of the tests below uses to tell the snapshots
// without a file from those with it.
std::uint64_t inode(const std::string& path)
{
    const std::optional<FileInfo> info = files::info(path);
    return info ? info->inode : 0;
}

/// All of a tree that a restored copy should have again, a line an item.
std::vector<std::string> described(const std::string& folder, const std::string& below = "")
{
    // Paths are built from "below" and not from the folder itself, so trees in different places
    // compare equal. Inodes and link counts are left out, because a restored copy needn't share
    // them.
    std::vector<std::string> lines;
    for (const std::string& name : files::contents(folder)) {
        if (name == ".cache") // excluded; a failed backup writes its log there
            continue;
        const std::string path = paths::append(folder, name);
        const FileInfo info = files::info(path).value();
        std::string line =
            concat(below, "/", name, " ", static_cast<int>(info.kind), " ", info.mode, " ", info.modifiedNanoseconds);
        if (info.kind == FileInfo::Kind::file)
            line += " " + files::read(path);
        if (info.kind == FileInfo::Kind::link)
            line += " -> " + files::linkTarget(path);
        for (const std::string& attribute : files::attributeNames(path))
            line += " " + attribute + "=" + files::attribute(path, attribute).value_or("");
        lines.push_back(line);
        // A link is of another kind than a folder, so this doesn't walk into a link's target,
        // which may lie outside the tree or lead round in a circle.
        if (info.kind == FileInfo::Kind::folder) {
            const std::vector<std::string> inner = described(path, concat(below, "/", name));
            lines.insert(lines.end(), inner.begin(), inner.end());
        }
    }
    // Sorted again with the inner lines, so the result doesn't depend on the order in which
    // folders list their names.
    std::sort(lines.begin(), lines.end());
    return lines;
}

// A machine with one disk, "Backups". The member is built before the constructor's body runs, so
// the disk can be added there.
class Backups : public testing::Test {
protected:
    Backups() { machine.addDisk("Backups"); }

    /// In a child process.
    [[noreturn]] void dieAtStep(int step, Time date)
    {
        try {
            // The counter falls by one at each call of onStep. With step 5 the process is killed
            // in the fifth call, at once and with no destructor run. A backup with fewer calls
            // than that finishes, and the child exits with 0.
            machine.backUp({.at = date, .onStep = [&](const std::string&, const CopyProgress&) {
                                if (--step == 0)
                                    ::raise(SIGKILL);
                            }});
        } catch (const std::exception& error) {
            // An exception must not travel on into the child's copy of the test runner. The exit
            // code 1 makes the parent's check fail.
            std::fprintf(stderr, "%s\n", error.what());
            ::_exit(1);
        }
        ::_exit(0);
    }

    PracticeMachine machine;
};

TEST_F(Backups, ShareWhatDidNotChange)
{
    machine.write("same.txt", "same");
    machine.write("Old place/moved.txt", "moved");
    machine.write("changed.txt", "one");
    machine.write("gone.txt", "gone");
    const PracticeBackup first = machine.backUp();

    machine.move("Old place/moved.txt", "New place/renamed.txt");
    machine.write("changed.txt", "two");
    machine.remove("gone.txt");
    machine.write("new.txt", "new");
    const PracticeBackup second = machine.backUp();

    // The same inode means that the second backup holds a hard link to the first one's copy, which
    // takes no room. That has to work for a file under a new name in a new folder too.
    EXPECT_EQ(inode(first.path("same.txt")), inode(second.path("same.txt")));
    EXPECT_EQ(inode(first.path("Old place/moved.txt")), inode(second.path("New place/renamed.txt")));
    EXPECT_NE(inode(first.home), inode(second.home)) << "a folder's inode tells that nothing below it changed";
    EXPECT_EQ(second.progress.copiedFiles, 2) << "changed.txt and new.txt";
    EXPECT_EQ(first.read("changed.txt"), "one");
    EXPECT_EQ(second.read("changed.txt"), "two");
    EXPECT_TRUE(first.has("gone.txt"));
    EXPECT_FALSE(second.has("gone.txt"));
    EXPECT_EQ(described(second.home), described(machine.home()));
}

TEST_F(Backups, NeverLeadBackToLiveFiles)
{
    machine.write("note.txt", "first");
    const PracticeBackup backup = machine.backUp();
    // Opened without O_TRUNC and written in place, so the live file keeps its inode. Had the
    // backup or a snapshot been a hard link to it, they would now read "FIRST" as well.
    const Descriptor file(::open(machine.path("note.txt").c_str(), O_WRONLY | O_CLOEXEC));
    ASSERT_EQ(::pwrite(file.get(), "FIRST", 5, 0), 5);

    EXPECT_EQ(backup.read("note.txt"), "first");
    // A snapshot's tree repeats the full paths of the machine, so a live path can be appended to
    // it.
    for (const disks::Snapshot& snapshot : machine.localSnapshots())
        EXPECT_EQ(files::read(snapshot.tree + machine.path("note.txt")), "first");
}

TEST_F(Backups, NoticeEveryKindOfChange)
{
    // The quarter of a second shows that fractions of the date are compared and kept too.
    const Time old{1'600'000'000.25};
    machine.write("content of the same size and date", "aaaa");
    machine.setModified("content of the same size and date", old);
    machine.write("rights", "r");
    machine.write("mark", "m");
    ASSERT_EQ(::symlink("first target", machine.path("link").c_str()), 0);
    machine.backUp();

    // Four bytes again, with the old date put back, so neither the size nor the date gives the
    // change away.
    machine.write("content of the same size and date", "bbbb");
    machine.setModified("content of the same size and date", old);
    // New rights or attributes don't touch the date of modification either.
    ASSERT_EQ(::chmod(machine.path("rights").c_str(), 0600), 0);
    files::setAttribute(machine.path("mark"), "com.example.colour", "red");
    // The target of a symbolic link can't be edited, so the link is made anew.
    ASSERT_EQ(::unlink(machine.path("link").c_str()), 0);
    ASSERT_EQ(::symlink("other target", machine.path("link").c_str()), 0);
    EXPECT_EQ(described(machine.backUp().home), described(machine.home()));
}

TEST_F(Backups, KeepAndGiveUpFoldersThatRefuseChanges)
{
    machine.write("Locked/inner/a", "a");
    // Without the right to write, an ordinary user can neither create nor delete anything in this
    // folder. The backup has to fill its copy before it takes that right away, and deleting has to
    // get it back first.
    ASSERT_EQ(::chmod(machine.path("Locked/inner").c_str(), 0500), 0);
    const PracticeBackup first = machine.backUp();
    const PracticeBackup second = machine.backUp();
    EXPECT_EQ(files::info(second.path("Locked/inner"))->mode, 0500u);
    ASSERT_EQ(machine.tmutil({"delete", first.name}).exitCode, 0);
    EXPECT_FALSE(files::exists(first.folder));
    EXPECT_EQ(second.read("Locked/inner/a"), "a");
    // The finished backup lies below .timemachine, so another name here would be something that
    // the deletion left behind.
    EXPECT_THAT(files::contents(machine.diskFolder("Backups")), ElementsAre(".timemachine"));
}

TEST_F(Backups, KeepHolesAsHoles)
{
    machine.write("sparse", "start");
    // The file now claims 50 MiB, of which only the first five bytes were written.
    ASSERT_EQ(::truncate(machine.path("sparse").c_str(), 50 << 20), 0);
    const PracticeBackup backup = machine.backUp();
    EXPECT_EQ(backup.read("sparse"), machine.read("sparse"));
    struct stat status;
    ASSERT_EQ(::stat(backup.path("sparse").c_str(), &status), 0);
    // st_blocks counts units of 512 bytes. Less than 1 MiB in use means that the hole wasn't
    // filled with zeros.
    EXPECT_LT(status.st_blocks * 512, 1 << 20);
}

TEST_F(Backups, KeepNamesAsTheyAre)
{
    // The two accented names look the same, one as a letter with a combining accent and one as a
    // single character, but they are two files. "-X" would be taken for an option if it were
    // passed to a command.
    for (const char* name :
        {"not UTF-8 \xff\xfe", "line\nbreak", "\"quotes\" & <tags>", "-X", "e\xcc\x81", "\xc3\xa9", "trailing.backup"})
        machine.write(name, name);
    machine.write("folder \xff/inner", "x");
    // The second backup has to find these names in the first one, which is another place where
    // they could get changed.
    machine.backUp();
    EXPECT_EQ(described(machine.backUp().home), described(machine.home()));
}

TEST_F(Backups, TellTheirPlaceInTime)
{
    machine.write("a", "a");
    machine.eventID = 4711;
    // The date given is that of the end. It names the backup in local time, an hour ahead of UTC
    // here.
    const Time date{1'709'647'502}; // 2024-03-05 15:05:02 in Berlin
    const PracticeBackup backup = machine.backUp({.at = date});

    EXPECT_EQ(backup.name, "2024-03-05-150502");
    // Dates are stored in microseconds: 1709647502 seconds times a million.
    EXPECT_EQ(files::attribute(backup.folder, attribute::completionDate), "1709647502000000");
    EXPECT_EQ(files::attribute(backup.folder, attribute::attemptStartEventID), "4711");
    const std::string data = paths::append(backup.folder, "Data");
    EXPECT_EQ(files::attribute(data, attribute::lastEventID), "4711");
    EXPECT_EQ(files::attribute(data, attribute::eventStoreUUID), machine.eventStoreUUID);

    double started = 0;
    ASSERT_TRUE(parseNumber(files::attribute(backup.folder, attribute::startDate).value(), started));
    const std::vector<disks::Snapshot> snapshots = machine.localSnapshots();
    ASSERT_EQ(snapshots.size(), 1u);
    // The snapshot belongs to the start: its name says 15:04:17, which is 45 seconds before the
    // end at 15:05:02.
    EXPECT_LT(std::abs(snapshots.front().created.seconds - started / 1e6), 1.5);
    EXPECT_EQ(snapshots.front().name, "com.apple.TimeMachine.2024-03-05-150417.local");

    const Destination destination = machine.destination("Backups");
    EXPECT_THAT(destination.backups, ElementsAre(date));
    EXPECT_EQ(destination.attempts.size(), 1u);
    EXPECT_LT(destination.attempts.front(), date);
    // A second backup with the same date would get the same name, so it's refused.
    EXPECT_THROW(machine.backUp({.at = date}), BackupError);
}

TEST_F(Backups, KeepTheirOrderWhenTheClocksGoBack)
{
    machine.write("a", "0");
    const Time first{1'729'985'400}; // 2024-10-27 01:30 in Berlin; 02:30 comes twice
    std::vector<std::string> contents;
    // The four end at 01:30, 02:30, 02:30 again and 03:30 local time. The second and the third
    // would share a name and their order would be lost if only the local clock counted.
    for (int hour = 0; hour < 4; ++hour) {
        machine.write("a", concat(hour));
        EXPECT_EQ(machine.backUp({.at = first + 3600 * hour}).read("a"), concat(hour));
    }
    for (const PracticeBackup& backup : machine.backups("Backups"))
        contents.push_back(backup.read("a"));
    EXPECT_THAT(contents, ElementsAre("0", "1", "2", "3"));
    EXPECT_EQ(machine.localSnapshots().size(), 4u);
}

TEST_F(Backups, LeaveOutWhatIsExcluded)
{
    machine.write("Kept/a", "a");
    machine.write("Marked/a", "a");
    machine.write(".cache/a", "a");
    machine.write("Named/a", "a");
    // Three ways to be left out: an attribute on the item itself, the built-in rule for .cache,
    // and below a path noted with -p.
    files::setAttribute(machine.path("Marked"), "com.apple.metadata:com_apple_backup_excludeItem", "yes");
    ASSERT_EQ(machine.tmutil({"addexclusion", "-p", machine.path("Named")}).exitCode, 0);
    EXPECT_THAT(files::contents(machine.backUp().home), ElementsAre("Kept"));

    // A file that was backed up before is asked again.
    files::setAttribute(machine.path("Kept/a"), "com.apple.metadata:com_apple_backup_excludeItem", "yes");
    EXPECT_FALSE(machine.backUp().has("Kept/a"));
}

TEST_F(Backups, NameWhatLiesTooDeep)
{
    std::string deep;
    // 500 folders of two characters each, with the slash. The first 600 characters are 300 levels,
    // which still have to be in the backup.
    for (int level = 0; level < 500; ++level)
        deep += "d/";
    machine.write(deep + "file", "text");
    EXPECT_TRUE(machine.backUp().has(deep.substr(0, 600)));
    const std::vector<BackupReport::LeftOut> leftOut = BackupReport::latest()->leftOut;
    // The topmost folder that was left out stands for everything below it, so there is one entry
    // and its path is a beginning of the full one.
    ASSERT_EQ(leftOut.size(), 1u);
    EXPECT_EQ(leftOut[0].reason(), "Nested too deeply");
    EXPECT_TRUE(machine.path(deep).starts_with(leftOut[0].path));
    // The deep file counts as excluded from now on, so whoever asks learns that no backup has it.
    EXPECT_TRUE(Exclusions(BackupPreferences::read()).covers(machine.path(deep + "file")));
}

TEST_F(Backups, SayThatFoldersBehindLinksOutOfTheHomeFolderAreMissing)
{
    const std::string outside = paths::append(machine.folder(), "second disk");
    machine.write(paths::append(outside, "thesis"), "text");
    machine.write("Documents/a", "a");
    const auto link = [&](const std::string& target, const char* name) {
        EXPECT_EQ(::symlink(target.c_str(), machine.path(name).c_str()), 0);
    };
    // Only the first two are to be reported. "Also work" leads out by way of "Work". The others
    // are excluded, hidden, lead to a file, stay inside the home folder or lead nowhere.
    link(outside, "Work");
    link("Work", "Also work");
    link(outside, "Excluded");
    link(outside, ".hidden");
    link(paths::append(outside, "thesis"), "a file");
    link("Documents", "inside");
    link("nowhere", "broken");
    ASSERT_EQ(machine.tmutil({"addexclusion", machine.path("Excluded")}).exitCode, 0);
    EXPECT_THAT(machine.backUp().read("Documents/a"), "a");
    EXPECT_THAT(BackupReport::latest()->linkedFolders, ElementsAre(machine.path("Also work"), machine.path("Work")));
    EXPECT_THAT(machine.tmutil({"status"}).output, HasSubstr(machine.path("Work")));

    const auto isExcluded = [&](const std::string& path) {
        return machine.tmutil({"isexcluded", path}).output.starts_with("[Excluded]");
    };
    // What lies behind the link isn't backed up, but the link itself is.
    EXPECT_TRUE(isExcluded(machine.path("Work/thesis")));
    EXPECT_FALSE(isExcluded(machine.path("Work")));
    EXPECT_FALSE(isExcluded(machine.path("inside/a")));
    EXPECT_FALSE(isExcluded(machine.folder())) << "the home folder lies in it";
}

TEST_F(Backups, LeaveOutALinkAndNotTheFolderThatItLeadsTo)
{
    machine.write("Documents/a", "a");
    for (const char* name : {"marked", "named"}) {
        ASSERT_EQ(::symlink("Documents", machine.path(name).c_str()), 0);
        // With a slash at the end the system would follow the link to Documents. The exclusion has
        // to stay with the link all the same, whether it is noted on the item or, with -p, by
        // path.
        std::vector<std::string> arguments = {"addexclusion", machine.path(name) + "/"};
        // Compared as a std::string, since comparing two char pointers would compare addresses.
        if (name == std::string("named"))
            arguments.insert(arguments.begin() + 1, "-p");
        ASSERT_EQ(machine.tmutil(arguments).exitCode, 0);
    }
    const PracticeBackup backup = machine.backUp();
    EXPECT_TRUE(backup.has("Documents/a"));
    EXPECT_FALSE(backup.has("marked"));
    EXPECT_FALSE(backup.has("named"));
}

TEST_F(Backups, FollowChangesOfTheExclusions)
{
    machine.write("secret", "key");
    machine.write(".local/share/Trash/files/old", "trashed");
    EXPECT_THROW(addDestination(machine.path(".local/share/Trash")), BackupError) << "its files would be left out";
    machine.makeFolder("Once a disk");
    // From here on the folder is a destination, so backups to other disks leave it out.
    const std::string once = addDestination(machine.path("Once a disk")).id;
    machine.write("Once a disk/thesis", "text");
    machine.backUp({.to = once});
    const PracticeBackup first = machine.backUp({.to = "Backups"});
    EXPECT_TRUE(first.has("secret"));
    EXPECT_TRUE(first.has(".local/share/Trash/files/old"));
    EXPECT_FALSE(first.has("Once a disk"));

    ASSERT_EQ(machine.tmutil({"addexclusion", "-p", machine.path("secret")}).exitCode, 0);
    // Now it is an ordinary folder again and returns to the backup, without the backups that it
    // still holds. Only "Backups" is left as a destination, so the call below needn't name it.
    removeDestination(once);
    const PracticeBackup second = machine.backUp();
    EXPECT_FALSE(second.has("secret")) << "though the file is unchanged";
    EXPECT_THAT(files::contents(second.path("Once a disk")), ElementsAre("thesis")) << "without its backups";
}

TEST_F(Backups, DoNotFollowALinkInTheEarlierCopyToLiveFiles)
{
    machine.makeFolder("Real");
    // The target is a full path, so the link in the first backup leads to the live folder and not
    // to its copy.
    ASSERT_EQ(::symlink(machine.path("Real").c_str(), machine.path("Music").c_str()), 0);
    machine.backUp();
    machine.remove("Music");
    machine.makeFolder("Music");
    // Both files are new and agree in content, size and date. Looking for the earlier copy of
    // Music/new through the old link would find the live Real/new and take it for a match.
    machine.write("Real/new", "first");
    machine.write("Music/new", "first");
    machine.setModified("Real/new", Time{1e9});
    machine.setModified("Music/new", Time{1e9});
    machine.backUp();
    // A second link would mean that the backup shares this inode, and later changes of the live
    // file would change the backup too.
    EXPECT_EQ(files::info(machine.path("Real/new"))->links, 1u);
}

TEST_F(Backups, CopyLinksThatVanishOrLieDeep)
{
    // 20 names of 250 characters make more than 5000, beyond the 4096 that Linux takes in one
    // path. So each folder is made and opened relative to the one above it.
    const std::string name(250, 'd');
    Descriptor folder(::open(machine.home().c_str(), O_RDONLY | O_CLOEXEC));
    std::string deep;
    for (int depth = 0; depth < 20; ++depth, deep += "/" + name) {
        ASSERT_EQ(::mkdirat(folder.get(), name.c_str(), 0700), 0);
        folder = Descriptor(::openat(folder.get(), name.c_str(), O_RDONLY | O_CLOEXEC));
    }
    ASSERT_EQ(::symlinkat("target", folder.get(), "link"), 0);
    // Makes and removes a link as fast as it can, so that some backups list the name and then find
    // it gone. The thread is asked to stop and joined when the test ends, before the machine goes
    // away.
    std::jthread editor([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            if (::symlink("me@host", machine.path(".#lock").c_str()) == 0)
                ::unlink(machine.path(".#lock").c_str());
        }
    });
    for (int count = 0; count < 10; ++count) {
        // The full path is too long for a single system call, so DeepPath has to look it up.
        EXPECT_TRUE(DeepPath(machine.backUp().home + deep + "/link").info());
        // A link that vanished on the way is nothing to report.
        EXPECT_THAT(BackupReport::latest()->lines(), IsEmpty());
    }
}

TEST_F(Backups, KeepLocalSnapshotsForTwoBackupsAndThinThemWhileBackupsFail)
{
    const Time start{1'709'647'502};
    const auto days = [&] {
        std::vector<long> found;
        // A snapshot is a little older than the end of its backup, so the difference is rounded to
        // whole days.
        for (const disks::Snapshot& snapshot : machine.localSnapshots())
            found.push_back(std::lround((snapshot.created - start) / durations::day));
        return found;
    };
    for (int day : {0, 3, 6})
        machine.backUp({.at = start + day * durations::day});
    EXPECT_THAT(days(), ElementsAre(3, 6));

    const auto fail = [](const std::string& phase, const CopyProgress&) {
        // Thrown only once copying begins, when the local snapshot of this attempt already exists.
        if (phase == phase::copying)
            throw BackupError("broken cable");
    };
    for (int day : {9, 12, 15})
        EXPECT_THROW(machine.backUp({.at = start + day * durations::day, .onStep = fail}), BackupError);
    // The snapshots of the last two good backups stay, however many attempts fail. Of the failed
    // days 9, 12 and 15 only the newest one is left, or failures would fill the disk.
    EXPECT_THAT(days(), ElementsAre(3, 6, 15));
    EXPECT_EQ(BackupReport::latest()->failure, "broken cable");
    EXPECT_THAT(machine.tmutil({"status"}).output, HasSubstr("broken cable"));
}

/// A version is restored from the latest local snapshot before its backup, unless the backup before is later.
TEST_F(Backups, WithoutASnapshotAreNotRestoredFromThatOfAFailedBackup)
{
    const PracticeBackup first = machine.backUp();
    EXPECT_THROW(machine.backUp({.onStep =
                                     [](const std::string& phase, const CopyProgress&) {
                                         if (phase == phase::copying)
                                             throw BackupError("broken cable");
                                     }}),
        BackupError);
    // One of the good backup and one of the failed attempt, which is the later of the two and has
    // no file "a" yet.
    ASSERT_EQ(machine.localSnapshots().size(), 2u);
    machine.write("a", "a");
    const PracticeBackup second = machine.backUp(
        {.at = first.date + 2 * durations::hour, .onStep = [](const std::string& phase, const CopyProgress& progress) {
             // Fails the snapshot once its first items are copied. A full disk at this point must
             // not end the backup, which goes on without a snapshot.
             if (phase == phase::preparing && progress.items > 0)
                 throw SystemError(ENOSPC, "no room for a snapshot");
         }});
    EXPECT_EQ(second.read("a"), "a");
    ASSERT_EQ(machine.localSnapshots().size(), 1u);
    // What is left is older than the first backup, so it's the snapshot that belongs to it. The
    // one of the failed attempt had to go: it would be the latest before the second backup, and
    // versions would be restored from it although it lacks "a".
    EXPECT_LT(machine.localSnapshots().front().created, first.date);
}

TEST_F(Backups, AreNotDeletedWhileTheyAreRead)
{
    machine.write("a", "a");
    const Time start{1'709'647'502};
    std::vector<PracticeBackup> made;
    for (int hour = 0; hour < 5; ++hour)
        made.push_back(machine.backUp({.at = start + hour * durations::hour}));
    {
        // Two ways of being in use: a declared hold on one backup, and merely an open file in
        // another.
        const disks::SnapshotHold held(paths::parent(made[1].folder));
        const Descriptor open(::open(made[2].path("a").c_str(), O_RDONLY | O_CLOEXEC));
        EXPECT_THAT(machine.tmutil({"delete", made[1].name}).errors, HasSubstr("in use"));
        // Three days on, the hourly backups are thinned to fewer a day. The fourth goes, while the
        // second and the third have to stay for their readers.
        machine.backUp({.at = start + 3 * durations::day});
        EXPECT_TRUE(made[1].has("a"));
        EXPECT_TRUE(made[2].has("a"));
        EXPECT_FALSE(made[3].has("a"));
    }
    // The hold and the open file ended with the block, so thinning now takes what it had to pass
    // over.
    machine.backUp({.at = start + 4 * durations::day});
    EXPECT_FALSE(made[1].has("a"));
    EXPECT_FALSE(made[2].has("a"));
}

/// The last one before a loss is kept for 30 days from the next one on, though it isn't the first of its day.
TEST_F(Backups, OutliveALossOfMostFiles)
{
    const Time start = *dateOfName("2024-03-05-080000");
    int hours = 0;
    // Each pause is added to the hours so far, so a backup comes that long after the one before
    // it.
    const auto backUp = [&](int pause) { return machine.backUp({.at = start + (hours += pause) * durations::hour}); };
    const auto write = [&](const std::string& folder) {
        for (int file = 0; file < 10; ++file)
            machine.write(concat(folder, "/", file), folder);
    };
    write("Documents");
    write(".hidden");
    machine.write("note", "note");
    backUp(0);
    const PracticeBackup beforeMove = backUp(1);
    // Ten files under a new name and ten hidden ones gone. Neither may count as a loss, so the
    // backup before this gets no protection.
    machine.move("Documents", "Papers");
    machine.remove(".hidden");
    const PracticeBackup beforeLoss = backUp(1);
    // Ten of the eleven visible files are gone, which leaves only the note.
    machine.remove("Papers");
    const PracticeBackup afterLoss = backUp(1);
    machine.write("Documents/0", "begun anew");
    write("Music");
    const PracticeBackup beforeTrash = backUp(1);
    // Moving files to the trash counts as losing them: with the note, 11 of 12 visible files go.
    machine.move("Music", ".local/share/Trash/files/Music");
    machine.remove("note");
    backUp(1);
    backUp(48);
    backUp(1);
    EXPECT_FALSE(beforeMove.has("")) << "what moved isn't lost, and hidden files don't count";
    EXPECT_TRUE(beforeLoss.has(""));
    EXPECT_FALSE(afterLoss.has(""));
    EXPECT_TRUE(beforeTrash.has("")) << "a later loss";
    // Now it is hour 0+1+1+1+1+1+48+1+648 = 702. The backup before the loss was made at hour 2 and
    // the next one at hour 3, so it's protected until hour 3 + 720 = 723. The next step leads to
    // hour 750, past that.
    backUp(24 * 27);
    EXPECT_TRUE(beforeLoss.has(""));
    backUp(24 * 2);
    EXPECT_FALSE(beforeLoss.has(""));
}

TEST_F(Backups, OutliveATakeoverByAnotherComputer)
{
    const Time start = *dateOfName("2024-03-05-080000");
    machine.write("a", "a");
    machine.backUp({.at = start});
    const PracticeBackup last = machine.backUp({.at = start + durations::hour});
    // Another mark makes the disk look like that of a different computer. Backups to it are
    // refused until inheritbackup takes it over.
    disks::writeMark(machine.diskFolder("Backups"), "computer-uuid", newUUID());
    EXPECT_THROW(machine.backUp(), BackupError);
    ASSERT_EQ(machine.tmutil({"inheritbackup", last.destinationID}).exitCode, 0);
    // The last backup before the takeover isn't the first of its day, so thinning on these later
    // days would delete it if it weren't spared.
    for (int day : {2, 3, 4})
        machine.backUp({.at = start + day * durations::day});
    EXPECT_TRUE(last.has("a"));
}

TEST_F(Backups, GoOnFromTheLastRealOneAfterTheClockWasAhead)
{
    machine.write("a", "a");
    machine.backUp({.at = Time::now() - durations::hour});
    const PracticeBackup ahead = machine.backUp({.at = Time::now() + 365 * durations::day});
    machine.write("film", "film");
    const auto backUpNow = [&] {
        // Calls the engine itself, without a date, so the real clock counts. The empty position
        // gives it no history of events to start from.
        return backUp({.eventPosition = [] { return events::Position(); }, .waitsForDisk = false}).progress;
    };
    // Compared with the backup dated a year ahead, which has no film, the film would be copied
    // each time. The second call copies nothing only if it's compared with the first.
    EXPECT_EQ(backUpNow().copiedFiles, 1);
    EXPECT_EQ(backUpNow().copiedFiles, 0) << "the film is there already";
    EXPECT_TRUE(ahead.has("a"));

    std::vector<std::uint64_t> films;
    for (const disks::Snapshot& snapshot : machine.localSnapshots())
        films.push_back(inode(snapshot.tree + machine.path("film")));
    // In order of date: the snapshot of an hour ago without the film, the two of now that share
    // one inode, and the one dated ahead, again without it.
    EXPECT_THAT(films, ElementsAre(0, films[1], films[1], 0));
}

/// The engine compares it with the newest.
TEST_F(Backups, KeepTheOneBeforeTheNewestUntilTheNext)
{
    const Time start = *dateOfName("2024-03-05-080000");
    std::vector<PracticeBackup> made;
    // The first three fall on one morning and the last comes three days later. The second is
    // thinned, while the third, just as superfluous, is the one before the newest and stays until
    // another backup follows.
    for (int hours : {0, 1, 2, 72})
        made.push_back(machine.backUp({.at = start + hours * durations::hour}));
    EXPECT_FALSE(files::exists(made[1].folder));
    EXPECT_TRUE(files::exists(made[2].folder));
    machine.backUp();
    EXPECT_FALSE(files::exists(made[2].folder));
}

TEST_F(Backups, LeaveADiskAloneThatTookThePlaceOfTheirs)
{
    machine.addDisk("Other");
    machine.write("a", "a");
    machine.backUp({.to = "Other"});
    const std::string place = machine.diskFolder("Backups");
    const std::string other = machine.diskFolder("Other");
    const std::vector<std::string> before = files::contents(other);
    const auto swap = [&](const std::string& phase, const CopyProgress&) {
        // The disks change places after the backup has chosen its destination but before anything
        // is copied, so a check of the path at the start alone wouldn't notice.
        if (phase == phase::findingChanges) {
            files::move(place, place + " away");
            files::move(other, place);
        }
    };
    EXPECT_THROW(machine.backUp({.to = "Backups", .onStep = swap}), BackupError);
    // Neither a started folder nor a new backup may appear on the disk that now lies at this path.
    EXPECT_EQ(files::contents(place), before);
    EXPECT_EQ(backupsOn(place).size(), 1u);
}

/// Another user's lock on the folder would keep the finished backup from being thinned.
TEST_F(Backups, AreClosedToOtherUsersFromTheStart)
{
    std::vector<std::uint32_t> modes;
    machine.backUp({.onStep = [&](const std::string& phase, const CopyProgress&) {
        for (const std::string& name : files::contents(machine.diskFolder("Backups"))) {
            // While files are copied, the unfinished backup lies directly on the disk under this
            // ending. Its rights are looked at then, since closing it at the end would come too
            // late.
            if (phase == phase::copying && name.ends_with(".inProgress"))
                modes.push_back(files::info(paths::append(machine.diskFolder("Backups"), name))->mode);
        }
    }});
    // Each holds for an empty list too, so the list must also be shown to have something in it.
    EXPECT_THAT(modes, testing::AllOf(testing::Not(IsEmpty()), testing::Each(0700u)));
}

/// Whether the old computer's clock was ahead or this one's is behind can't be told.
TEST_F(Backups, OutliveATakeoverThoughDatedAhead)
{
    for (int days : {-2, -1, 9, 10})
        machine.backUp({.at = Time::now() + days * durations::day});
    const std::string place = machine.diskFolder("Backups");
    const std::vector<StoredBackup> backups = backupsOn(place);
    disks::writeMark(place, "computer-uuid", newUUID());
    claimVolume(place);
    std::vector<std::string> spared;
    for (const StoredBackup& backup : sparedBackups(place, Time::now()))
        spared.push_back(backup.name);
    // The second is the last one if the dates ahead are wrong, the fourth if they are right. Both
    // are spared, as either may be the last state of the old computer.
    EXPECT_THAT(spared, ElementsAre(backups[1].name, backups[3].name));
}

TEST_F(Backups, StaySparedThoughALaterOneIsDatedBack)
{
    const PracticeBackup last = machine.backUp();
    const std::string place = machine.diskFolder("Backups");
    const auto isSparedAfter = [&](int days) {
        return !sparedBackups(place, last.date + days * durations::day).empty();
    };
    spareLastBackup(place, last.date);
    // As long as no later backup has begun the period, it has no end.
    EXPECT_TRUE(isSparedAfter(400));
    // A start at day 90 would spare it until day 120. The one at day 1 shortens that to 1 + 30 =
    // 31, hence the checks at 30 and 32. The start 400 days before the backup itself must not
    // shorten it to a day long past.
    for (const int days : {90, 1, -400}) // the clock was ahead, is right, and is behind
        beginSparing(place, last.date + days * durations::day);
    EXPECT_TRUE(isSparedAfter(30));
    EXPECT_FALSE(isSparedAfter(32));
}

TEST_F(Backups, TakeTurnsBetweenDestinations)
{
    const std::string first = machine.destination("Backups").id;
    const std::string second = machine.addDisk("Other");
    machine.write("a", "a");
    // Without a name the destinations alternate. One that is detached is passed over, but asking
    // for it by name fails.
    EXPECT_EQ(machine.backUp().destinationID, first);
    EXPECT_EQ(machine.backUp().destinationID, second);
    EXPECT_EQ(machine.backUp().destinationID, first);
    machine.detach("Other");
    EXPECT_EQ(machine.backUp().destinationID, first) << "the other one is away";
    EXPECT_THROW(machine.backUp({.to = "Other"}), BackupError);
    machine.attach("Other");
    EXPECT_EQ(machine.backups("Other").front().read("a"), "a");
}

TEST_F(Backups, AttachANetworkDiskOnlyForTheBackup)
{
    machine.addServer("nas");
    machine.write("a", "a");
    machine.backUp({.to = "nas"});
    // The image on the server was attached by the backup, which has to detach it again.
    EXPECT_THAT(disks::diskImages(), IsEmpty());
    EXPECT_EQ(machine.destination("nas").backups.size(), 1u);
    // This command attaches the image and leaves it so, since the folder that it names has to be
    // reachable. The next backup finds it attached and must leave it that way.
    ASSERT_EQ(machine.tmutil({"machinedirectory"}).exitCode, 0);
    EXPECT_EQ(disks::diskImages().size(), 1u);
    EXPECT_EQ(machine.backups("nas").front().read("a"), "a");
    machine.backUp({.to = "nas"});
    EXPECT_EQ(disks::diskImages().size(), 1u) << "whoever had it attached still needs it";
}

/// Random work on a tree: after each backup it equals the tree, and no later one changes it.
TEST_F(Backups, EqualTheTreeWhateverHappened)
{
    // The seed is fixed, so the same build does the same work each time and a failure can be
    // repeated.
    std::mt19937 random(7);
    // 5 * 5 * 8 = 200 possible files, few enough for names to be used again and again. Only ten
    // contents are written below, so different files often agree in content and size.
    const auto name = [&] { return concat("f", random() % 5, "/g", random() % 5, "/", random() % 8); };
    std::vector<std::pair<PracticeBackup, std::vector<std::string>>> made;
    for (int round = 0; round < 12; ++round) {
        for (int step = 0; step < 40; ++step) {
            const std::string file = name();
            const std::string other = name();
            switch (random() % 6) {
            case 0: machine.remove(file); break;
            case 1:
                if (files::exists(machine.path(file)))
                    machine.move(file, other);
                break;
            // Moves a whole folder, but only to a place that is still free, as a rename onto a
            // filled folder would fail.
            case 2:
                if (const std::string folder = paths::parent(file);
                    files::exists(machine.path(folder)) && !files::exists(machine.path(paths::parent(other))))
                    machine.move(folder, paths::parent(other));
                break;
            // Makes a hard link within the tree. The new name must be free and its folder must
            // exist, or link would fail.
            case 3:
                if (files::exists(machine.path(file)) && !files::exists(machine.path(other)) &&
                    files::exists(machine.path(paths::parent(other)))) {
                    ASSERT_EQ(::link(machine.path(file).c_str(), machine.path(other).c_str()), 0);
                }
                break;
            default: machine.write(file, concat(random() % 10)); break;
            }
        }
        const PracticeBackup backup = machine.backUp();
        made.emplace_back(backup, described(machine.home()));
        // Checks the earlier backups again too. Files are shared between them by hard links, so a
        // careless write to one copy would show up in the others.
        for (const auto& [earlier, tree] : made)
            ASSERT_EQ(described(earlier.home), tree) << "round " << round;
    }
}

// A machine whose only disk holds 4 MiB, so a few files of 1 or 2 MiB fill it. Mounting it takes
// rights that not everyone has. GTEST_SKIP returns from SetUp, and the test body isn't run then.
class BackupsOnASmallDisk : public testing::Test {
protected:
    void SetUp() override
    {
        if (machine.addSmallDisk("Small", 4 << 20).empty())
            GTEST_SKIP() << "a small disk takes the right to mount";
    }

    PracticeMachine machine;
};

TEST_F(BackupsOnASmallDisk, FailWhenItFillsUpOnTheWayAndLeaveTheEarlierOnesWhole)
{
    machine.write("small", "small");
    const PracticeBackup first = machine.backUp();
    const std::vector<std::string> tree = described(first.home);
    machine.write("large", std::string(2 << 20, 'x'));
    const std::string filler = paths::append(machine.diskFolder("Small"), "somebody else's");
    try {
        // The filler appears only once copying has begun, when an estimate of the room made
        // beforehand can't know about it. 3 of the 4 MiB are taken then, and the large file needs
        // 2.
        machine.backUp({.onStep = [&](const std::string& phase, const CopyProgress&) {
            if (phase == phase::copying && !files::exists(filler))
                files::writeQuickly(filler, std::string(3 << 20, 'y'));
        }});
        ADD_FAILURE() << "2 MB where 1 MB is free";
    } catch (const BackupError& error) {
        EXPECT_THAT(error.what(), HasSubstr("No space left on device"));
    }
    EXPECT_EQ(described(first.home), tree);
    // The unfinished backup is gone, and the stranger's file has not been touched to make room.
    EXPECT_THAT(files::contents(machine.diskFolder("Small")), UnorderedElementsAre(".timemachine", "somebody else's"));
    EXPECT_EQ(machine.destination("Small").backups.size(), 1u);

    files::remove(filler);
    EXPECT_EQ(described(machine.backUp().home), described(machine.home()));
}

TEST_F(BackupsOnASmallDisk, MakeRoomByDeletingTheOldestWhereThatHelps)
{
    std::vector<PracticeBackup> made;
    // Five backups, each with a new file of 1 MiB. The disk has 4 MiB, but needs some for folders
    // and notes, so three fit: those with c, d and e. That makes the third, made[2], the oldest
    // one left.
    for (char letter = 'a'; letter < 'f'; ++letter) {
        machine.write("large", std::string(1 << 20, letter));
        made.push_back(machine.backUp());
    }
    const std::vector<PracticeBackup> left = machine.backups("Small");
    ASSERT_EQ(left.size(), 3u);
    EXPECT_EQ(left.front().name, made[2].name);
    EXPECT_EQ(left.back().read("large"), std::string(1 << 20, 'e'));
    EXPECT_EQ(machine.destination("Small").backups.size(), 3u);

    // Even with only the newest backup left, its 1 MiB and these 3 MiB plus the folders don't fit.
    // So no backup may be given up for it.
    machine.write("too large", std::string(3 << 20, 'x'));
    EXPECT_THROW(machine.backUp(), BackupError);
    EXPECT_EQ(machine.backups("Small").size(), 3u) << "to delete them would not have helped";
}

TEST_F(BackupsOnASmallDisk, AreKeptWhileFilesAreCopiedBackFromThem)
{
    const auto writeOld = [&](const char* file) {
        // Filled with the first letter of the name. The fixed date lets a file written again later
        // pass for one that was copied back from a backup.
        machine.write(file, std::string(900'000, *file));
        machine.setModified(file, Time{1e9});
    };
    writeOld("film");
    writeOld("thesis");
    const PracticeBackup good = machine.backUp();
    // Two files of 900'000 bytes in two versions make 3.6 million of about 4.2 million bytes.
    // Another copy of the film wouldn't fit without deleting the good backup.
    machine.write("film", std::string(900'000, '?'));
    machine.write("thesis", std::string(900'000, '?'));
    machine.backUp();
    writeOld("film");
    // The film matches the one in the first backup and is linked to it. It needs no room, so
    // nothing has to be deleted and the old thesis survives.
    EXPECT_EQ(machine.backUp().progress.copiedFiles, 0);
    EXPECT_TRUE(good.has("thesis"));
}

/// A restored film takes no room as long as the backup stays that holds it, but would if that one made room for others.
TEST_F(BackupsOnASmallDisk, AreNotDeletedInVainForWhatIsLinkedToThem)
{
    const auto writeFilm = [&] {
        machine.write("film", std::string(1 << 20, 'x'));
        machine.setModified("film", Time{1e9});
    };
    // With these two the film is one file of three, so its removal isn't a loss of most files,
    // which would protect the backup for another reason.
    for (const char* name : {"a", "b"})
        machine.write(name, name);
    writeFilm();
    const PracticeBackup only = machine.backUp();
    machine.remove("film");
    machine.backUp();
    writeFilm();
    // 3 MiB are needed where less than that is free. Deleting the first backup would free the 1
    // MiB of its film, but the live film would then have to be copied, which takes the same 1 MiB
    // again.
    machine.write("large", std::string(3 << 20, 'y'));
    EXPECT_THROW(machine.backUp(), BackupError);
    EXPECT_TRUE(only.has("film"));
}

TEST_F(BackupsOnASmallDisk, NameTheOneFromBeforeALossWhereOnlyItsRoomWouldDo)
{
    machine.write("a", "a");
    const std::string first = paths::parent(machine.backUp().folder);
    const auto writeThesis = [&] {
        machine.write("thesis", std::string(2 << 20, 'x'));
        machine.setModified("thesis", Time{1e9});
    };
    const auto failure = [&] {
        try {
            machine.backUp();
            return std::string("3 MB fit where 2 MB are free");
        } catch (const BackupError& error) {
            return std::string(error.what());
        }
    };
    // The second backup gets a, b and the thesis of 2 MiB. All three are removed before the third
    // one, so the second is the last before a loss and isn't deleted without being asked.
    writeThesis();
    machine.write("b", "b");
    const std::string lost = paths::parent(machine.backUp().folder);
    for (const char* file : {"a", "b", "thesis"})
        machine.remove(file);
    machine.backUp();
    machine.write("film", std::string(3 << 20, 'y'));
    // The thesis is back and can be linked to the protected backup. Deleting that would free 2 MiB
    // and cost 2 MiB, so naming it would be bad advice.
    writeThesis();
    EXPECT_THAT(failure(), HasSubstr("No space left on device")) << "the thesis would have to be copied again";
    // Without the thesis the advice is right: deleting the protected backup leaves nearly 4 MiB
    // for a film of 3.
    machine.remove("thesis");
    {
        const disks::SnapshotHold reader(first);
        EXPECT_THAT(failure(), HasSubstr("No space left on device")) << "what is being read may make room later";
    }
    // The message now names the command. The backups are still three, because the decision is left
    // to the user.
    EXPECT_THAT(failure(), HasSubstr(concat("\"tmutil delete '", lost, "'\"")));
    EXPECT_EQ(machine.backups("Small").size(), 3u);
    ASSERT_EQ(machine.tmutil({"delete", lost}).exitCode, 0);
    EXPECT_TRUE(machine.backUp().has("film"));
}

/// Without it, the one before would be the newest, which stays.
TEST_F(BackupsOnASmallDisk, NameNoneWhoseDeletionWouldNotHelp)
{
    machine.write("thesis", std::string(2 << 20, 'x'));
    machine.backUp();
    // Both backups share one thesis of 2 MiB through hard links. The second becomes the protected
    // one by the takeover below.
    const std::string destination = machine.backUp().destinationID;
    disks::writeMark(machine.diskFolder("Small"), "computer-uuid", newUUID());
    ASSERT_EQ(machine.tmutil({"inheritbackup", destination}).exitCode, 0);
    machine.remove("thesis");
    // Deleting the protected backup would free nothing, since the one before it holds the same
    // thesis.
    machine.write("film", std::string(3 << 20, 'y'));
    try {
        machine.backUp();
        ADD_FAILURE() << "3 MB fit where 2 MB are free";
    } catch (const BackupError& error) {
        EXPECT_THAT(error.what(), HasSubstr("No space left on device"));
    }
}

TEST_F(BackupsOnASmallDisk, SpendNoOldBackupsOnHoles)
{
    for (char letter = 'a'; letter < 'd'; ++letter) {
        machine.write("mail", std::string(1 << 20, letter));
        machine.backUp();
    }
    machine.write("image", "");
    // The three mails fill 3 of the 4 MiB. Counted by their size, 2 MiB and then 1 GiB of holes
    // would seem not to fit, and old backups would be deleted for files that take almost no room.
    for (const off_t size : {2 << 20, 1 << 30}) {
        ASSERT_EQ(::truncate(machine.path("image").c_str(), size), 0);
        machine.backUp();
    }
    EXPECT_EQ(machine.backups("Small").size(), 5u);
}

TEST_F(BackupsOnASmallDisk, MakeRoomForFolders)
{
    // Limits the number of files and folders on the disk, not the bytes. On a remount the source
    // and the type are ignored.
    ASSERT_EQ(::mount(nullptr, machine.diskFolder("Small").c_str(), nullptr, MS_REMOUNT, "nr_inodes=1000"), 0);
    // Folders can't be hard linked, so each backup needs more than 200 new inodes though nothing
    // changed. Eight would take over 1600 of the 1000, so older ones have to go even while there
    // are bytes to spare.
    for (int folder = 0; folder < 200; ++folder)
        machine.makeFolder(concat("src/", folder));
    for (int count = 0; count < 8; ++count)
        machine.backUp();
    EXPECT_GE(machine.backups("Small").size(), 3u);
}

TEST_F(BackupsOnASmallDisk, FollowAnInterruptedOneThatFilledIt)
{
    ASSERT_EQ(::mount(nullptr, machine.diskFolder("Small").c_str(), nullptr, MS_REMOUNT, "nr_inodes=1000"), 0);
    // The ending is that of a backup that isn't finished, as if its process had died on the way.
    const std::string leftover = paths::append(machine.diskFolder("Small"), "2024-03-05-141502.inProgress");
    files::createFolders(leftover);
    // Creates empty files until none can be made. Each descriptor is closed at once, so the loop
    // ends for want of inodes and not of descriptors, which errno shows below.
    for (int file = 0; Descriptor(::open(concat(leftover, "/", file).c_str(), O_CREAT | O_WRONLY, 0600)); ++file) {
    }
    ASSERT_EQ(errno, ENOSPC);
    // The leftover has to be cleared away before the new backup makes its first folder, for which
    // there is no inode left.
    EXPECT_NO_THROW(machine.backUp());
}

/// The machine root is on a file system of its own, of 4 MB.
class BackupsFromASmallDisk : public testing::Test {
protected:
    void SetUp() override
    {
        // Mounted over the root of a machine that exists already, and before the disk is added, so
        // that the disk isn't hidden below the mount.
        if (::mount("practice", root.c_str(), "tmpfs", 0, "size=4m") != 0)
            GTEST_SKIP() << "a small disk takes the right to mount";
        machine.addSmallDisk("Backups", 12 << 20);
    }
    // Runs before the members are destroyed, so the mount is gone when the machine goes.
    // MNT_DETACH works even while something in it is still in use. After a skip there is nothing
    // to unmount, and the result isn't looked at.
    ~BackupsFromASmallDisk() override { ::umount2(root.c_str(), MNT_DETACH); }

    PracticeMachine machine;
    // Declared after the machine, and so read when the machine has been set up.
    const std::string root = machine::root();
};

TEST_F(BackupsFromASmallDisk, LeaveTheReserveAndGoOnWithoutSnapshots)
{
    for (char letter = 'a'; letter < 'f'; ++letter) {
        machine.write("mail", std::string(1 << 20, letter));
        const PracticeBackup backup = machine.backUp();
        // The newest snapshot is less than a minute older than the backup, so it was made for this
        // one and isn't left from the round before.
        EXPECT_LT(backup.date - machine.localSnapshots().back().created, 60) << "older ones make room";
        EXPECT_TRUE(userReserve(root).fitsIn(freeSpace(root)));
    }
    for (char letter = 'a'; letter < 'f'; ++letter) {
        // As large as the whole file system, so a snapshot of it can't fit.
        machine.write("mail", std::string(4 << 20, letter));
        const auto expectNoCopyBegun = [](const std::string& phase, const CopyProgress& progress) {
            // Items counted in this phase mean that a snapshot is being copied. That it won't fit
            // has to be seen beforehand, not after filling the disk.
            EXPECT_FALSE(phase == phase::preparing && progress.items > 0);
        };
        // Compared inside EXPECT_TRUE, so a failure doesn't print two texts of 4 MiB.
        EXPECT_TRUE(machine.backUp({.onStep = expectNoCopyBegun}).read("mail") == machine.read("mail"));
    }
}

TEST_F(BackupsFromASmallDisk, AreMadeWhenThatDiskIsFull)
{
    machine.write("a", "a");
    const Descriptor filler(::open(paths::append(root, "filler").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
    // Writes until the disk takes no more. The loop has no other work, so its body is empty.
    for (const std::string block(4096, 'x'); ::write(filler.get(), block.data(), block.size()) > 0;) {
    }
    EXPECT_EQ(machine.backUp().read("a"), "a");
    // Though the disk is full, it must still be known that a backup was made just now, or the next
    // one would be due at once.
    machine.backUp({.at = Time::now()});
    EXPECT_FALSE(isBackupDue());
}

TEST_F(Backups, SurviveADeathAtAnyMoment)
{
    for (int file = 0; file < 20; ++file)
        machine.write(concat("Folder/", file), std::string(1000, static_cast<char>('a' + file)));
    const PracticeBackup first = machine.backUp();
    const std::vector<std::string> tree = described(first.home);
    // 20 rounds, with deaths at steps 1, 5, 9 and so on up to 77. The changed file is one of five
    // in turn, as step % 20 gives 1, 5, 9, 13 or 17.
    for (int step = 1; step < 80; step += 4) {
        machine.write(concat("Folder/", step % 20), concat("step ", step));
        const pid_t child = ::fork();
        if (child == 0)
            dieAtStep(step, first.date + 3600 * step);
        int status = 0;
        ASSERT_EQ(::waitpid(child, &status, 0), child);
        // Either the kill came, or the backup had fewer steps and finished. Any other end is a
        // failure in the child.
        ASSERT_TRUE(WIFSIGNALED(status) || WEXITSTATUS(status) == 0);
        // The dead process had no chance to say that it ended, so that has to be found out in
        // another way.
        EXPECT_FALSE(BackupStatus::isRunning());
        ASSERT_EQ(described(first.home), tree) << "killed at step " << step;
        // Whatever counts as a backup must have all 20 files. One that was cut short may not be
        // listed.
        for (const PracticeBackup& backup : machine.backups("Backups"))
            EXPECT_EQ(files::contents(backup.path("Folder")).size(), 20u);
    }
    // 100 hours lie after the last child's 77, so this is the newest. It also has to clear away
    // what the killed ones left on the disk.
    const PracticeBackup last = machine.backUp({.at = first.date + 3600 * 100});
    EXPECT_EQ(described(last.home), described(machine.home()));
    EXPECT_THAT(files::contents(machine.diskFolder("Backups")), ElementsAre(".timemachine"));
    // The list of dates kept for the destination may not differ from what is on the disk, even if
    // a death fell between writing the two.
    EXPECT_EQ(machine.destination("Backups").backups.size(), machine.backups("Backups").size());
}

TEST_F(Backups, EndWhenTheDiskIsPulledAway)
{
    for (int file = 0; file < 600; ++file)
        machine.write(concat("Folder/", file), "x");
    const PracticeBackup first = machine.backUp();
    EXPECT_THROW(machine.backUp({.onStep =
                                     [&, isPulled = false](const std::string& phase, const CopyProgress&) mutable {
                                         if (phase == phase::copying && !isPulled) {
                                             isPulled = true;
                                             machine.detach("Backups");
                                         }
                                     }}),
        BackupError);
    EXPECT_EQ(machine.destination("Backups").backups.size(), 1u);
    // The attempt is counted although no backup came of it.
    EXPECT_EQ(machine.destination("Backups").attempts.size(), 2u);

    machine.attach("Backups");
    EXPECT_EQ(described(machine.backUp().home), described(machine.home()));
    EXPECT_THAT(files::contents(machine.diskFolder("Backups")), ElementsAre(".timemachine"));
    EXPECT_EQ(first.read("Folder/0"), "x");
}

TEST_F(Backups, AreNotedThoughTheirShareSeemedDetachedMeanwhile)
{
    machine.write("a", "a");
    machine.makeFolder("../share");
    const Destination share = addDestination(machine.path("../share"));
    const auto detach = [&](const std::string& phase, const CopyProgress&) {
        // The copy is complete by now. That the volume seems to be gone at this last step may not
        // keep the backup from being noted.
        if (phase == phase::finishing)
            disks::detach(share.volumeUUID);
    };
    machine.backUp({.to = share.id, .onStep = detach});
    EXPECT_EQ(machine.destination(share.id).backups.size(), 1u);
}

TEST_F(Backups, FailWhenTheirSnapshotIsDamaged)
{
    machine.write("a", "a");
    machine.write("b", "b");
    const auto damage = [&](const std::string& phase, const CopyProgress& progress) {
        // Removes the home folder from the snapshot after the first of two files. The copy is read
        // from there, so the second is missing. That must fail, not pass for a file that was
        // deleted.
        if (phase == phase::copying && progress.copiedFiles == 1)
            files::remove(machine.localSnapshots().back().tree + machine.home());
    };
    EXPECT_THROW(machine.backUp({.onStep = damage}), BackupError);
    EXPECT_THAT(machine.backups("Backups"), IsEmpty());
}

TEST_F(Backups, StopWhenAsked)
{
    machine.write("a", "a");
    EXPECT_THROW(machine.backUp({.onStep =
                                     [&](const std::string& phase, const CopyProgress&) {
                                         if (phase == phase::copying)
                                             machine.tmutil({"stopbackup"});
                                     }}),
        BackupError);
    EXPECT_THAT(machine.backups("Backups"), IsEmpty());
    // The request was meant for the one backup and may not stop the next.
    EXPECT_EQ(machine.backUp().read("a"), "a");
}

TEST_F(Backups, SayThatTheyLackedMemory)
{
    // Takes whatever arguments come and throws in the first step. The backup has to turn it into
    // its own kind of error and still manage to write the report.
    EXPECT_THROW(machine.backUp({.onStep = [](const auto&...) { throw std::bad_alloc(); }}), BackupError);
    EXPECT_THAT(BackupReport::latest()->failure, HasSubstr("memory"));
}

TEST_F(Backups, NameAFileThatNeverHeldStill)
{
    machine.write("steady", "text");
    machine.write("database", std::string(8 << 20, 'a'));
    const Descriptor steady(::open(machine.path("steady").c_str(), O_RDONLY | O_CLOEXEC));
    const Descriptor clone(::open((machine.folder() + "/clone").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
    // Where a clone works, the snapshot gets the file in a single step, and a write in between
    // can't tear it.
    if (::ioctl(clone.get(), FICLONE, steady.get()) == 0)
        GTEST_SKIP() << "this file system copies a file in one step";
    const PracticeBackup backup = machine.backUp({.onStep = [&](const std::string& phase, const CopyProgress&) {
        // Only while the snapshot is being made are the live files read.
        if (phase != phase::preparing)
            return;
        const Descriptor file(::open(machine.path("database").c_str(), O_WRONLY | O_CLOEXEC));
        // The byte is the same each time, but each write gives the file a new date, and that shows
        // that it changed during the copy.
        EXPECT_EQ(::pwrite(file.get(), "b", 1, 0), 1);
        ::usleep(20'000); // longer than the file system's clock stands still
    }});
    EXPECT_TRUE(backup.has("database"));
    EXPECT_THAT(BackupReport::latest()->torn, ElementsAre(machine.path("database")));
    EXPECT_THAT(machine.tmutil({"status"}).output, HasSubstr("torn"));
    // Nobody writes any more, so the file can be copied whole and the report has nothing to say.
    machine.backUp();
    EXPECT_THAT(BackupReport::latest()->lines(), IsEmpty());
}

/// A file that is rewritten all the time: the backup goes on, and the next one has what it became.
TEST_F(Backups, CopyFilesThatChangeMeanwhile)
{
    std::atomic<bool> ends = false;
    std::thread writer([&] {
        // The letter changes with each round, so a copy mixed from two versions would differ from
        // both.
        for (char letter = 'a'; !ends; letter = letter == 'z' ? 'a' : static_cast<char>(letter + 1))
            machine.write("busy", std::string(200'000, letter));
    });
    for (int count = 0; count < 5; ++count)
        machine.backUp();
    ends = true;
    // The writer has to be finished before the comparison, or the live file could change between
    // the backup and the look at it.
    writer.join();
    EXPECT_EQ(described(machine.backUp().home), described(machine.home()));
    EXPECT_THAT(BackupReport::latest()->lines(), IsEmpty());
}

} // namespace
