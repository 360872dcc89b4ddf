/*
 * Exercises the cache of copied versions in temporary folders: which copies make room for others,
 * when a session's folder is removed, and which links or foreign folders are not used. Moments are
 * passed in as arguments, so that ages can be tested without waiting. Mounts are a plain list that
 * the tests fill in, and unmounting just drops an entry from it.
 */
#include "Platform/Language/Settings.h"
#include "Sources/Versions/VersionCache.h"
#include "Tests/Support/TestFolder.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace corvane;
using namespace platform;

namespace {

struct NoMounts final : SnapshotMounting {
    std::vector<MountedSnapshot> mountedSnapshots() override { return mounted; }
    void mount(const std::string&, const std::string&, const std::string&) override {}
    void mount(const std::string&, const std::string&, const std::string&, double) override {}
    void unmount(const std::string& point) override
    {
        std::erase_if(mounted, [&](const MountedSnapshot& mount) { return mount.mountPoint == point; });
    }
    std::vector<MountedSnapshot> mounted;
};

// Goes through the steps of storing a copy in their order: the folder must exist before the file
// is written, and the file must be there before the cache is told of it. That last call may delete
// other copies to keep within the size.
std::string addCopy(VersionCache& cache, const std::string& path, std::int64_t key, std::size_t size)
{
    const std::string copy = cache.copyURL(path, key);
    cache.makeCopyFolder(copy);
    files::writeQuickly(copy, std::string(size, 'x'));
    cache.addCopy(copy);
    return copy;
}

TEST(VersionCache, KeepsCopiesWithinItsSize)
{
    const TestFolder folder;
    const auto cache = VersionCache::startSession(folder / "parent");
    EXPECT_EQ(cache->copyURL("a", -5), cache->root() + "/v/-5/af63dc4c8601ec8c/a");
    EXPECT_EQ(cache->cachedCopy("/home/a.txt", 1), std::nullopt);

    // 300 + 150 + 150 is exactly 600 and fits. One more byte makes 601, so a copy has to go. The
    // oldest is still listed as shown and is passed over, so the next oldest, of 150 bytes, is
    // deleted.
    cache->maxTotalBytes = 600;
    const std::string shown = addCopy(*cache, "/home/a.txt", 1, 300);
    cache->releaseCopies({shown}, Time::now() - 100);
    const std::string old = addCopy(*cache, "/home/a.txt", 2, 150);
    const std::string recent = addCopy(*cache, "/home/b.txt", 2, 150);
    EXPECT_TRUE(files::exists(old)) << "it all fits";
    const std::string newest = addCopy(*cache, "/home/c.txt", 2, 1);
    EXPECT_FALSE(files::exists(old)) << "the oldest one that isn't shown";
    EXPECT_EQ(cache->cachedCopy("/home/a.txt", 1), shown);
    EXPECT_EQ(cache->cachedCopy("/home/b.txt", 2), recent);

    // A moment in the future makes every copy old enough, so only being shown protects one. The
    // emptied folder of key 2 must go too, and nothing may stay behind in the trash.
    cache->discardCopies(Time::now() + 10);
    EXPECT_TRUE(files::exists(shown));
    EXPECT_FALSE(files::exists(newest));
    EXPECT_FALSE(files::exists(cache->root() + "/v/2"));
    EXPECT_FALSE(files::exists(cache->root() + "/trash"));
    // With an empty list nothing is shown any longer, and the moment given counts as the last use.
    // The copy therefore outlives a limit 10 before it, but not one 10 after.
    cache->releaseCopies({}, Time::now());
    cache->discardCopies(Time::now() - 10);
    EXPECT_TRUE(files::exists(shown)) << "used since then";
    cache->discardCopies(Time::now() + 10);
    EXPECT_FALSE(files::exists(shown));
}

TEST(VersionCache, RemovesSessionsThatNobodyUses)
{
    const TestFolder folder;
    const std::string parent = folder / "parent";
    const auto own = VersionCache::startSession(parent);
    const auto other = VersionCache::startSession(parent);
    ASSERT_NE(own->root(), other->root());
    std::string ended;
    {
        const auto session = VersionCache::startSession(parent);
        ended = session->root();
        files::writeQuickly(ended + "/file", "x");
    }
    // Makes a folder that looks like one left by an earlier session, with a mount point inside.
    const auto make = [&](const std::string& name) {
        files::createFolders(parent + "/" + name + "/mnt/1");
        return parent + "/" + name;
    };
    const std::string documents = folder / "documents";
    files::createFolders(documents);
    // A link with the name of a session. Neither it nor the folder it leads to may be deleted by
    // the sweep.
    const std::string planted = parent + "/versions-1-PLANTED";
    ASSERT_EQ(::symlink(documents.c_str(), planted.c_str()), 0);
    const std::string running = make("versions-7-ABCDEFGH");
    const std::string dead = make("versions-8-ABCDEFGH");
    files::writeQuickly(dead + "/mnt/1/link", "of a snapshot whose mount was forgotten");
    const std::string nameless = make("versions-abc-1234ABCD");
    const std::string halfMade = make(".starting-8-ABCDEFGH");
    const std::string alien = make("other-8-ABCDEFGH");
    const std::string mounted = make("versions-9-ABCDEFGH");
    NoMounts mounter;
    // The second mount lies in a sibling folder whose path merely begins with the same characters.
    // It must stay mounted, which the count of 1 at the end checks.
    mounter.mounted = {{"s", "/dev/disk1", mounted + "/mnt/1"}, {"t", "/dev/disk1", mounted + "-old/mnt/1"}};

    const auto sweep = [&](Time now) {
        // Only process 7 counts as running. The other session is still kept, although its process
        // isn't 7, so an open session must be recognised by more than its process number.
        VersionCache::removeStaleSessions(
            mounter, parent, own->root(), [](std::int32_t process) { return process == 7; }, now);
    };
    // The folders were made moments ago, so the age at which an unused one may go lies between 50
    // and 70.
    sweep(Time::now() + 50);
    EXPECT_TRUE(files::exists(ended)) << "it is young";
    sweep(Time::now() + 70);
    for (const std::string& kept : {own->root(), other->root(), running, alien, documents, planted})
        EXPECT_TRUE(files::exists(kept)) << kept;
    for (const std::string& gone : {ended, dead, nameless, halfMade, mounted})
        EXPECT_FALSE(files::exists(gone)) << gone;
    EXPECT_EQ(mounter.mounted.size(), 1u);
}

TEST(VersionCache, StaysWhileASnapshotIsMountedInIt)
{
    const TestFolder folder;
    const auto cache = VersionCache::startSession(folder / "parent");
    const std::string point = cache->newMountPoint();
    // Two things each keep the folder: a listed mount inside it, and a mount point with something
    // in it even though no mount is listed. Deleting in the second case could reach into a mount
    // that the list lacks.
    EXPECT_FALSE(cache->removeOwnFolder({{"s", "/dev/disk1", point}}));
    files::writeQuickly(point + "/left", "x");
    EXPECT_FALSE(cache->removeOwnFolder({})) << "the mount point isn't empty";
    files::remove(point + "/left");
    EXPECT_TRUE(cache->removeOwnFolder({{"s", "/dev/disk1", cache->root() + "-old/mnt/1"}}));
    EXPECT_FALSE(files::exists(cache->root()));
}

TEST(VersionCache, TakesNoLinkForItsFolder)
{
    // In this style the test program is started again for the child, so nothing chosen by earlier
    // tests carries over.
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // a new process, since the folder is chosen only once
    const auto choosesTheCaches = [] {
        const TestFolder folder;
        const std::string shared = folder / Settings::shared().bundleIdentifier;
        files::createFolders(folder / "documents");
        // Both names that could be used in the temporary folder are taken by links, so the choice
        // has to fall to the caches folder. The variables must be set before the parent is first
        // asked for.
        for (const std::string& name : {shared, shared + "-" + std::to_string(::getuid())})
            std::filesystem::create_symlink("documents", name);
        const TestVariable temporary("TMPDIR", folder.path());
        const TestVariable caches("XDG_CACHE_HOME", folder / "caches");
        return paths::parent(VersionCache::defaultParent()) == folder / "caches";
    };
    EXPECT_EXIT(::_exit(choosesTheCaches() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(VersionCache, DoesNotFollowWhatOthersPlanted)
{
    const TestFolder folder;
    files::createFolders(folder / "elsewhere");
    ASSERT_EQ(::symlink((folder / "elsewhere").c_str(), (folder / "parent").c_str()), 0);
    if (::getuid() != 0)
        GTEST_SKIP() << "only root can give a folder to somebody else";
    ASSERT_EQ(::chown((folder / "elsewhere").c_str(), 12345, 12345), 0);
    const auto cache = VersionCache::startSession(folder / "parent");
    // Starting the session succeeds; the refusal comes with the first mount point. Nothing may
    // have been created in the other user's folder by then.
    EXPECT_THROW(cache->newMountPoint(), SystemError);
    EXPECT_TRUE(files::contents(folder / "elsewhere").empty());
}

} // namespace
