/*
 * Checks how a backup's name leads to the disk that holds it, and what that disk is called. The
 * resolver works from the store and the Time Machine preferences, while the static route() takes a
 * merged list of backup points and destinations directly. Both tell three answers apart: no route
 * at all, an empty route when the disk can't be told, and a route with a disk's details. The last
 * test covers the display name of a destination.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Sources/Backups/BackupDate.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Index/DestinationRoute.h"
#include "Sources/Index/Store/ChangeIndexStore.h"

#include <gtest/gtest.h>

using namespace corvane;
using platform::Time;

namespace {

TEST(DestinationRoute, LeadsToTheDiskThatHoldsABackup)
{
    PracticeMachine machine;
    machine.addDisk("Blue");
    machine.write("a.txt", "one");
    const PracticeBackup alone = machine.backUp({.to = "Blue"});
    // The resolver is made while there is one disk and is used again after a second is added, so
    // it must notice the change rather than keep its first view.
    const DestinationRoute::Resolver route =
        DestinationRoute::makeResolver(machine.path("store"), TMPreferences::filePath());
    EXPECT_EQ(route(VersionSource::backup(alone.name)), std::nullopt) << "there is one disk";

    machine.addServer("nas", "Family");
    const PracticeBackup other = machine.backUp({.to = "nas"});
    // Blue's route must be found from what is recorded about it, since the disk itself is gone by
    // the time of the question.
    machine.detach("Blue");
    const std::optional<DestinationRoute> blue = route(VersionSource::backup(alone.name));
    ASSERT_TRUE(blue);
    EXPECT_EQ(*blue, (DestinationRoute{{machine.destination("Blue").volumeUUID}, "Blue", false, true}));
    const std::optional<DestinationRoute> server = route(VersionSource::backup(other.name));
    ASSERT_TRUE(server);
    EXPECT_TRUE(server->isNetwork);
    EXPECT_EQ(server->name, "Family");

    // With two destinations, a backup that matches no point gives an empty route, which is not the
    // same as none. A name without a date is treated alike.
    EXPECT_EQ(route(VersionSource::backup("2001-01-01-000000")), DestinationRoute());
    EXPECT_EQ(route(VersionSource::backup("no date")), DestinationRoute());
    // A local snapshot gets no route, even though the date in its name is that of a backup on
    // Blue.
    EXPECT_EQ(route(VersionSource::localSnapshot("com.apple.TimeMachine." + alone.name + ".local")), std::nullopt);
}

TEST(DestinationRoute, KnowsDestinationsThatLeftThePreferences)
{
    const Time date = TMUtil::backupDate("2024-03-05-141502").value();
    MergedBackupList list;
    list.destinationCount = 2;
    list.isMerged = true;
    // The second point names a destination that the list below does not describe.
    list.points = {{date, "gone"}, {date + 3600, "unknown"}};
    list.destinations = {{.id = "gone", .volumeName = "Old"}};
    const auto route = [&](const std::string& name) {
        return DestinationRoute::route(VersionSource::backup(name), list, {});
    };
    // The name may be two seconds off its point at 14:15:02 and still match. At three seconds, in
    // the next check, it no longer does.
    EXPECT_EQ(route("2024-03-05-141504"), (DestinationRoute{{}, "Old", false, true}));
    EXPECT_EQ(route("2024-03-05-141505"), DestinationRoute());
    // This is the point one hour later: its destination is known to exist but has no entry, so the
    // route has an empty name.
    EXPECT_EQ(route("2024-03-05-151502"), (DestinationRoute{{}, "", false, true}));
    // A list that isn't merged gives no route, even for a name that fits a point exactly.
    list.isMerged = false;
    EXPECT_EQ(route("2024-03-05-141502"), std::nullopt);
}

TEST(DestinationRoute, TellsTheHoursApartThatAClockSetBackShowsTwice)
{
    const platform::Calendar berlin("Europe/Berlin");
    // In Berlin the clocks went from 03:00 back to 02:00 that night, at 01:00 UTC. So 00:30 UTC is
    // 02:30 in summer time, and the red point, 3660 seconds later at 01:31 UTC, is 02:31 in winter
    // time.
    const Time summer = TMUtil::backupDate("2024-10-27-003000", platform::Calendar("UTC")).value();
    MergedBackupList list;
    list.destinationCount = 2;
    list.isMerged = true;
    list.points = {{summer, "blue"}, {summer + 3660, "red"}};
    list.destinations = {{.id = "blue", .volumeName = "Blue"}, {.id = "red", .volumeName = "Red"}};
    const auto nameOfDisk = [&](const std::string& backup) {
        const auto route = DestinationRoute::route(VersionSource::backup(backup), list, {}, berlin);
        return route ? route->name : "";
    };
    // 02:30 can mean 00:30 or 01:30 UTC. The first is Blue's point exactly, the second is a minute
    // off Red's. For 02:31 it is the other way round, so both readings of a name have to be tried.
    EXPECT_EQ(nameOfDisk("2024-10-27-023000"), "Blue");
    EXPECT_EQ(nameOfDisk("2024-10-27-023100"), "Red");
}

TEST(TMDestination, IsCalledByItsDiskOrByItsShare)
{
    struct Case {
        std::optional<std::string> volume;
        std::optional<std::string> url;
        std::optional<std::string> imageName;
        std::optional<std::string> expected;
    };
    const std::string url = "smb://me@nas.local/Our%20Backups/?x#y";
    // A volume named like its disk image says little, so the share from the URL takes its place:
    // "/Our%20Backups/?x#y" becomes "Our Backups". A number after the image name, as in " 12" or "
    // (2)", counts as the same name, but "()" or a digit without a space does not. Without a URL
    // the volume name stays, without a share there is no name, and a missing or empty volume name
    // isn't replaced by the share.
    const Case cases[] = {
        {"Blue", std::nullopt, "Backups of nas", "Blue"},
        {"", url, "Backups of nas", std::nullopt},
        {std::nullopt, url, "Backups of nas", std::nullopt},
        {"Backups of nas", std::nullopt, "Backups of nas", "Backups of nas"},
        {"Backups of nas", url, "Backups of nas", "Our Backups"},
        {"Backups of nas 12", url, "Backups of nas", "Our Backups"},
        {"Backups of nas (2)", url, "Backups of nas", "Our Backups"},
        {"Backups of nas ()", url, "Backups of nas", "Backups of nas ()"},
        {"Backups of nas2", url, "Backups of nas", "Backups of nas2"},
        {"Backups of nas", url, "", "Backups of nas"},
        {"Backups of nas", "smb://nas.local/", "Backups of nas", std::nullopt},
        {"Backups of nas", "smb://nas.local", "Backups of nas", std::nullopt},
    };
    for (const Case& example : cases) {
        TMDestination destination;
        destination.volumeName = example.volume;
        destination.networkURL = example.url;
        destination.diskImageVolumeName = example.imageName;
        EXPECT_EQ(destination.displayName(), example.expected)
            << example.volume.value_or("-") << " " << example.url.value_or("-");
    }
}

} // namespace
