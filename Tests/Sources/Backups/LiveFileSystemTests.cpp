/*
 * Checks the live file system probe against real items in a temporary folder, and the matching of
 * mounted backups to listed ones with made-up dates. The probe test builds its items first and
 * then queries them. Flags are set along the way, so the order of its steps matters. The mount
 * test needs no disk beyond the root folder.
 */
#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/Backups/Disks/MountedBackups.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace corvane;
using testing::UnorderedElementsAre;

namespace {

TEST(LiveFileSystem, TellsItemsAsTheyAre)
{
    const TestFolder folder;
    const std::string file = folder / "file.txt";
    platform::files::writeAtomically(file, "content");
    ASSERT_EQ(::symlink(file.c_str(), (folder / "link").c_str()), 0);
    for (const char* name : {"Tool.app", ".hidden", "Tool.app/Contents"})
        platform::files::createFolders(folder / name);
    platform::files::setFlags(folder / "Tool.app", platform::files::hiddenFlag);

    LiveFileSystem probe;
    const FileStat stat = probe.stat(file).value();
    EXPECT_EQ(stat.state, ItemState::file);
    EXPECT_EQ(stat.size, 7);
    EXPECT_EQ(stat.inode, platform::files::identity(file));
    EXPECT_LT(std::abs(platform::Time::now() - stat.mtime), 60);
    EXPECT_TRUE(stat.ctime);
    EXPECT_FALSE(stat.isDataless);
    EXPECT_EQ(probe.lookup(file), FileLookup::found(stat));
    // The link counts as a file with an inode of its own, so the probe describes the link and does
    // not follow it.
    EXPECT_EQ(probe.stat(folder / "link")->state, ItemState::file);
    EXPECT_NE(probe.stat(folder / "link")->inode, stat.inode);
    platform::files::setFlags(file, platform::files::datalessFlag);
    EXPECT_TRUE(probe.stat(file)->isDatalessFile());

    EXPECT_EQ(probe.lookup(folder / "missing"), FileLookup::missing());
    EXPECT_EQ(probe.lookup(file + "/below"), FileLookup::missing());
    // A name of 300 characters exceeds the file system's limit, so the lookup fails without
    // proving absence. That must stay apart from missing, which a path below a plain file does
    // count as.
    EXPECT_EQ(probe.lookup(folder / std::string(300, 'x')), FileLookup::unknown());

    EXPECT_THAT(probe.contentsOfDirectory(folder.path()).value(),
        UnorderedElementsAre("file.txt", "link", "Tool.app", ".hidden"));
    EXPECT_EQ(probe.contentsOfDirectory(file), std::nullopt);

    EXPECT_EQ(probe.finderFlags(folder / "Tool.app"), (FinderFlags{.isDirectory = true, .isHidden = true}));
    // The leading dot alone does not make an item hidden here; only the flag set on Tool.app does.
    EXPECT_EQ(probe.finderFlags(folder / ".hidden"), (FinderFlags{.isDirectory = true}));
    EXPECT_EQ(probe.finderFlags(folder / "missing"), std::nullopt);
    EXPECT_TRUE(probe.isPackage(folder / "Tool.app"));
    EXPECT_FALSE(probe.isPackage(folder / ".hidden"));
    EXPECT_FALSE(probe.isPackage(folder / "missing.app"));
}

TEST(MountedBackups, StandForTheListedBackupsOfTheirDate)
{
    const platform::Time date{1709648102};
    BackupPoint near;
    near.name = "near";
    near.date = date + 1.9;
    BackupPoint undated;
    const auto points = [&](double later) {
        return MountedBackups::points({{date - later, "A"}}, {undated, near}, platform::Calendar("UTC"));
    };
    // At a distance of 1.9 s the listed backup lends its name, while the date stays that of the
    // mount.
    EXPECT_EQ(points(0).front().name, "near");
    EXPECT_EQ(points(0).front().date, date);
    EXPECT_EQ(points(0).front().destinationID, "A");
    // Now the distance is 2.0 s, which no longer matches, so the name is made from the mount's own
    // date, 14:15:01.9, cut to whole seconds.
    EXPECT_EQ(points(0.1).front().name, "2024-03-05-141501");

    EXPECT_TRUE(MountedBackups::isMountPoint("/"));
    EXPECT_FALSE(MountedBackups::isMountPoint("/no such folder"));
}

} // namespace
