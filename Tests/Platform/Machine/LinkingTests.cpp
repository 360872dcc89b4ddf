#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/Exclusions.h"
#include "Platform/Machine/TreeCopy.h"

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>
#include <utility>

/// What a backup links to earlier copies, and what it copies.
namespace {

/// A file system that numbers its files anew at each mount, as FUSE does. Here a file's number is the sum of its name,
/// if that is a number, and `shift`.
std::atomic<bool> numbersAnew = false;
std::atomic<int> shift = 0;

/// A share whose server maps all users to one, so that every copy there belongs to somebody else.
std::atomic<bool> belongsToOthers = false;

} // namespace

/// Takes the place of the C library's function in this program.
extern "C" int name_to_handle_at(int folder, const char* name, file_handle* handle, int* mount, int flags) noexcept
{
    using Function = int (*)(int, const char*, file_handle*, int*, int);
    static const auto original = reinterpret_cast<Function>(::dlsym(RTLD_NEXT, "name_to_handle_at"));
    if (!numbersAnew)
        return original(folder, name, handle, mount, flags);
    const char* const slash = std::strrchr(name, '/');
    std::int64_t number = 0;
    if (flags == 0 || !platform::parseNumber(slash ? slash + 1 : name, number)) {
        errno = EOPNOTSUPP;
        return -1;
    }
    number = (number + shift) % 8;
    handle->handle_type = 7;
    handle->handle_bytes = sizeof number;
    std::memcpy(handle->f_handle, &number, sizeof number);
    return 0;
}

/// Also in the place of the C library's function: refuses what the kernel (fs.protected_hardlinks) refuses for somebody
/// else's files.
extern "C" int linkat(int from, const char* name, int to, const char* link, int flags) noexcept
{
    using Function = int (*)(int, const char*, int, const char*, int);
    static const auto original = reinterpret_cast<Function>(::dlsym(RTLD_NEXT, "linkat"));
    struct stat file;
    if (belongsToOthers && ::fstatat(from, name, &file, AT_SYMLINK_NOFOLLOW) == 0 && S_ISREG(file.st_mode) &&
        (file.st_mode & 0600) != 0600) {
        errno = EPERM;
        return -1;
    }
    return original(from, name, to, link, flags);
}

using namespace platform;
using namespace platform::timemachine;

namespace {

const Time old{1'600'000'000};

FileInfo info(const std::string& path) { return files::info(path).value_or(FileInfo()); }

class Linking : public testing::Test {
protected:
    Linking() { machine.addDisk("Backups"); }
    ~Linking() override { numbersAnew = belongsToOthers = false; }

    void write(const std::string& file, const std::string& contents) const
    {
        machine.write(file, contents);
        machine.setModified(file, old);
    }

    PracticeMachine machine;
};

TEST_F(Linking, TrustsNoNumbersThatAreGivenOutAgain)
{
    numbersAnew = true;
    for (int file = 0; file < 8; ++file)
        write(concat("Scans/", file), concat("scan ", file));
    machine.backUp();
    for (const int login : {1, 2}) {
        shift = login;
        const PracticeBackup backup = machine.backUp();
        for (int file = 0; file < 8; ++file)
            EXPECT_EQ(backup.read(concat("Scans/", file)), concat("scan ", file));
        EXPECT_EQ(backup.progress.copiedFiles, 0);
    }
    machine.move("Scans/3", "Kept/3");
    EXPECT_EQ(machine.backUp().progress.copiedFiles, 0) << "a moved file is compared and linked";
    write("Kept/3", "SCAN 3");
    EXPECT_EQ(machine.backUp().read("Kept/3"), "SCAN 3");
}

TEST_F(Linking, LinksReadOnlyFilesThatBelongToSomebodyElse)
{
    write("objects/1", "read-only");
    ASSERT_EQ(::link(machine.path("objects/1").c_str(), machine.path("objects/2").c_str()), 0);
    ASSERT_EQ(::chmod(machine.path("objects/1").c_str(), 0440), 0);
    const PracticeBackup first = machine.backUp();
    belongsToOthers = true;
    const PracticeBackup second = machine.backUp();
    EXPECT_EQ(second.progress.copiedFiles, 0);
    EXPECT_EQ(info(second.path("objects/2")).inode, info(first.path("objects/1")).inode);
    EXPECT_EQ(info(second.path("objects/2")).mode, 0440);
}

/// The home folder comes back on another disk, under another user name, or some backups after it was emptied.
TEST_F(Linking, FindsFilesThatComeBack)
{
    const auto writeAll = [&] {
        write("Pictures/1", "picture");
        write("thesis", "text");
    };
    writeAll();
    const PracticeBackup full = machine.backUp();
    machine.remove("Pictures");
    machine.remove("thesis");
    machine.backUp();
    machine.backUp();
    writeAll();
    const PracticeBackup after = machine.backUp();
    EXPECT_EQ(info(after.path("Pictures/1")).inode, info(full.path("Pictures/1")).inode);
    EXPECT_EQ(after.progress.copiedFiles, 0);

    const std::string renamed = paths::append(paths::parent(machine.home()), "another name");
    files::createFolders(renamed);
    ::setenv("CORVANE_DATA_VOLUME", renamed.c_str(), 1);
    write(renamed + "/Pictures/1", "picture");
    write(renamed + "/thesis", "TEXT");
    EXPECT_EQ(machine.backUp().progress.copiedFiles, 1) << "the thesis has other contents";
    EXPECT_EQ(info(full.path("Pictures/1")).links, 3);

    const std::string moved = paths::append(machine.folder(), "media/large disk/ann");
    files::createFolders(moved);
    ::setenv("CORVANE_DATA_VOLUME", moved.c_str(), 1);
    write(moved + "/Pictures/1", "picture");
    EXPECT_EQ(machine.backUp().progress.copiedFiles, 0);
}

TEST_F(Linking, FollowsNoNoteOutOfTheEarlierCopy)
{
    write("Notes/1", "text");
    const PracticeBackup backup = machine.backUp();
    const std::string live = machine.path("Notes/1");
    files::remove(backup.path("Notes/1"));
    std::string note;
    for (std::size_t level = split(backup.folder + "/Data", '/').size(); level > 1; --level)
        note += "../";
    files::setAttribute(backup.folder + "/Data", "home-folder", note + machine.home().substr(1));
    ASSERT_TRUE(files::exists(concat(backup.folder, "/Data/", note, live)));
    machine.backUp();
    EXPECT_EQ(info(live).links, 1);
}

/// "chmod -R", or a tool that keeps the dates, changes files that then come back. There are enough of them for their
/// folder to be listed.
TEST_F(Linking, FindsFilesThatComeBackAndNeverChangedTheirDate)
{
    constexpr int count = 20;
    const auto writePictures = [&](const char* contents) {
        for (int picture = 0; picture < count; ++picture)
            write(concat("Pictures/", picture), contents);
    };
    const auto setMode = [&](mode_t mode) { ASSERT_EQ(::chmod(machine.path("script").c_str(), mode), 0); };
    writePictures("picture");
    write("script", "text");
    ASSERT_EQ(::link(machine.path("script").c_str(), machine.path("same script").c_str()), 0);
    setMode(0600);
    machine.backUp();
    writePictures("PICTURE");
    setMode(0700);
    EXPECT_EQ(machine.backUp().progress.copiedFiles, count + 1);
    machine.backUp();
    writePictures("picture");
    setMode(0600);
    const PracticeBackup after = machine.backUp();
    EXPECT_EQ(after.progress.copiedFiles, 0);
    EXPECT_EQ(after.read("Pictures/1"), "picture");
}

/// By then most copies that hold the older version are too old to hold the newer one.
TEST_F(Linking, FindsTheNewerVersionAfterTheOlderOneCameBack)
{
    write("letter", "older");
    machine.backUp();
    const Time date{static_cast<double>(Time::now().floorSeconds() + 1)};
    while (Time::now() < date)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    const auto writeNewer = [&] {
        machine.write("letter", "newer");
        machine.setModified("letter", date);
    };
    writeNewer();
    machine.backUp();
    write("letter", "older");
    EXPECT_EQ(machine.backUp().progress.copiedFiles, 0);
    writeNewer();
    EXPECT_EQ(machine.backUp().progress.copiedFiles, 0);
}

/// Otherwise a file that came back without an event would count as unchanged since the latest backup.
TEST_F(Linking, NotesThatAFileLinkedToAnOlderCopyDiffersFromTheLatest)
{
    const std::string disk = machine.diskFolder("Backups");
    TreeCopy copy{.source = machine.path("Notes"), .earlier = disk + "/latest", .furtherEarlier = {disk + "/older"}};
    const auto copyTo = [&](const char* name, const char* contents) {
        write("Notes/1", contents);
        copy.target = paths::append(disk, name);
        return copy.run();
    };
    copyTo("older", "first");
    copyTo("latest", "FIRST");
    const CopyResult result = copyTo("new", "first");
    EXPECT_EQ(result.progress.copiedFiles, 0);
    EXPECT_EQ(result.record[0].item.hasOtherContents, 1u);
}

/// An encrypted container may change every hour and keep its date. To compare it with the version in each backup would
/// take hours.
TEST_F(Linking, ComparesAFileWithTwoVersionsAtMost)
{
    for (const char* contents : {"one", "two", "six"}) {
        write("container", contents);
        machine.backUp();
    }
    write("container", "one");
    EXPECT_EQ(machine.backUp().progress.copiedFiles, 1);
}

TEST_F(Linking, CopiesAFileOnceMoreWhenItCanTakeNoFurtherLinks)
{
    write("a", "much linked");
    for (const char* name : {"b", "c", "d"})
        ASSERT_EQ(::link(machine.path("a").c_str(), machine.path(name).c_str()), 0);
    const PracticeBackup first = machine.backUp();
    const std::string links = paths::append(machine.diskFolder("Backups"), "links");
    files::createFolders(links);
    constexpr int limit = 65'000;
    for (int link = 0; ::link(first.path("a").c_str(), concat(links, "/", link).c_str()) == 0; ++link) {
        if (link > limit)
            GTEST_SKIP() << "a file system without such a limit";
    }
    ASSERT_EQ(errno, EMLINK);
    files::remove(links + "/0"); // room for one of the four

    EXPECT_EQ(machine.backUp().progress.copiedFiles, 1);
}

TEST_F(Linking, CanBeStoppedWhileALargeFileIsCompared)
{
    write("Machines/image", std::string(8 << 20, 'x'));
    TreeCopy copy{.source = machine.path("Machines"), .target = paths::append(machine.diskFolder("Backups"), "copy")};
    copy.run();
    copy.earlier = copy.target;
    int chances = 0;
    copy.measure({}, {}, [&] { ++chances; });
    EXPECT_GE(chances, 8);
}

TEST_F(Linking, TrustsNoComparisonOfAFileThatHasChangedSince)
{
    write("Notes/1", "first");
    const Exclusions exclusions(BackupPreferences::read());
    const std::string disk = machine.diskFolder("Backups");
    TreeCopy copy{.source = machine.path("Notes"), .target = disk + "/1", .exclusions = &exclusions};
    copy.run();
    copy.earlier = std::exchange(copy.target, disk + "/2");
    std::this_thread::sleep_for(std::chrono::milliseconds(50)); // a younger file's comparison isn't trusted anyway
    copy.measure({}, {}, [] {});
    write("Notes/1", "FIRST");
    copy.run();
    EXPECT_EQ(files::read(disk + "/2/1"), "FIRST");
}

class LinkingOnASmallDisk : public testing::Test {
protected:
    void SetUp() override
    {
        if (machine.addSmallDisk("Small", 4 << 20).empty())
            GTEST_SKIP() << "a small disk takes the right to mount";
    }

    PracticeMachine machine;
};

/// A file changes so that its size and date stay, and its copy can't fit.
TEST_F(LinkingOnASmallDisk, DeletesNothingForWhatCanNotFit)
{
    machine.write("container", std::string(5 << 19, 'x'));
    machine.setModified("container", old);
    for (char letter = 'a'; letter < 'f'; ++letter) {
        machine.write("draft", std::string(100'000, letter));
        machine.backUp();
    }
    const auto expectFailures = [&] {
        for (int attempt = 0; attempt < 2; ++attempt)
            EXPECT_THROW(machine.backUp(), BackupError);
        EXPECT_EQ(machine.backups("Small").size(), 5u);
    };
    files::setAttribute(machine.path("container"), "com.example.colour", "red");
    expectFailures();
    files::removeAttribute(machine.path("container"), "com.example.colour");
    machine.write("container", std::string(5 << 19, 'y'));
    machine.setModified("container", old);
    expectFailures();
}

} // namespace
