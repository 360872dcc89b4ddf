/*
 * Checks that the backups named in Time Machine's preferences are matched with the folders tmutil
 * lists, and that an incomplete listing is refused. prefer() writes the preferences file and
 * listBackup() makes a folder with a completion date; catalog() then builds a catalog over both,
 * with a lambda in place of the tool. Test dates are seconds counted from start, and dates() turns
 * results back into them. The last test reads dates from the preferences alone.
 */
#include "Platform/Foundation/PropertyList.h"
#include "Sources/Index/ListBackupsCatalog.h"
#include "Sources/Index/PreferencesBackupCatalog.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Tests/Support/LogLines.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

using namespace corvane;
using platform::PropertyArray;
using platform::PropertyDictionary;
using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;
using Missing = ListBackupsCatalog::NotListed::Missing;

namespace {

constexpr Time start{1709648102};

/// Time Machine's preferences and the output of `tmutil listbackups`, as a test writes them.
class ListBackupsCatalogTest : public testing::Test {
protected:
    void prefer(const std::string& id, const std::vector<double>& dates, const char* volume = nullptr)
    {
        PropertyArray list;
        for (const double date : dates)
            list.push_back(start + date);
        PropertyDictionary destination{{"DestinationID", id}, {"SnapshotDates", list}};
        if (volume)
            destination["LastKnownVolumeName"] = volume;
        // Destinations add up over the calls and the whole file is written anew, so a later call
        // keeps the earlier ones.
        destinations_.push_back(destination);
        const platform::PropertyList preferences = PropertyDictionary{{"Destinations", destinations_}};
        platform::files::writeAtomically(preferencesPath(), preferences.binary());
    }

    /// A backup's folder of that completion date, which tmutil lists.
    void listBackup(double date)
    {
        const std::string path = folder / ("Backup " + std::to_string(listed.size()));
        platform::files::createFolders(path);
        // The attribute holds the date as decimal text in microseconds since 1970: 0.5 seconds
        // after start becomes 1709648102500000.
        platform::files::setAttribute(path, "com.apple.backupd.SnapshotCompletionDate",
            platform::concat(static_cast<std::int64_t>((start.seconds + date) * 1e6)));
        listed.push_back(path);
    }

    std::string preferencesPath() const { return folder / "preferences.plist"; }

    std::unique_ptr<ListBackupsCatalog> catalog(std::shared_ptr<ChangeIndexStore> index = nullptr)
    {
        // UTC makes backup names independent of the machine's time zone. The lambda reads listed
        // when it is called, so a catalog already built sees folders added later.
        return std::make_unique<ListBackupsCatalog>(ListBackupsCatalog::Options{
            .index = std::move(index),
            .preferencesPath = preferencesPath(),
            .timeZone = platform::Calendar("UTC"),
            .listBackups = [this](double) { return listed; },
            .log = lines.log(),
        });
    }

    static std::vector<double> dates(const std::vector<BackupPoint>& points)
    {
        std::vector<double> dates;
        for (const BackupPoint& point : points)
            dates.push_back(*point.date - start);
        return dates;
    }

    TestFolder folder;
    std::vector<std::string> listed;
    LogLines lines;

private:
    PropertyArray destinations_;
};

TEST_F(ListBackupsCatalogTest, MatchesTheNearestOneToOne)
{
    prefer("A", {0, 100, 103});
    for (const double date : {101.5, 100.5, 1.5, 0.5, 104.0, 50.0})
        listBackup(date);
    listed.push_back(folder / "no date");
    const std::vector<BackupPoint> points = catalog()->list();
    // Each backup takes its nearest folder: 100 takes 100.5, 0 takes 0.5 and 103 takes 104, and
    // the result keeps tmutil's order. Left over are 101.5, 1.5, 50 and the folder without a date,
    // the four of the notice.
    EXPECT_THAT(dates(points), ElementsAre(100, 0, 103));
    EXPECT_EQ(points[1].root, listed[3]);
    EXPECT_EQ(points[1].destinationID, "A");
    EXPECT_THAT(lines.take(),
        ElementsAre("notice: index: 4 backup(s) tmutil listbackups listed aren't in the merged list; left out"));
}

TEST_F(ListBackupsCatalogTest, RefusesAnIncompleteList)
{
    prefer("abc", {0, 100, 200});
    prefer("B", {50, 150}, "Travel");
    listBackup(100);
    const std::unique_ptr<ListBackupsCatalog> catalog = this->catalog();
    try {
        catalog->list();
        ADD_FAILURE();
    } catch (const ListBackupsCatalog::NotListed& error) {
        // The last field tells that none of the destination's backups was listed, which the
        // message words as not attached. One backup of abc is listed, so just its other two are
        // missing.
        EXPECT_THAT(error.destinations,
            ElementsAre(Missing{"abc", "destination e90b", 2, false}, Missing{"B", "Travel", 2, true}));
        EXPECT_STREQ(error.what(),
            "tmutil listbackups doesn't list every backup of the merged list: destination e90b: 2 of its backups not "
            "listed; Travel isn't attached (none of its 2 backups listed). Attach every backup disk and run again; "
            "nothing was indexed");
    }
    for (const double date : {0, 50, 150, 200})
        listBackup(date);
    EXPECT_THAT(dates(catalog->list()), ElementsAre(100, 0, 50, 150, 200));
    EXPECT_TRUE(catalog->lastList());
    platform::files::writeAtomically(preferencesPath(), "no property list");
    EXPECT_THROW(catalog->list(), platform::PropertyListError);
    EXPECT_TRUE(catalog->lastList()) << "nothing was learnt that replaces it";
}

TEST_F(ListBackupsCatalogTest, DoesWithoutHeldBackups)
{
    prefer("A", {0});
    const std::shared_ptr<ChangeIndexStore> index = ChangeIndexStore::inMemory();
    MergedBackupList before;
    // The index knows B's backup at start + 10 from an accepted run, but the preferences name only
    // A. tmutil needn't list that backup; it comes from the index, with a name made from its date,
    // 14:15:12 UTC, and a root that isn't mounted.
    before.points = {{start, "A"}, {start + 10, "B"}};
    before.destinations = {{.id = "A"}, {.id = "B"}};
    index->storeDestinationTags(before, start);
    index->acceptRun(before.points, start, {});
    listBackup(0);
    const std::vector<BackupPoint> points = catalog(index)->list();
    ASSERT_THAT(dates(points), ElementsAre(0, 10));
    EXPECT_EQ(points[1].name, "2024-03-05-141512");
    EXPECT_EQ(points[1].destinationID, "B");
    EXPECT_TRUE(
        points[1].root.ends_with("/Volumes/.timemachine/unknown/2024-03-05-141512.backup/2024-03-05-141512.backup"));
    EXPECT_FALSE(MountedBackups::isMounted(points[1]));
}

TEST_F(ListBackupsCatalogTest, TheNewestBackupDecidesWhoseDatesCount)
{
    prefer("A", {0, 100});
    prefer("B", {50, 100});
    prefer("C", {});
    // A and B share the newest date, 100, and the first of them wins; C has no dates and doesn't
    // count. D's 101 is newer still, so its dates alone are given next.
    EXPECT_THAT(PreferencesBackupCatalog::backupDates(preferencesPath()), ElementsAre(start, start + 100));
    prefer("D", {101});
    EXPECT_THAT(PreferencesBackupCatalog::backupDates(preferencesPath()), ElementsAre(start + 101));
    platform::files::writeAtomically(preferencesPath(), platform::PropertyList().xml());
    EXPECT_THAT(PreferencesBackupCatalog::backupDates(preferencesPath()), IsEmpty());
}

} // namespace
