/*
 * Checks the two backup catalogs, one from the preferences and one from tmutil's listing, against
 * a practice machine whose true backups are known. The fixture makes a week of backups and notes
 * the event IDs around each. The tests then compare what the catalogs list with what the disks
 * hold, and the recorded event positions with those notes. They go on to do so with a disk
 * detached, a backup deleted and the time zone changed. Backups are matched by their date in whole
 * seconds, which is the key of every map here.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Events/EventStream.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupVolume.h"
#include "Platform/Machine/Destinations.h"
#include "Sources/Backups/TimeMachine/TMDestinationInfo.h"
#include "Sources/Index/ListBackupsCatalog.h"
#include "Sources/Index/PreferencesBackupCatalog.h"
#include "Sources/Index/Sampling/TMLocalSnapshots.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

#include <ctime>
#include <map>

using namespace corvane;
using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// A computer whose user has backed up for a week, to two disks in turn.
class AWeekOfBackups : public testing::Test {
protected:
    struct Made {
        std::string destinationID;
        std::uint64_t before = 0; // event IDs around the backup
        std::uint64_t after = 0;
    };

    AWeekOfBackups()
    {
        home = machine.addDisk("Home");
        travel = machine.addDisk("Travel");
        // 28 backups six hours apart make seven days. Indexes 0, 3, ... 27 go to Travel, so it
        // gets 10 of them, the newest included, and Home gets 18. The newest is dated an hour ago,
        // the oldest 27 * 6 = 162 hours before that.
        constexpr int count = 28;
        constexpr double distance = 6 * 3600;
        const Time end{static_cast<double>(Time::now().floorSeconds() - 3600)};
        for (int index = 0; index < count; ++index)
            backUp(end - distance * (count - 1 - index), index % 3 == 0 ? "Travel" : "Home");
    }

    void backUp(Time at, const std::string& disk)
    {
        // The write comes before the event ID is read and gives each backup a change of its own.
        // Without it two backups could end at the same event ID, and the strict rise that
        // expectPositions asks for would fail.
        machine.write("Documents/diary.txt", platform::concat("Written for ", at.seconds));
        // Keyed by whole seconds, so a second backup within the same second would overwrite the
        // first one's notes.
        Made& one = made[at.floorSeconds()];
        one.before = platform::events::currentEventID();
        one.destinationID = machine.backUp({.at = at, .to = disk}).destinationID;
        one.after = platform::events::currentEventID();
    }

    /// By their keys, as the disks themselves have them.
    std::map<std::int64_t, std::string> onDisks() const
    {
        std::map<std::int64_t, std::string> backups;
        for (const char* disk : {"Home", "Travel"})
            for (const PracticeBackup& backup : machine.backups(disk))
                backups[backup.key()] = backup.destinationID;
        return backups;
    }

    // A point without a key or a destination makes value() throw, so it fails the test and isn't
    // silently left out of the comparison.
    static std::map<std::int64_t, std::string> destinations(const std::vector<BackupPoint>& points)
    {
        std::map<std::int64_t, std::string> backups;
        for (const BackupPoint& point : points)
            backups[point.indexKey().value()] = point.destinationID.value();
        return backups;
    }

    // Expects the points oldest first, since the event IDs must rise from one to the next. Their
    // disks must be mounted too, because the diary is looked up inside each backup. A point that
    // backUp never made fails at made.at().
    void expectPositions(const std::vector<BackupPoint>& points)
    {
        std::uint64_t last = 0;
        for (const BackupPoint& point : points) {
            SCOPED_TRACE(point.name);
            const Made& known = made.at(*point.indexKey());
            EXPECT_EQ(point.destinationID, known.destinationID);
            ASSERT_TRUE(point.hasAttributeBoundary());
            // The position must lie between the IDs read just before and just after the backup,
            // both included.
            EXPECT_GE(*point.lastEventID, known.before);
            EXPECT_LE(*point.lastEventID, known.after);
            EXPECT_GT(*point.lastEventID, last) << "each backup follows changes of its own";
            EXPECT_EQ(point.fsEventStoreUUID, storeUUID);
            EXPECT_TRUE(platform::files::exists(*point.pathInBackup(machine.path("Documents/diary.txt"))));
            last = *point.lastEventID;
        }
    }

    PracticeMachine machine{{.recordsEvents = true}};
    std::string home;
    std::string travel;
    std::map<std::int64_t, Made> made;
    // Initialised from the machine's home folder, so it has to stay declared after the machine.
    std::string storeUUID = platform::events::storeUUID(platform::files::info(machine.home())->device).value();
};

TEST_F(AWeekOfBackups, IsOneListWithItsPlacesInTheStreamOfEvents)
{
    PreferencesBackupCatalog preferences({});
    EXPECT_EQ(preferences.lastList(), std::nullopt);
    const std::vector<BackupPoint> points = preferences.list();
    EXPECT_EQ(destinations(points), onDisks());
    // Fewer points than were made is the expected outcome, which is why the lists are compared
    // with onDisks() and not with made.
    EXPECT_LT(points.size(), made.size()) << "Time Machine has thinned the older ones";
    EXPECT_TRUE(std::ranges::is_sorted(points, {}, [](const BackupPoint& point) { return point.date->seconds; }));
    expectPositions(points);

    const MergedBackupList list = preferences.lastList().value();
    EXPECT_TRUE(list.isMerged);
    EXPECT_EQ(list.destinationCount, 2);
    EXPECT_EQ(list.points.size(), points.size());

    ListBackupsCatalog listing({});
    EXPECT_EQ(destinations(listing.list()), onDisks());
    // Compares the whole merged list, so the two catalogs must agree on more than the keys and
    // destinations checked above.
    EXPECT_EQ(listing.lastList(), list);
    EXPECT_EQ(TMUtil::latestBackup(), points.back().root);
}

TEST_F(AWeekOfBackups, KeepsTheBackupsOfADiskThatIsAway)
{
    const std::map<std::int64_t, std::string> before = onDisks();
    // Counted while the disk is still attached; the error further down must report this same
    // number of missing backups.
    const std::int64_t away = std::ranges::count(before, travel, [](const auto& backup) { return backup.second; });
    machine.detach("Travel");

    PreferencesBackupCatalog preferences({});
    std::vector<BackupPoint> points = preferences.list();
    EXPECT_EQ(destinations(points), before);
    // The predicate does two jobs: it checks for every point that just Home's count as mounted,
    // and it drops Travel's, whose files expectPositions couldn't find.
    std::erase_if(points, [&](const BackupPoint& point) {
        EXPECT_EQ(MountedBackups::isMounted(point), point.destinationID == home);
        return point.destinationID == travel;
    });
    expectPositions(points);

    std::vector<std::string> mounted;
    for (const TMDestinationInfo& destination : TMUtil::destinationInfo())
        if (destination.mountPoint)
            mounted.push_back(destination.id);
    EXPECT_THAT(mounted, ElementsAre(home));

    ListBackupsCatalog listing({});
    // tmutil's listing can't see the detached disk. The catalog has to throw and name what is
    // missing, because a shorter list would look as if those backups had been deleted.
    try {
        listing.list();
        ADD_FAILURE() << "an incomplete list was taken for the whole";
    } catch (const ListBackupsCatalog::NotListed& error) {
        EXPECT_THAT(
            error.destinations, ElementsAre(ListBackupsCatalog::NotListed::Missing{travel, "Travel", away, true}));
    }
    EXPECT_EQ(listing.lastList(), std::nullopt);

    // The same catalog object is asked again, so the earlier failure must not stick to it.
    machine.attach("Travel");
    EXPECT_EQ(destinations(listing.list()), before);
}

TEST(MountedBackupsOnAPracticeMachine, AreMountedWhereverTheirDiskIs)
{
    PracticeMachine machine;
    machine.write("a", "a");
    // A destination in a folder of its own, not made with addDisk, whose name alone is 200
    // characters long.
    const std::string disk = machine.path("../" + std::string(200, 'd'));
    machine.makeFolder(disk);
    machine.backUp({.to = platform::timemachine::addDestination(disk).id});
    const std::vector<BackupPoint> backups = MountedBackups::scan(MountedBackups::root(), std::nullopt);
    ASSERT_EQ(backups.size(), 1u);
    EXPECT_TRUE(MountedBackups::isMounted(backups.front()));
}

TEST_F(AWeekOfBackups, FollowsWhatIsDeletedAndWhereTheComputerGoes)
{
    PreferencesBackupCatalog preferences({});
    const std::vector<BackupPoint> before = preferences.list();
    const BackupPoint& deleted = before[before.size() / 2];
    ASSERT_EQ(PracticeMachine::tmutil({"delete", deleted.root}).exitCode, 0);
    // A copy, because deleted refers to an element of before, which must stay in place while the
    // element equal to it is erased here.
    std::vector<BackupPoint> kept = before;
    std::erase(kept, deleted);
    EXPECT_EQ(preferences.list(), kept);

    for (const char* zone : {"America/Los_Angeles", "Asia/Kolkata"}) {
        SCOPED_TRACE(zone);
        // tzset makes the C library take up the changed TZ. It is called again at the end of the
        // test, once this variable has gone out of scope.
        const TestVariable timeZone("TZ", zone);
        ::tzset();
        EXPECT_EQ(PreferencesBackupCatalog({}).list(), kept) << "the same backups, by the names that they were given";
        EXPECT_EQ(destinations(ListBackupsCatalog({}).list()), destinations(kept));

        // Ten minutes after the newest backup, but made in another zone, where the local time may
        // read earlier than that of the backup before. Order and latest backup must follow the
        // date itself.
        backUp(*kept.back().date + 600, "Home");
        kept = PreferencesBackupCatalog({}).list();
        EXPECT_EQ(destinations(kept), onDisks());
        // The backup just made has the highest key in made, and thinning must have spared it.
        EXPECT_TRUE(onDisks().contains(made.rbegin()->first));
        expectPositions(kept);
        EXPECT_EQ(destinations(ListBackupsCatalog({}).list()), destinations(kept));
        EXPECT_TRUE(std::ranges::is_sorted(machine.backups("Home"), {}, &PracticeBackup::key));
        EXPECT_EQ(TMUtil::latestBackup(), kept.back().root);
    }
    // The newest date began an hour in the past and has gained 600 s in each of two zones, so this
    // backup is dated about 47 hours ahead of the real clock. That puts two days between it and
    // the backups before.
    backUp(*kept.back().date + 2 * 86400, "Home");
    EXPECT_EQ(TMLocalSnapshots(true).snapshots().size(), 4u) << "thinned, but for the last two of each disk";
    ::tzset();
}

} // namespace
