/*
 * Checks paths in two ways: normalize(), ancestors() and isDescendant() are given paths that need
 * not exist, while realPath() gets a real symbolic link.
 */
#include "Sources/Base/JournalPath.h"

#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <utility>
#include <vector>

using namespace corvane;

namespace {

TEST(JournalPath, HasOneFormForEachItem)
{
    // The prefix goes once, and only if a slash follows it. Inner double slashes, dots and odd
    // bytes stay.
    const std::pair<const char*, const char*> cases[] = {
        {"/System/Volumes/Data/Users/ann/", "/Users/ann"},
        {"/System/Volumes/Data/", "/"},
        {"/System/Volumes/Data", "/System/Volumes/Data"},
        {"/System/Volumes/DataX/y", "/System/Volumes/DataX/y"},
        {"/System/Volumes/Data/System/Volumes/Data/x", "/System/Volumes/Data/x"},
        {"///", "/"},
        {"", ""},
        {"a/b/", "a/b"},
        {"/a//b/../\xFF", "/a//b/../\xFF"},
    };
    for (const auto& [path, normal] : cases)
        EXPECT_EQ(JournalPath::normalize(path), normal) << path;
}

TEST(JournalPath, NamesTheFoldersAbove)
{
    using Paths = std::vector<std::string>;
    // The nearest folder comes first and the root is left out. Nothing is normalized before: /a/b/
    // counts as lying inside /a/b.
    const std::pair<const char*, Paths> cases[] = {
        {"/a/b/c", {"/a/b", "/a"}}, {"/a/b/", {"/a/b", "/a"}}, {"a/b", {"a"}}, {"/a", {}}, {"/", {}}, {"", {}}};
    for (const auto& [path, folders] : cases)
        EXPECT_EQ(JournalPath::ancestors(path), folders) << path;

    EXPECT_TRUE(JournalPath::isDescendant("/a/b", "/a"));
    EXPECT_TRUE(JournalPath::isDescendant("/a", "/a"));
    EXPECT_TRUE(JournalPath::isDescendant("/a", "/"));
    // Whole names are compared, so /ab isn't below /a.
    EXPECT_FALSE(JournalPath::isDescendant("/ab", "/a"));
    EXPECT_FALSE(JournalPath::isDescendant("/a", "/a/"));
}

TEST(JournalPath, ResolvesWhatExists)
{
    const TestFolder folder;
    platform::files::createFolders(folder / "target");
    std::filesystem::create_symlink("target", folder / "link");
    EXPECT_EQ(JournalPath::realPath(folder / "./link/"), folder / "target");
    // What doesn't exist isn't resolved: link stays, and only the last slash goes.
    EXPECT_EQ(JournalPath::realPath(folder / "link/gone/"), folder / "link/gone");
}

} // namespace
