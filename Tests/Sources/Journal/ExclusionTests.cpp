/*
 * Tests two kinds of exclusion: SelfExclusion, which tells the journal's own files by their paths,
 * and BackupExclusion, which marks a store to be left out of backups. Both must cope with symbolic
 * links and with files that don't exist yet. The fixture points the data folder into a temporary
 * folder, so the product's default place lies there as well.
 */
#include "Platform/Foundation/Files.h"
#include "Sources/Journal/BackupExclusion.h"
#include "Sources/Journal/SelfExclusion.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <unistd.h>

using namespace corvane;
using testing::ElementsAre;
namespace files = platform::files;

namespace {

struct ExclusionTest : testing::Test {
    const TestFolder folder;
    const TestVariable support{"XDG_DATA_HOME", folder / "support"};
    // The product's folder under the redirected data folder; it isn't created here, and some tests
    // depend on that.
    const std::string product = folder / "support/Quillmere";

    std::string make(const std::string& path) const
    {
        files::createFolders(platform::paths::parent(path));
        files::writeAtomically(path, "");
        return path;
    }
};

TEST_F(ExclusionTest, AStoresOwnFilesAreKnownBeforeTheyExistAndThroughLinks)
{
    files::createFolders(folder / "real");
    ASSERT_EQ(::symlink("real", (folder / "link").c_str()), 0);
    // The exclusion is made for a path through the link, yet it holds the resolved one:
    // "real/store" is covered and "link/store" isn't. So paths must be resolved before they are
    // asked about.
    const SelfExclusion exclusion = SelfExclusion::forStore(folder / "link/store");
    for (const char* own : {"real/store", "real/store-wal", "real/store-shm", "real/store-journal",
             "real/store.recorder-lock", "real/store.index-lock", "real/backup-log.json", "support/Quillmere",
             "support/Quillmere/any/file", "support/Corvane/file", "support/Group Containers/group.app.quillmere/x"})
        EXPECT_TRUE(exclusion.covers(folder / own)) << own;
    // Names must match in full: neither "store2" nor "Quillmere2" is covered for beginning like an
    // own name, and a parent folder isn't covered for what it holds.
    for (const char* other : {"link/store", "real", "real/store2", "support/Quillmere2", "support", "support/other"})
        EXPECT_FALSE(exclusion.covers(folder / other)) << other;

    make(folder / "real/store");
    // Whether the store exists must make no difference to the exclusion.
    EXPECT_EQ(SelfExclusion::forStore(folder / "link/store"), exclusion);
}

TEST_F(ExclusionTest, TheApplicationsFoldersAreKnownBelowALinkBeforeTheyExist)
{
    files::createFolders(folder / "disk");
    // Here the data folder itself is the link, and the folders below it are missing, so the
    // existing part of the path has to be resolved and the rest appended.
    ASSERT_EQ(::symlink("disk", (folder / "support").c_str()), 0);
    const SelfExclusion exclusion = SelfExclusion::forStore(folder / "store");
    for (const char* own : {"Quillmere/a", "Corvane/a", "Group Containers/group.app.quillmere/widget-snapshot.json"})
        EXPECT_TRUE(exclusion.covers(folder / (std::string("disk/") + own))) << own;
}

TEST_F(ExclusionTest, TheRootFolderCoversNothing)
{
    // Files come first, then folders. Taken as a prefix, "/" would cover every path, so it is
    // passed over while "/own" still works.
    const SelfExclusion exclusion{{"/store"}, {"/", "/own"}};
    EXPECT_TRUE(exclusion.covers("/store"));
    EXPECT_TRUE(exclusion.covers("/own/a"));
    EXPECT_FALSE(exclusion.covers("/a"));
    EXPECT_FALSE(SelfExclusion().covers("/"));
}

TEST_F(ExclusionTest, TheDefaultStoresFolderStaysOutOfBackupsAsAWhole)
{
    const std::string store = make(product + "/change-index.sqlite");
    // In the product's folder the folder itself is the target, which takes in files that the store
    // creates later.
    EXPECT_THAT(BackupExclusion::targets(store), ElementsAre(product));
    EXPECT_FALSE(BackupExclusion::isExcluded(product));
    BackupExclusion::excludeStore(store);
    EXPECT_TRUE(BackupExclusion::isExcluded(product));
    // The mark sits on the folder, and isExcluded asks about the item alone, not about its
    // parents.
    EXPECT_FALSE(BackupExclusion::isExcluded(store));
}

TEST_F(ExclusionTest, AnotherStoreIsExcludedFileByFile)
{
    const std::string store = make(folder / "scratch/store");
    make(store + ".index-lock");
    make(store + "-wal");
    EXPECT_THAT(BackupExclusion::exclude(store), ElementsAre());
    EXPECT_TRUE(BackupExclusion::isExcluded(store + "-wal"));
    EXPECT_TRUE(BackupExclusion::isExcluded(store + ".index-lock"));
    // The folder may hold other things than the store, so it must stay unmarked.
    EXPECT_FALSE(BackupExclusion::isExcluded(folder / "scratch"));

    // Whatever a link in the product folder's place leads to stays in the backups.
    files::createFolders(folder / "support");
    ASSERT_EQ(::symlink((folder / "scratch").c_str(), product.c_str()), 0);
    // The targets are the resolved files in scratch, not the folder behind the link. Only existing
    // ones are listed, so there is no "-shm".
    EXPECT_THAT(
        BackupExclusion::targets(product + "/store"), ElementsAre(store, store + "-wal", store + ".index-lock"));
}

TEST_F(ExclusionTest, WhatCannotBeReadIsSaid)
{
    const std::string missing = folder / "missing";
    try {
        // A missing item must raise an error, as a plain false would read like "is in the
        // backups".
        BackupExclusion::isExcluded(missing);
        FAIL();
    } catch (const platform::SystemError& error) {
        EXPECT_EQ(error.what(), "reading the backup exclusion of " + missing + ": No such file or directory");
    }
}

} // namespace
