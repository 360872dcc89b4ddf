/*
 * Covers how local snapshots are dated, filtered and listed, and how file states are read from the
 * snapshot that belongs to a backup. Snapshot names hold a local time without a zone, so the
 * listing tests compare that time with the moment of creation. The contents tests replace both the
 * snapshot list and the reader with fakes: prefetch fills the answers, and state and isPlaceholder
 * only report what was prefetched for that same backup.
 */
#include "Sources/Backups/Disks/LocalSnapshotContents.h"
#include "Sources/Backups/Disks/SnapshotListing.h"
#include "Tests/Support/FakeSnapshots.h"

#include <gmock/gmock.h>

#include <cerrno>
#include <stdexcept>

using namespace corvane;
using platform::Calendar;
using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using platform::durations::hour;
constexpr Time asUTC{1709648102}; // 2024-03-05 14:15:02
const std::string name = "com.apple.TimeMachine.2024-03-05-141502.local";

TEST(SnapshotListing, DatesSnapshotsWhateverTheTimeZoneWas)
{
    const Calendar berlin("Europe/Berlin");
    struct Case {
        // A name written two hours east of UTC is created at -2 h, since its clock runs ahead of
        // UTC. The difference is taken to the nearest quarter hour: 5.75 h + 100 s still gives
        // 5.75 h, but 180 s off a quarter is too much. Berlin is at UTC+1 on this date, so -1 h -
        // 180 s is accepted as near the local time, while -2 h - 180 s is not.
        double createdAfter; // the name's date, read as UTC
        std::optional<double> date;
        const char* what;
    };
    const Case cases[] = {
        {0, 0, "in UTC"},
        {-2 * hour, -2 * hour, "east of it"},
        {5.75 * hour + 100, 5.75 * hour, "a minute late"},
        {-14 * hour, -14 * hour, "the farthest zone"},
        {-15 * hour, std::nullopt, "no zone is so far"},
        {-hour - 180, -hour, "off every quarter, but near the local time"},
        {-2 * hour - 180, std::nullopt, "off every quarter"},
    };
    for (const Case& example : cases) {
        const std::vector<LocalSnapshot> found =
            SnapshotListing::timeMachineSnapshots({{name, asUTC + example.createdAfter}}, berlin);
        // A case without a date expects the snapshot to be left out altogether, not to be listed
        // with a doubtful date.
        EXPECT_EQ(found.size(), example.date ? 1 : 0) << example.what;
        for (const LocalSnapshot& snapshot : found)
            EXPECT_EQ(snapshot, (LocalSnapshot{name, asUTC + *example.date})) << example.what;
    }
}

TEST(SnapshotListing, KeepsTimeMachinesOwnInTheirOrder)
{
    const std::string later = "com.apple.TimeMachine.2024-03-05-151502.local";
    // The later snapshot comes first here, so the expected order proves sorting by date. The other
    // three entries each fail in one way: a foreign prefix, the .backup ending, and a name without
    // a date.
    const std::vector<SnapshotListing::Entry> entries{{later, asUTC + hour}, {"com.apple.os.update-1", asUTC},
        {"com.apple.TimeMachine.2024-03-05-141502.backup", asUTC}, {"com.apple.TimeMachine.x.local", asUTC},
        {name, asUTC}};
    EXPECT_THAT(SnapshotListing::timeMachineSnapshots(entries, Calendar("UTC")),
        ElementsAre(LocalSnapshot{name, asUTC}, LocalSnapshot{later, asUTC + hour}));
    EXPECT_EQ(LocalSnapshot::forDate(asUTC, Calendar("UTC")), (LocalSnapshot{name, asUTC}));
    try {
        SnapshotListing::list("/no such volume");
        ADD_FAILURE();
    } catch (const SnapshotListing::Failed& error) {
        // The error keeps the system's number as well as the text, so callers can tell a missing
        // volume from other failures.
        EXPECT_EQ(error.number, ENOENT);
        EXPECT_STREQ(error.what(), "listing snapshots failed: No such file or directory");
    }
}

class LocalSnapshotContentsTest : public testing::Test {
protected:
    static BackupPoint backup(const std::string& backupName, std::optional<Time> snapshotDate)
    {
        BackupPoint point;
        point.name = backupName;
        point.snapshotDate = snapshotDate;
        return point;
    }

    std::shared_ptr<FakeSnapshots> snapshots = std::make_shared<FakeSnapshots>();
    LocalSnapshotContents::Stats stats;
    // One entry for each call of the reader, which is how the tests tell a remembered answer from
    // a new read.
    std::vector<std::pair<std::string, std::vector<std::string>>> reads; // snapshot and paths
    // Declared last because its initializer passes on snapshots, and members are initialized in
    // the order of their declaration. The reader refers to stats and reads in the fixture, so a
    // test can change stats after this has been made.
    std::unique_ptr<LocalSnapshotContents> contents = LocalSnapshotContents::make(snapshots,
        [&](const std::vector<std::string>& paths,
            const std::string& snapshot) -> std::optional<LocalSnapshotContents::Stats> {
            reads.emplace_back(snapshot, paths);
            return stats;
        });
};

TEST_F(LocalSnapshotContentsTest, ReadsEachPathOnceInTheSnapshotOfTheBackup)
{
    // The nearest date wins, not the first entry: the distances are 1.5 s, 1.4 s and 0 s, with the
    // best one last.
    snapshots->known = {{"far", asUTC + 1.5}, {"near", asUTC - 1.4}, {"nearer", asUTC}};
    FileStat cloudFile;
    cloudFile.isDataless = true;
    // A dataless folder differs from a dataless file: its state stays unknown, so the next
    // prefetch asks for it again.
    FileStat cloudFolder = cloudFile;
    cloudFolder.state = ItemState::directory;
    stats = {{"/file", FileStat()}, {"/gone", std::nullopt}, {"/cloud", cloudFile}, {"/clouds", cloudFolder}};
    const BackupPoint point = backup("b", asUTC);
    contents->prefetch({"/file", "/gone", "/cloud", "/clouds", "/silent"}, point);
    contents->prefetch({"/file", "/clouds"}, point);
    contents->prefetch({"/file"}, point);
    contents->prefetch({}, point);
    // The second prefetch reads only /clouds, as /file is already answered. The third and the
    // empty one leave nothing to ask, so the reader is not called.
    EXPECT_THAT(reads,
        ElementsAre(testing::Pair("nearer", testing::SizeIs(5)), testing::Pair("nearer", ElementsAre("/clouds"))));

    EXPECT_EQ(contents->state("/file", point), ItemState::file);
    EXPECT_EQ(contents->state("/gone", point), ItemState::absent);
    EXPECT_FALSE(contents->isPlaceholder("/gone", point));
    EXPECT_EQ(contents->state("/cloud", point), ItemState::absent);
    // Both /gone and /cloud are absent in the snapshot's terms; only this call tells a cloud
    // placeholder from a file that was not there.
    EXPECT_TRUE(contents->isPlaceholder("/cloud", point));
    for (const char* unknown : {"/clouds", "/silent"})
        EXPECT_EQ(contents->state(unknown, point), std::nullopt);
    // Answers are kept for each backup, so the same path and snapshot date under another name know
    // nothing.
    EXPECT_EQ(contents->state("/file", backup("other", asUTC)), std::nullopt);
}

TEST_F(LocalSnapshotContentsTest, AnswersNothingWithoutASnapshotUntilThereIsOne)
{
    const BackupPoint point = backup("b", asUTC);
    stats = {{"/file", FileStat()}};
    // Three reasons not to read follow one another: no snapshot is known, the backup has no
    // snapshot date, and the listing fails. None of them may be remembered as an answer, or the
    // last prefetch would not succeed.
    contents->prefetch({"/file"}, point);
    snapshots->known = {{"s", asUTC}};
    contents->prefetch({"/file"}, backup("undated", std::nullopt));
    snapshots->fails = true;
    contents->prefetch({"/file"}, point);
    EXPECT_THAT(reads, IsEmpty());
    EXPECT_EQ(contents->state("/file", point), std::nullopt);

    snapshots->fails = false;
    contents->prefetch({"/file"}, point);
    EXPECT_EQ(contents->state("/file", point), ItemState::file);
}

TEST_F(LocalSnapshotContentsTest, RemembersTheBackupsAskedForLast)
{
    snapshots->known = {{"s", asUTC}};
    stats = {{"/file", FileStat()}};
    const auto ask = [&](std::size_t number) { contents->prefetch({"/file"}, backup(std::to_string(number), asUTC)); };
    // The bound is inclusive, so one backup more than the limit is asked for. That pushes out
    // number 0, the oldest, and keeps number 1.
    for (std::size_t number = 0; number <= LocalSnapshotContents::rememberedBackups; ++number)
        ask(number);
    EXPECT_EQ(contents->state("/file", backup("0", asUTC)), std::nullopt);
    EXPECT_EQ(contents->state("/file", backup("1", asUTC)), ItemState::file);
}

} // namespace
