/*
 * Reads real folders through the live backup tree and checks its listings, its errors and its
 * comparison of two backups. The fixture builds a small tree with a folder, a link, a pipe and a
 * name that isn't UTF-8, and opens it with a mount check that tests can switch off. Errors are
 * caught by failure() and compared as values, so a folder without access, a missing one and a
 * vanished backup are told apart. Hard links stand for files that two backups share.
 */
#include "Sources/Scan/LiveBackupTree.h"
#include "Tests/Support/TestFolder.h"

#include <fcntl.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <sys/fsuid.h>
#include <sys/stat.h>

using namespace corvane;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
namespace files = platform::files;
using Kind = ScanItem::Kind;

namespace {

// Names have to come through as raw bytes. Both escapes end where they should only because "n" and
// "." are no hex digits.
const std::string oddName = "M\xFCnze\xC3.txt"; // not UTF-8

/// This thread has the rights of a user who owns nothing.
class AsNobody {
public:
    // On Linux setfsuid changes file access for the calling thread alone and returns the previous
    // ID, which the destructor puts back. Tests run as root need this, as root may read a folder
    // whatever its mode.
    AsNobody() : user_(::setfsuid(65534)) {}
    ~AsNobody() { ::setfsuid(static_cast<uid_t>(user_)); }
    AsNobody(const AsNobody&) = delete;
    AsNobody& operator=(const AsNobody&) = delete;

private:
    int user_;
};

class LiveTree : public testing::Test {
protected:
    // The root is opened to other users, so that AsNobody is stopped by the folder under test and
    // not before it. The tree was opened while the folder was still empty, and has to see what is
    // added here.
    LiveTree()
    {
        ::chmod(folder.path().c_str(), 0755);
        write("a/deep/file.txt", "one");
        write("a/" + oddName, "three");
        files::createFolders(folder / "empty");
        std::filesystem::create_symlink("a", folder / "link");
        ::mkfifo((folder / "a/pipe").c_str(), 0644);
    }

    void write(const std::string& path, std::string_view contents) const
    {
        files::createFolders(platform::paths::parent(folder / path));
        files::writeQuickly(folder / path, contents);
    }

    std::shared_ptr<const LiveBackupTree> open(const std::string& root) const
    {
        // Asks the fixture's flag anew each time, so a test can unmount the backup after opening
        // it. The fixture must outlive the tree's use.
        return LiveBackupTree::open(root, [this] { return isMounted; });
    }

    static std::vector<std::pair<std::string, Kind>> names(const std::vector<ScanItem>& items)
    {
        std::vector<std::pair<std::string, Kind>> names;
        for (const ScanItem& item : items)
            names.emplace_back(item.name, item.kind);
        return names;
    }

    /// What the tree says when it fails.
    static std::optional<BackupTreeError> failure(const std::function<void()>& work)
    {
        try {
            work();
        } catch (const BackupTreeError& error) {
            return error;
        }
        return std::nullopt;
    }

    TestFolder folder;
    bool isMounted = true;
    // Declared last, since opening it needs the folder and the flag.
    std::shared_ptr<const LiveBackupTree> tree = open(folder.path());
};

TEST_F(LiveTree, ListsWhatIsThere)
{
    EXPECT_THAT(names(tree->list("/")), UnorderedElementsAre(std::pair("a", Kind::directory),
                                            std::pair("empty", Kind::directory), std::pair("link", Kind::symlink)));
    // The data volume's prefix stands for the root of the backup, and a slash at the end makes no
    // difference.
    EXPECT_THAT(names(tree->list("/System/Volumes/Data/a/")),
        UnorderedElementsAre(
            std::pair("deep", Kind::directory), std::pair(oddName, Kind::file), std::pair("pipe", Kind::other)));
    EXPECT_THAT(tree->list("/empty"), IsEmpty());

    const std::vector<ScanItem> items = tree->list("/a/deep");
    const platform::FileInfo info = files::info(folder / "a/deep/file.txt").value();
    EXPECT_THAT(items, ElementsAre(ScanItem{"file.txt", Kind::file, info.inode, 3, info.modifiedNanoseconds, false}));
    EXPECT_EQ(tree->item("/a/deep/file.txt"), items[0]);
    EXPECT_EQ(tree->item("/a/" + oddName)->size, 5);
    EXPECT_EQ(tree->item("/")->name, platform::paths::lastComponent(folder.path()));
    EXPECT_EQ(tree->item("/a/nothing"), std::nullopt);
    EXPECT_EQ(tree->item("/nothing/at/all"), std::nullopt);
}

TEST_F(LiveTree, KeepsTimesThatNoNumberHolds)
{
    // In nanoseconds this is 1.5e19, beyond the 9.2e18 that a signed 64-bit number holds, so the
    // time is capped and doesn't wrap around.
    const timespec farAway{15'000'000'000, 0}; // in 2445
    const timespec times[] = {farAway, farAway};
    ASSERT_EQ(::utimensat(AT_FDCWD, (folder / "a/deep/file.txt").c_str(), times, 0), 0);
    EXPECT_EQ(tree->item("/a/deep/file.txt")->mtimeNS, INT64_MAX);
}

TEST_F(LiveTree, ReadsFoldersBeyondTheLongestPath)
{
    // Built from the inside out, and taken apart again, since no call takes the whole path.
    const std::string name(250, 'd');
    std::string path;
    // Each round puts the tree so far into one more folder. Twenty levels of 251 characters make
    // 5,020, more than the 4,096 that Linux takes in one path.
    for (int level = 0; level < 20; ++level) {
        files::createFolders(folder / "outer");
        files::move(folder / "a", folder / "outer" + "/" + name);
        files::move(folder / "outer", folder / "a");
        path += "/" + name;
    }
    EXPECT_THAT(names(tree->list("/a" + path + "/deep")), ElementsAre(std::pair("file.txt", Kind::file)));
    EXPECT_EQ(tree->item("/a" + path + "/deep/file.txt").value().size, 3);
    EXPECT_EQ(tree->item("/a" + path + "/none/file.txt"), std::nullopt);
    // Splits the chain after ten levels, or 2,510 characters, so that both parts are short enough
    // to be removed by ordinary calls.
    files::move(folder / "a" + path.substr(0, path.size() / 2), folder / "half");
}

TEST_F(LiveTree, FollowsNoLink)
{
    EXPECT_EQ(tree->item("/link")->kind, Kind::symlink);
    // Behind a link an item simply doesn't exist, while listing there is an error.
    EXPECT_EQ(tree->item("/link/deep"), std::nullopt);
    for (const char* path : {"/link", "/link/deep"})
        EXPECT_EQ(failure([&] { tree->list(path); }), BackupTreeError::unreadable(path, ENOTDIR));
    EXPECT_EQ(open(folder / "link"), nullptr);
    // A slash at the end would normally make the system follow the link, so this needs a check of
    // its own.
    EXPECT_EQ(open(folder / "link/"), nullptr);
    EXPECT_EQ(open(folder / "a/deep/file.txt"), nullptr);
    EXPECT_EQ(open(folder / "a/")->root(), folder / "a");
}

TEST_F(LiveTree, TellsAnUnreadableFolderFromAMissingBackup)
{
    ::chmod((folder / "a").c_str(), 0);
    {
        // Ends with the block, because removing the folder below needs the former rights again.
        const AsNobody nobody;
        EXPECT_EQ(failure([&] { tree->list("/a"); }), BackupTreeError::unreadable("/a", EACCES));
        EXPECT_EQ(failure([&] { tree->item("/a/deep"); }), BackupTreeError::unreadable("/a/deep", EACCES));
        EXPECT_EQ(tree->list("/").size(), 3u);
    }
    EXPECT_STREQ(failure([&] { tree->list("/no"); })->what(), "/no: No such file or directory");

    isMounted = false;
    // Once the mount is gone, a missing path proves nothing about the backup, so even item() fails
    // where it would otherwise answer with nothing.
    EXPECT_EQ(failure([&] { tree->list("/no"); }), BackupTreeError::gone());
    EXPECT_EQ(failure([&] { tree->item("/no"); }), BackupTreeError::gone());
    EXPECT_STREQ(BackupTreeError::gone().what(), "the backup is no longer mounted");
    isMounted = true;
    files::remove(folder.path());
    // The flag says mounted here, so the tree must also notice by itself that its root has
    // vanished.
    EXPECT_FALSE(tree->isStillMounted());
    EXPECT_EQ(failure([&] { tree->item("/"); }), BackupTreeError::gone());
}

TEST_F(LiveTree, AsksNowAndThenWhetherToGoOn)
{
    int asked = 0;
    // Answers false at each call in this test, and false lets the listing continue; the last check
    // shows that true interrupts it. The first question comes at 254 files, which are 256
    // directory entries with "." and "..", so a smaller folder could not be interrupted there.
    const auto goesOn = [&] { return ++asked == 0; };
    for (int index = 0; index < 253; ++index)
        write("many/" + std::to_string(index), "");
    EXPECT_EQ(tree->listInterruptible("/many", goesOn).size(), 253u);
    EXPECT_EQ(asked, 0);
    write("many/253", "");
    EXPECT_EQ(tree->listInterruptible("/many", goesOn).size(), 254u);
    EXPECT_EQ(asked, 1);
    EXPECT_THROW(tree->listInterruptible("/many", [] { return true; }), ListingInterrupted);
}

TEST_F(LiveTree, LeavesOutFilesThatTwoBackupsShare)
{
    const auto link = [&](const char* from, const char* to) {
        std::filesystem::create_hard_link(folder / from, folder / to);
    };
    for (const char* file : {"old/same", "old/swapped 1", "old/swapped 2", "old/renamed", "old/changed"})
        write(file, "one");
    files::createFolders(folder / "new");
    // Only an entry with the same name and the same inode on both sides is left out. The swapped
    // files have equal names, sizes and contents but other inodes, so they are reported, and a
    // renamed file shows up on each side under its own name.
    link("old/same", "new/same");
    link("old/swapped 1", "new/swapped 2");
    link("old/swapped 2", "new/swapped 1");
    link("old/renamed", "new/other name");
    write("new/changed", "two");

    const auto older = open(folder / "old");
    const auto newer = open(folder / "new");
    BackupTree::Comparison both = newer->compare("/", *older, nullptr);
    EXPECT_EQ(both.listed, 10);
    EXPECT_THAT(
        names(both.here), UnorderedElementsAre(std::pair("swapped 1", Kind::file), std::pair("swapped 2", Kind::file),
                              std::pair("other name", Kind::file), std::pair("changed", Kind::file)));
    EXPECT_THAT(
        names(both.there), UnorderedElementsAre(std::pair("swapped 1", Kind::file), std::pair("swapped 2", Kind::file),
                               std::pair("renamed", Kind::file), std::pair("changed", Kind::file)));
    EXPECT_THROW(newer->compare("/no", *older, nullptr), BackupTreeError);
}

} // namespace
