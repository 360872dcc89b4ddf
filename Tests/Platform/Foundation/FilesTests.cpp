/*
 * Exercises file reading, atomic replacement, folders, identities, attributes and flags on a real
 * file system. Expected failures are compared as errno numbers, which errorOf draws out of a
 * thrown SystemError. The tests change one item step by step, so later expectations in a test rest
 * on the state that its earlier lines left behind.
 */
#include "Platform/Foundation/Files.h"

#include "Tests/Support/TestFolder.h"

#include <cerrno>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace platform;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

// Gives 0 for an action that returns and the error's number for one that throws SystemError. An
// exception of another type passes through and fails the test.
template <class Action>
int errorOf(const Action& action)
{
    try {
        action();
    } catch (const SystemError& error) {
        return error.number();
    }
    return 0;
}

struct FilesTest : testing::Test {
    TestFolder folder;
    // Has to stay below folder: members are initialized in the order of their declaration, and
    // this one's value is built from folder.
    TestVariable support{"XDG_DATA_HOME", folder / "support"};
};

} // namespace

TEST_F(FilesTest, ReadsWhatWasWritten)
{
    // The explicit length of 4 keeps the zero byte; without it the literal would end after "a".
    // The file is 200,004 bytes long, far beyond the limit of 1000 used below.
    const std::string bytes = std::string("a\0b\xff", 4) + std::string(200'000, 'x');
    files::writeAtomically(folder / "file", bytes, 0600);
    EXPECT_EQ(files::read(folder / "file"), bytes);
    EXPECT_EQ(files::info(folder / "file")->mode, 0600u);
    EXPECT_EQ(errorOf([&] { files::read(folder / "file", 1000); }), EFBIG);
    EXPECT_EQ(errorOf([&] { files::read(folder / "none"); }), ENOENT);
    EXPECT_FALSE(files::read("/proc/self/status").empty()); // says that it has no size
}

TEST_F(FilesTest, ReplacingKeepsPermissionsAndLinksAndLeavesNoRest)
{
    files::writeAtomically(folder / "file", "old", 0640);
    ASSERT_EQ(::symlink("file", (folder / "link").c_str()), 0);
    // Writing goes through the link to its target. The target keeps its own 0640, since the mode
    // passed here matters only for a file that is new.
    files::writeAtomically(folder / "link", "new", 0600);
    EXPECT_EQ(files::read(folder / "file"), "new");
    EXPECT_EQ(files::info(folder / "file")->mode, 0640u);
    EXPECT_EQ(files::linkTarget(folder / "link"), "file");

    // A folder with something in it cannot be replaced by a file. The listing after the failure
    // shows that no temporary file stays behind.
    files::createFolders(folder / "taken/by");
    EXPECT_NE(errorOf([&] { files::writeAtomically(folder / "taken", "x"); }), 0);
    EXPECT_THAT(files::contents(folder.path()), UnorderedElementsAre("file", "link", "taken"));
}

TEST_F(FilesTest, FoldersAreMadeAndRemovedWhole)
{
    files::createFolders(folder / "a/b/c", 0700);
    files::createFolders(folder / "a/b/c");
    EXPECT_EQ(files::info(folder / "a")->mode, 0700u);
    files::writeAtomically(folder / "file", "kept");
    EXPECT_EQ(errorOf([&] { files::createFolders(folder / "file"); }), EEXIST);
    EXPECT_EQ(errorOf([&] { files::createFolders(folder / "file/x"); }), ENOTDIR);

    // The link lies in the tree to be removed but points outside it, so a removal that followed
    // links would destroy "file". The second removal shows that a missing item is no error.
    ASSERT_EQ(::symlink((folder / "file").c_str(), (folder / "a/b/link").c_str()), 0);
    files::remove(folder / "a");
    files::remove(folder / "a");
    EXPECT_THAT(files::contents(folder.path()), ElementsAre("file"));
}

TEST_F(FilesTest, AnIdentityFollowsItsItemAndIsNotUsedAgain)
{
    files::writeAtomically(folder / "a", "");
    const auto identity = files::identity(folder / "a");
    ASSERT_TRUE(identity);
    files::move(folder / "a", folder / "b");
    EXPECT_EQ(files::identity(folder / "b"), identity);
    EXPECT_EQ(files::identity(folder / "a"), std::nullopt);

    // A new folder can get the inode number of the one just removed, so an identity has to rest on
    // more than that number.
    for (int round = 0; round < 100; ++round) { // inodes come back at once
        files::remove(folder / "b");
        ASSERT_EQ(::mkdir((folder / "b").c_str(), 0700), 0);
        EXPECT_NE(files::identity(folder / "b"), identity);
    }
}

TEST_F(FilesTest, AttributesAndFlagsWorkOnEveryKindOfItem)
{
    files::writeAtomically(folder / "file", "");
    files::createFolders(folder / "folder");
    ASSERT_EQ(::symlink("file", (folder / "link").c_str()), 0);
    ASSERT_EQ(::mkfifo((folder / "pipe").c_str(), 0600), 0);
    for (const char* name : {"file", "folder", "link", "pipe"}) {
        SCOPED_TRACE(name);
        const std::string item = folder / name;
        int error = 0;
        EXPECT_EQ(files::attribute(item, "com.apple.x", &error), std::nullopt);
        EXPECT_EQ(error, ENODATA);
        EXPECT_THAT(files::attributeNames(item), IsEmpty());
        EXPECT_EQ(errorOf([&] { files::removeAttribute(item, "com.apple.x"); }), ENODATA);

        const std::string value = std::string("\0v", 2) + std::string(1000, 'x');
        files::setAttribute(item, "com.apple.x", value);
        // The slash and the percent sign have to come back unchanged in the list of names, and an
        // empty value still counts as an attribute.
        files::setAttribute(item, "a/b%2", "");
        files::setFlags(item, files::hiddenFlag | files::datalessFlag);
        EXPECT_EQ(files::attribute(item, "com.apple.x"), value);
        EXPECT_THAT(files::attributeNames(item), UnorderedElementsAre("com.apple.x", "a/b%2"));
        // The value is both flags joined by a bitwise or. The list of names above does not grow
        // when flags are set.
        EXPECT_EQ(files::flags(item), 0x40008000u);

        files::removeAttribute(item, "a/b%2");
        files::setFlags(item, 0);
        files::setFlags(item, 0);
        EXPECT_THAT(files::attributeNames(item), ElementsAre("com.apple.x"));
        EXPECT_EQ(files::flags(item), 0u);
    }
    EXPECT_EQ(files::attribute(folder / "file", "com.apple.x")->size(), 1002u);
    // A missing item is told apart from a missing attribute by the error: ENOENT here, ENODATA
    // above.
    int error = 0;
    EXPECT_EQ(files::attribute(folder / "none", "com.apple.x", &error), std::nullopt);
    EXPECT_EQ(error, ENOENT);
}
