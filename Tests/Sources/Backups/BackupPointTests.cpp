/*
 * Checks how a backup folder is read into a point, how points form intervals of event IDs, and how
 * events are sorted into those intervals, along with the date and time helpers underneath. The
 * fixture makes a real folder in a temporary place, and its tests set extended attributes there
 * and read the point anew after each change. The interval tests need no files and build their
 * points from bare event IDs.
 */
#include "Sources/Backups/BackupPoint.h"

#include "Sources/Backups/BackupDate.h"
#include "Sources/Backups/BackupInterval.h"
#include "Sources/Backups/StatTime.h"
#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <limits>
#include <string>
#include <vector>

using namespace corvane;
using platform::Time;

namespace {

namespace files = platform::files;

constexpr const char* lastEvent = "com.apple.backupd.SnapshotVolumeLastFSEventID";
constexpr const char* storeUUID = "com.apple.backupd.SnapshotVolumeFSEventStoreUUID";
constexpr const char* completion = "com.apple.backupd.SnapshotCompletionDate";

class BackupPointTest : public testing::Test {
protected:
    BackupPointTest() { files::createFolders(root); }

    // An empty event ID or store leaves that attribute unset, so a volume without attributes can
    // be made too.
    std::string addVolume(const std::string& name, const std::string& eventID = "", const std::string& store = "")
    {
        const std::string path = root + "/" + name;
        files::createFolders(path);
        if (!eventID.empty())
            files::setAttribute(path, lastEvent, eventID);
        if (!store.empty())
            files::setAttribute(path, storeUUID, store);
        return path;
    }

    const TestFolder folder;
    const std::string root = folder / "2024-03-01-101500.backup";
};

TEST_F(BackupPointTest, KnowsABackupWithoutAttributesByItsName)
{
    const BackupPoint point = BackupPoint::read(root, std::nullopt);
    BackupPoint expected;
    expected.name = "2024-03-01-101500";
    expected.root = root;
    // Without a completion attribute the date comes from the folder's name, taken as local time.
    expected.date = platform::Calendar::current().date({2024, 3, 1, 10, 15, 0});
    EXPECT_EQ(point, expected);
    EXPECT_EQ(point.pathInBackup("/Users"), std::nullopt);
    // Even a folder that does not exist yields a point, named after the last part of its path.
    EXPECT_EQ(BackupPoint::read(folder / "gone", std::nullopt).name, "gone");
}

TEST_F(BackupPointTest, ReadsAttributesAsTheyWereWritten)
{
    // The attributes count microseconds: 1709287500000000 becomes 1709287500 seconds, and the
    // start date below becomes 1709287400.5.
    files::setAttribute(root, completion, "1709287500000000");
    files::setAttribute(root, "com.apple.backupd.SnapshotStartDate", "1709287400500000\n");
    // The explicit length of 8 keeps the two zero bytes in the string: five digits, a newline and
    // the zeros. The number must be read in spite of that tail.
    files::setAttribute(root, "com.apple.timemachine.private.attemptstarteventid", std::string("12345\n\0\0", 8));
    addVolume("Data", "18446744073709551615");
    BackupPoint point = BackupPoint::read(root, std::nullopt);
    EXPECT_EQ(point.date, Time{1709287500});
    EXPECT_EQ(point.indexKey(), 1709287500);
    EXPECT_EQ(point.snapshotDate, Time{1709287400.5});
    EXPECT_EQ(point.attemptStartEventID, 12345);
    EXPECT_EQ(point.lastEventID, UINT64_MAX);
    EXPECT_TRUE(point.hasAttributeBoundary());
    // The data volume's mount path and the trailing slash are taken off, and the volume's folder
    // in the backup goes in front of the rest.
    EXPECT_EQ(point.pathInBackup("/System/Volumes/Data/Users/ann/"), root + "/Data/Users/ann");

    // A date that cannot be read counts as none, so the name decides again.
    files::setAttribute(root, completion, "soon");
    EXPECT_EQ(BackupPoint::read(root, std::nullopt).date, TMUtil::backupDate("2024-03-01-101500"));
    // A plus sign and "-0" pass. One above the largest 64-bit number is refused rather than
    // clamped, and so are trailing letters, an empty text and a lone sign.
    const std::pair<const char*, std::optional<std::uint64_t>> numbers[] = {{"+7", 7}, {"-0", 0}, {"-7", std::nullopt},
        {"18446744073709551616", std::nullopt}, {"7a", std::nullopt}, {"", std::nullopt}, {"+", std::nullopt}};
    for (const auto& [text, eventID] : numbers) {
        files::setAttribute(root + "/Data", lastEvent, text);
        EXPECT_EQ(BackupPoint::read(root, std::nullopt).lastEventID, eventID) << text;
    }
}

TEST_F(BackupPointTest, ChoosesTheDataVolumesFolder)
{
    // Hidden folders are passed over, even though this one has the very store that is asked for.
    addVolume(".hidden", "1", "X");
    addVolume("Extra", "2", "E");
    EXPECT_EQ(BackupPoint::read(root, "X").volumeFolder, "Extra") << "the only one";
    // It has no attributes at all and still wins over "Extra", since no store matches and its name
    // sorts first.
    addVolume("Another");
    EXPECT_EQ(BackupPoint::read(root, "X").volumeFolder, "Another") << "the first by name";
    addVolume("Data", "3", "D");
    EXPECT_EQ(BackupPoint::read(root, "X").volumeFolder, "Data");
    EXPECT_EQ(BackupPoint::read(root, std::nullopt).lastEventID, 3);
    // A matching store counts for more than the name "Data", and the event ID then comes from that
    // same folder.
    const BackupPoint preferred = BackupPoint::read(root, "E");
    EXPECT_EQ(preferred.volumeFolder, "Extra");
    EXPECT_EQ(preferred.fsEventStoreUUID, "E");
    EXPECT_EQ(preferred.lastEventID, 2);
}

BackupPoint pointAt(std::uint64_t eventID, std::optional<std::string> store = std::nullopt)
{
    BackupPoint point;
    point.lastEventID = eventID;
    point.fsEventStoreUUID = std::move(store);
    return point;
}

TEST(BackupPoint, IsTheSameOnAnyDestination)
{
    BackupPoint a = pointAt(1);
    BackupPoint b = a;
    // Equality ignores the destination but not the estimated boundary, which in turn does not
    // count as one read from attributes.
    b.destinationID = "disk";
    EXPECT_EQ(a, b);
    b.boundaryEstimate = ClosedEventRange{1, 2};
    EXPECT_NE(a, b);
    EXPECT_FALSE(b.hasAttributeBoundary());
}

TEST(BackupIntervals, LieBetweenBackupsOfOneEventStore)
{
    // With store "X" the points at 100, 200 and 300 remain, sorted: the one without a store is let
    // in, "Y" is left out, and so is the point without an event ID. With no store asked for, "Y"
    // at 150 joins them, which makes three intervals.
    const std::vector<BackupPoint> points{pointAt(300, "X"), pointAt(100, "X"), pointAt(200), pointAt(150, "Y"), {}};
    const std::vector<BackupInterval> intervals = BackupIntervals::make(points, "X");
    ASSERT_EQ(intervals.size(), 2);
    EXPECT_EQ(intervals[0], (BackupInterval{points[1], points[2], 100, 200}));
    EXPECT_EQ(intervals[1], (BackupInterval{points[2], points[0], 200, 300}));
    EXPECT_EQ(BackupIntervals::make(points, std::nullopt).size(), 3);
    EXPECT_TRUE(BackupIntervals::make({points[0]}, std::nullopt).empty());
}

TEST(BackupIntervals, SortEventsIntoTheBackupThatPickedThemUp)
{
    // Two backups at one event: an empty interval in between.
    const auto intervals =
        BackupIntervals::make({pointAt(100), pointAt(200), pointAt(200), pointAt(300)}, std::nullopt);
    // An interval leaves out its start and includes its end: 100 belongs to none, 101 to 200 to
    // the first, 201 to 300 to the third. The second runs from 200 to 200 and can hold nothing.
    const std::pair<std::uint64_t, std::optional<std::size_t>> cases[] = {
        {0, std::nullopt}, {100, std::nullopt}, {101, 0}, {200, 0}, {201, 2}, {300, 2}, {301, std::nullopt}};
    std::vector<ChangeEvent> events;
    for (const auto& [eventID, index] : cases) {
        EXPECT_EQ(BackupIntervals::index(intervals, eventID), index) << eventID;
        events.emplace_back().eventID = eventID;
    }
    const auto groups = BackupIntervals::group(events, intervals);
    // The groups are those without an interval, of index 0 and of index 2; the empty interval gets
    // no entry.
    ASSERT_EQ(groups.size(), 3);
    EXPECT_EQ(groups.at(std::nullopt), (std::vector<ChangeEvent>{events[0], events[1], events[6]}));
    EXPECT_EQ(groups.at(2), (std::vector<ChangeEvent>{events[4], events[5]}));
    EXPECT_TRUE(BackupIntervals::group({}, intervals).empty());
}

TEST(BackupDate, IsTheFirstDateInTheText)
{
    const platform::Calendar utc("UTC");
    const Time date{1709647502}; // 5 March 2024, 14:05:02
    // Surrounding text and digits do not matter. In the last text the first candidate is one digit
    // short and is skipped, and the later date of 2025 is not reached.
    for (const char* text : {"2024-03-05-140502", "com.apple.TimeMachine.2024-03-05-140502.local",
             "12024-03-05-1405021", "2024-03-05-14050 2024-03-05-140502 2025-01-01-000000"})
        EXPECT_EQ(TMUtil::backupDate(text, utc), date) << text;
    for (const char* text : {"", "Backups.backupdb", "2024-13-05-140502", "2024-03-05-1405"})
        EXPECT_EQ(TMUtil::backupDate(text, utc), std::nullopt) << text;
    // Berlin is one hour ahead of UTC in early March, so 15:05:02 there is the same moment.
    EXPECT_EQ(TMUtil::backupDate("2024-03-05-150502", platform::Calendar("Europe/Berlin")), date);
}

TEST(StatTime, StaysWithinItsBounds)
{
    using Limits = std::numeric_limits<std::int64_t>;
    EXPECT_EQ(StatTime::nanoseconds(1, -1), 999'999'999);
    EXPECT_EQ(StatTime::nanoseconds(-1, 500'000'000), -500'000'000);
    EXPECT_EQ(StatTime::nanoseconds(Limits::max(), 1'000'000'000), Limits::max());
    EXPECT_EQ(StatTime::nanoseconds(Limits::min(), -1), Limits::min());
    // The seconds alone, times a billion, lie below the 64-bit minimum, but adding the nanoseconds
    // gives exactly -9223372036854775808. The sum must not be cut off or overflow on the way.
    EXPECT_EQ(StatTime::nanoseconds(-9223372037, 145'224'192), Limits::min());
}

} // namespace
