/*
 * Checks how system paths are mapped below a root, a data volume and a programs folder named by
 * environment variables. The variables are looked at again on later calls, so a changed value
 * takes effect within the same process.
 */
#include "Platform/Foundation/MachineRoot.h"

#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace platform;

TEST(MachineRootTest, SystemLocationsLieBelowTheRootThatTheEnvironmentNames)
{
    const TestFolder folder;
    files::createFolders(folder / "real");
    ASSERT_EQ(::symlink("real", (folder / "link").c_str()), 0);
    const TestVariable root("CORVANE_SYSTEM_ROOT", folder / "link/one");
    EXPECT_EQ(machine::path(machine::devices), folder / "real/one/dev");
    // Mapping a path that already lies below the root leaves it alone, so mapping twice does no
    // harm.
    EXPECT_EQ(machine::path(folder / "real/one/dev"), folder / "real/one/dev");
    {
        const TestVariable other("CORVANE_SYSTEM_ROOT", folder / "two");
        EXPECT_EQ(machine::path("/dev/disk4s1"), folder / "two/dev/disk4s1");
    }
    // The inner variable's scope has ended, so the outer root counts again, with its link
    // resolved.
    EXPECT_EQ(machine::root(), folder / "real/one");
}

TEST(MachineRootTest, ItsFoldersAreReachedOnlyByThoseWhoKnowThem)
{
    const TestFolder folder;
    files::createFolders(folder / "earlier", 0700);
    files::createFolders(folder / "shared");
    ASSERT_EQ(::chmod((folder / "shared").c_str(), 0755), 0);
    // Mode 0300 lets the owner enter and write but not list the folder. A new root and an earlier
    // one of 0700 end with it, while one that others may read keeps its 0755.
    const std::pair<const char*, unsigned> roots[] = {{"new", 0300}, {"earlier", 0300}, {"shared", 0755}};
    for (const auto& [name, mode] : roots) {
        const TestVariable root("CORVANE_SYSTEM_ROOT", folder / name);
        files::createFolders(machine::path(machine::devices));
        EXPECT_EQ(files::info(machine::root())->mode, mode) << name;
        EXPECT_TRUE(files::contents(machine::path(machine::devices)).empty());
    }
}

TEST(MachineRootTest, TheDataVolumeAndTheProgramsLieElsewhere)
{
    const TestFolder folder;
    const TestVariable root("CORVANE_SYSTEM_ROOT", folder / "root");
    const TestVariable home("HOME", folder.path());
    const TestVariable noVolume("CORVANE_DATA_VOLUME");
    // With no volume named, the data volume is the home folder.
    EXPECT_EQ(machine::path(machine::dataVolume), folder.path());
    EXPECT_EQ(machine::path("/System/Volumes/Data/x/y"), folder / "x/y");
    files::createFolders(folder / "volume");
    const TestVariable volume("CORVANE_DATA_VOLUME", folder / "volume");
    EXPECT_EQ(machine::path("/System/Volumes/Data/x"), folder / "volume/x");

    const TestVariable programs("CORVANE_PROGRAMS", "/opt/programs");
    EXPECT_EQ(machine::path(machine::mountAPFS), "/opt/programs/mount_apfs");
    const TestVariable besides("CORVANE_PROGRAMS");
    // With no programs folder named, programs are expected beside the running executable.
    EXPECT_EQ(
        machine::path(machine::tmutil), paths::append(paths::parent(paths::real("/proc/self/exe").value()), "tmutil"));
}
