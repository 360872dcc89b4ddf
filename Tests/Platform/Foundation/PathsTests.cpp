/*
 * Checks the functions that take paths apart, join them and compare them. Apart from the expansion
 * of tildes, the expected results are purely textual: the paths need not exist.
 */
#include "Platform/Foundation/Paths.h"

#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>

using namespace platform;

TEST(PathsTest, ComponentsOfAPath)
{
    struct Case {
        const char *path, *name, *parent, *extension, *withoutExtension;
    };
    // A leading dot starts a name and not an extension, so ".profile" has none. A final dot gives
    // an empty extension and leaves the path as it was, double slash included, whereas "/a/b.d/"
    // loses its last slash along with ".d".
    const Case cases[] = {
        {"/a/b.tar.gz", "b.tar.gz", "/a", "gz", "/a/b.tar"},
        {"/a/b.d/", "b.d", "/a", "d", "/a/b"},
        {"/a", "a", "/", "", "/a"},
        {"/", "/", "/", "", "/"},
        {"a", "a", "", "", "a"},
        {"", "", "", "", ""},
        {"/x.y/.profile", ".profile", "/x.y", "", "/x.y/.profile"},
        {"/a//b.", "b.", "/a", "", "/a//b."},
    };
    for (const Case& expected : cases) {
        SCOPED_TRACE(expected.path);
        EXPECT_EQ(paths::lastComponent(expected.path), expected.name);
        EXPECT_EQ(paths::parent(expected.path), expected.parent);
        EXPECT_EQ(paths::extension(expected.path), expected.extension);
        EXPECT_EQ(paths::withoutExtension(expected.path), expected.withoutExtension);
    }
}

TEST(PathsTest, JoinedAndStandardized)
{
    EXPECT_EQ(paths::append("/a/", "/b"), "/a/b");
    EXPECT_EQ(paths::append("/", "b"), "/b");
    EXPECT_EQ(paths::append("", "b"), "b");
    EXPECT_EQ(paths::append("/a", ""), "/a");
    EXPECT_EQ(paths::standardized("/a/./b//../c/"), "/a/c");
    EXPECT_EQ(paths::standardized("/../.."), "/");
    // A relative path may climb above its start, so one ".." remains here; above the root, as in
    // the line before, there is nothing to climb to.
    EXPECT_EQ(paths::standardized("a/../../b"), "../b");
    EXPECT_EQ(paths::standardized("a/.."), ".");
}

TEST(PathsTest, InsideMeansWholeComponents)
{
    EXPECT_TRUE(paths::isInside("/a/b", "/a/"));
    EXPECT_TRUE(paths::isInside("/a", "/a"));
    EXPECT_TRUE(paths::isInside("/a", "/"));
    EXPECT_FALSE(paths::isInside("/ab", "/a"));
    EXPECT_FALSE(paths::isInside("/", "/a"));
}

TEST(PathsTest, TildesStandForHomeFolders)
{
    const TestVariable home("HOME", "/homes/me");
    EXPECT_EQ(paths::expandingTilde("~/x"), "/homes/me/x");
    EXPECT_EQ(paths::expandingTilde("~"), "/homes/me");
    EXPECT_EQ(paths::expandingTilde("~root/x"), "/root/x");
    // An unknown user's tilde stays as text.
    EXPECT_EQ(paths::expandingTilde("~nobody-of-that-name/x"), "~nobody-of-that-name/x");
    EXPECT_EQ(paths::expandingTilde("/a/~"), "/a/~");
}
