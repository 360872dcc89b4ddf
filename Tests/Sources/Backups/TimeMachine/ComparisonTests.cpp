/*
 * Makes two backups with a known set of changes between them and looks at the difference from
 * three sides: tmutil's comparison, the journal replayed from the event history, and the items as
 * they lie in the mounted backups. Validation brings the three together and must find a reason for
 * whatever the journal alone reports. The remaining tests cover exclusions and the line between an
 * item that a backup lacks and one that can't be looked up.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Sources/Backups/Disks/MountedBackupContents.h"
#include "Sources/Backups/Disks/TMUtilCompareRunner.h"
#include "Sources/Backups/TimeMachine/TMExclusionChecker.h"
#include "Sources/Backups/TimeMachine/TMUtil.h"
#include "Sources/Index/PreferencesBackupCatalog.h"
#include "Sources/Journal/Recording/FSEventsHistoryReplayer.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Sources/Journal/Validation.h"

#include <gmock/gmock.h>

#include <unistd.h>

using namespace corvane;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::UnorderedElementsAre;
using Change = CompareEntry::Change;

namespace {

constexpr double timeout = 60;
const std::string oddName = "M\xFCnze & <Geld>\n.txt"; // neither UTF-8 nor fit for XML

class TwoBackups : public testing::Test {
protected:
    // Between the backups one file is changed, one removed, one only tagged, one folder moved and
    // one added. The file in skipped changes too, but is excluded before the first backup, and
    // transient.txt comes and goes in between, so neither backup holds it.
    TwoBackups()
    {
        machine.addDisk("Home");
        for (const char* file : {"changed.txt", "removed.txt", "same.txt", "moved/a.txt", "mode.txt", "skipped/a.txt"})
            machine.write(file, "one");
        machine.write(oddName, "one");
        exclude({machine.path("skipped")});
        machine.backUp();

        for (const char* file : {"changed.txt", "added/deep/a.txt", "skipped/a.txt", "transient.txt"})
            machine.write(file, "two and more");
        // As long as the text it replaces, so the size can't give this change away.
        machine.write(oddName, "two");
        for (const char* file : {"removed.txt", "transient.txt"})
            machine.remove(file);
        machine.move("moved", "moved away");
        platform::files::setAttribute(machine.path("mode.txt"), "com.example.tag", "red");
        machine.backUp();

        // The list runs from old to new, and at() throws if there are fewer than two backups.
        const std::vector<BackupPoint> points = PreferencesBackupCatalog({}).list();
        older = points.at(0);
        newer = points.at(1);
    }

    // Takes the paths by value, so the verb can be put in front of them for the call.
    static void exclude(std::vector<std::string> paths)
    {
        paths.insert(paths.begin(), "addexclusion");
        EXPECT_EQ(PracticeMachine::tmutil(paths).exitCode, 0);
    }

    std::vector<std::string> paths(std::vector<std::string> files) const
    {
        for (std::string& file : files)
            file = machine.path(file);
        return files;
    }

    PracticeMachine machine{{.recordsEvents = true}};
    BackupPoint older;
    BackupPoint newer;
    TMUtilCompareRunner comparison{timeout};
    MountedBackupContents contents;
    TMExclusionChecker exclusions{timeout};
};

TEST_F(TwoBackups, DifferAsTimeMachineSays)
{
    // Runs the whole comparison again for each kind of change and keeps the paths of that kind.
    const auto found = [&](Change change) {
        std::vector<std::string> paths;
        for (const CompareEntry& entry : comparison.compare(machine.home(), older, newer))
            if (entry.change == change)
                paths.push_back(entry.path);
        return paths;
    };
    using testing::UnorderedElementsAreArray;
    EXPECT_THAT(found(Change::added), UnorderedElementsAreArray(paths({"added", "moved away"})));
    EXPECT_THAT(found(Change::removed), UnorderedElementsAreArray(paths({"removed.txt", "moved"})));
    EXPECT_THAT(found(Change::changed), UnorderedElementsAreArray(paths({"changed.txt", "mode.txt", oddName})));

    const std::string file = machine.path("changed.txt");
    // Asked for by its path on the data volume, the file is answered by its usual path. The 12 is
    // the length of "two and more".
    EXPECT_THAT(comparison.compare("/System/Volumes/Data" + file, older, newer),
        ElementsAre(CompareEntry{Change::changed, file, {"size", "mtime"}, 12}));
    EXPECT_THROW(comparison.compare(machine.path("nothing"), older, newer), TMUtil::Failure);

    // With the disk gone the comparison must refuse and name both backups, the older first, and
    // the state of an item is unknown, which is nullopt and not absent.
    machine.detach("Home");
    try {
        comparison.compare(file, older, newer);
        ADD_FAILURE() << "there is nothing to compare";
    } catch (const TMUtilCompareRunner::NotMounted& error) {
        EXPECT_EQ(error.what(), "backup not mounted (will not mount): " + older.name + ", " + newer.name);
    }
    EXPECT_EQ(contents.state(file, newer), std::nullopt);
}

TEST_F(TwoBackups, DifferAsTheJournalSays)
{
    const std::shared_ptr<JournalStore> journal = JournalStore::openInMemory();
    FSEventsHistoryReplayer replayer(journal, timeout, platform::Quality::utility);
    // Fills the journal from the events since the older backup; the query below then cuts them off
    // at the newer one's position.
    ASSERT_TRUE(replayer.replay(machine.home(), *older.lastEventID));

    const Validation::Report report =
        Validation::validate(journal->events(machine.home(), *older.lastEventID, *newer.lastEventID),
            comparison.compare(machine.home(), older, newer),
            {
                .olderState = [&](const std::string& path) { return contents.state(path, older).value(); },
                .newerState = [&](const std::string& path) { return contents.state(path, newer).value(); },
                .excluded = [&](const std::set<std::string>& paths) { return exclusions.excludedPaths(paths); },
                .touchedInAdjacentInterval = [](const std::string&) { return false; },
            });
    EXPECT_THAT(report.compareOnly, IsEmpty());
    EXPECT_THAT(report.compareOnlyMetadata, IsEmpty());
    // Six entries differ in content: changed.txt, the odd name, removed.txt, added, moved and
    // moved away. The seventh, mode.txt, got just an attribute. The journal must know all seven
    // for a coverage of 1.
    EXPECT_EQ(report.compareContent, 6);
    EXPECT_EQ(report.compareMetadataOnly, 1);
    EXPECT_EQ(report.overallCoverage(), 1);
    using Reason = Validation::JournalOnly;
    // The comparison can't know of these two files, since neither is in a backup. With a reason
    // found for both, they don't lower the explained match rate.
    EXPECT_THAT(report.journalOnly, ElementsAre(Pair(Reason::excluded, paths({"skipped/a.txt"})),
                                        Pair(Reason::transient, paths({"transient.txt"}))));
    EXPECT_EQ(report.journalMatchRateExplained(), 1);
}

TEST_F(TwoBackups, LeaveOutWhatIsExcluded)
{
    exclude({machine.path(oddName)});
    // Exclusion reaches down to paths that don't exist, such as skipped/new/deep.txt, but goes by
    // whole names: "skipped too" merely begins like an excluded folder and must not be answered.
    const std::vector<std::string> excluded = paths({"skipped", "skipped/a.txt", "skipped/new/deep.txt", oddName});
    std::set<std::string> asked(excluded.begin(), excluded.end());
    for (std::string& path : paths({"same.txt", "new/deep.txt", "skipped too"}))
        asked.insert(std::move(path));
    EXPECT_EQ(exclusions.excludedPaths(asked), std::set<std::string>(excluded.begin(), excluded.end()));
    // Absent, not unknown: the backup is there to be read and doesn't hold the folder.
    EXPECT_EQ(contents.state(machine.path("skipped"), newer), ItemState::absent);
    EXPECT_EQ(contents.state(machine.path("added"), newer), ItemState::directory);
    EXPECT_EQ(contents.state(machine.path("added"), older), ItemState::absent);
}

/// What is out of reach isn't missing, and a link on the disk leads nowhere.
TEST_F(TwoBackups, TellOnlyWhatTheyHold)
{
    const std::string file = machine.path("same.txt");
    const auto linkTo = [](const std::string& target, const std::string& link) {
        ASSERT_EQ(::symlink(target.c_str(), link.c_str()), 0);
    };
    // The link in the backup leads to the live home folder, which does have a same.txt. Finding it
    // through the link would report a file that the backup doesn't hold.
    linkTo(machine.home(), *newer.pathInBackup(machine.path("link")));
    EXPECT_EQ(contents.state(machine.path("link"), newer), ItemState::file);
    EXPECT_EQ(contents.state(machine.path("link/same.txt"), newer), ItemState::absent);
    EXPECT_EQ(contents.state(file, newer), ItemState::file);

    // Now the backup's own root is a link. Though it leads to the right folder, it isn't followed,
    // and the answer is unknown.
    platform::files::move(newer.root, newer.root + " aside");
    linkTo(newer.root + " aside", newer.root);
    EXPECT_EQ(contents.state(file, newer), std::nullopt);

    // Without the home folder in the backup nothing can be said about the items below it. Once it
    // is back the same object answers again, so it must not remember the failure.
    const std::string home = *older.pathInBackup(machine.home());
    platform::files::move(home, home + " of somebody else");
    EXPECT_EQ(contents.state(file, older), std::nullopt);
    platform::files::move(home + " of somebody else", home);
    EXPECT_EQ(contents.state(file, older), ItemState::file);

    platform::files::move(machine.diskFolder("Home") + "/.timemachine", machine.folder() + "/elsewhere");
    EXPECT_EQ(contents.state(file, older), std::nullopt) << "an empty mount point";
}

} // namespace
