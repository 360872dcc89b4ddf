/*
 * Follows lost files on a practice machine from the index and the backups back to the disk. The
 * fixture writes, deletes and backs up files so that each step has something to find. The one test
 * runs four steps in a fixed order: it browses with a first model, then uses a second one to
 * search, to restore a last copy and to look inside the backups. The files restored by one step
 * remain for the next. Restores report to the main loop, so the fixture's own wait runs that loop
 * too.
 */
#include "Corvane/Browser/Window/BrowserWindowController.h"
#include "CorvaneAppModel/FindInBackupsModel.h"
#include "Examples/PracticeMachine/Indexed/IndexedMachine.h"
#include "Platform/Disks/MountNamespace.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Threads/MainLoop.h"
#include "Sources/Base/StoreLocation.h"
#include "Sources/StoreBrowser/StoreBrowser.h"
#include "Sources/Versions/VersionReader.h"
#include "Tests/Corvane/Browser/Model/ModelFixture.h"

#include <cmath>

// The browser's model over the real store and real backups, connected as the application connects it.

namespace corvane {
namespace {

using platform::durations::day;
using platform::durations::week;
using testing::Contains;
using testing::ElementsAre;

// As in the application: before the first thread starts.
[[maybe_unused]] const bool mayMount = platform::disks::enterMountNamespace();

/// Noon (UTC) on a Tuesday two to three weeks before `now`.
platform::Time earlierTuesday(platform::Time now)
{
    // 1 January 1970 was a Thursday, so day 5 is Tuesday the 6th, and the half day makes it noon.
    constexpr double firstTuesday = 5.5 * day; // of 1970
    // Rounding down gives the last Tuesday noon that is not after `now`, less than 7 days back.
    // Taking off two more weeks gives 14 to 21 days.
    return {firstTuesday + (std::floor((now.seconds - firstTuesday) / week) - 2) * week};
}

class BrowserOnMachine : public ModelFixture {
protected:
    /// Four daily backups of one week. Thinning will keep only the first and the last.
    BrowserOnMachine()
    {
        machine.addDisk("Backups");
        machine.write(report, "first draft\n");
        machine.write(untouched, "never changed\n");
        backUp();
        machine.write(report, "second draft\n");
        machine.write(plan, planContents);
        machine.write(".settings", "hidden");
        backUp();
        // From here on, `report` exists only in the first two backups and `plan` only in the
        // second. As the second is neither the first nor the last of the week, thinning puts the
        // only copy of `plan` at risk.
        machine.remove(report);
        machine.remove(plan);
        backUp();
        // The name contains the character that separates the parts of a row id, so splitting an id
        // carelessly would lose part of the path.
        machine.write("Documents/plan|more", "later");
        backUp();
        machine.write("Documents/pending.txt", "not backed up");
        machine.checkpoint();
    }
    ~BrowserOnMachine() override
    {
        // The base class drops the model too, but only after `machine` has been destroyed. It has
        // to go earlier, and before the shared reader that it uses is closed.
        dropModel();
        BrowserWindowController::sharedVersionReader()->close();
    }

    /// Also runs the main loop, to which restores and reads of backups report.
    [[nodiscard]] bool waitUntil(const std::function<bool()>& isDone)
    {
        return ModelFixture::waitUntil([&] {
            platform::MainLoop::shared().runPending();
            return isDone();
        });
    }

    // With steps of 0.9 days from Tuesday noon, the fourth backup comes 2.7 days later, early on
    // Friday, so all four lie in one week.
    void backUp()
    {
        machine.checkpoint();
        // Less than a day apart, so that each local snapshot is still there when the next backup is indexed.
        backups.push_back(
            machine.backUp({.at = backups.empty() ? earlierTuesday(now) : backups.back().date + 0.9 * day}));
        machine.index();
    }

    /// Answers the path of the restored item.
    std::string restore(const FileVersion& version, const std::string& file)
    {
        const std::string path = machine.path(file);
        const RestoreChoice choice = RestorePlanning::offerForHistory(version, path, false).primary.value();
        model->restores.startRestore(choice, platform::paths::parent(path), platform::paths::lastComponent(path));
        EXPECT_TRUE(waitUntil([&] { return !model->restores.isRestoring(); }));
        const RestoreState& state = model->restores.restoreStates().at(versionKey(choice));
        // Throwing puts the restore's own message into the test result, where `std::get` would
        // only report the wrong alternative.
        if (const auto* failure = std::get_if<RestoreFailed>(&state))
            throw std::runtime_error(failure->text);
        return std::get<RestoreDone>(state).url;
    }

    std::vector<std::string> pathsAtRisk()
    {
        model->setSection(lastCopies);
        model->reload(false);
        EXPECT_TRUE(waitUntil([&] { return !model->isLoading; }));
        std::vector<std::string> paths;
        for (const RiskItem& item : (*model->risk)->items)
            paths.push_back(item.change.path);
        return paths;
    }

    void visitEverySection();
    void searchAndRestore();
    void restoreALastCopy();
    void findInBackups();

    const std::string report = "Documents/report.txt";
    const std::string plan = "Documents/plan.pdf";
    // The length is given because the text begins with a zero byte, at which a plain C string
    // would end. It counts 11 bytes, including the final `\r\n`.
    const std::string planContents = std::string("\0\xff binary\r\n", 11);
    const std::string untouched = "Archive/untouched.txt";

    IndexedMachine machine;
    const platform::Time now = executor.now();
    std::vector<PracticeBackup> backups;
};

void BrowserOnMachine::visitEverySection()
{
    makeModel(BrowserWindowController::makeStoreBrowser(StoreLocation::defaultStore()), now);
    refresh();
    ASSERT_EQ(model->readiness->state(), BrowseReadiness::State::ready);
    EXPECT_EQ((*model->glance)->deleted().total, 2);

    // The second backup is the one that contains `.settings`. Its row is opened here so that the
    // file is among the rows checked after the loop.
    const std::string hiddenRow = "b" + std::to_string(backups[1].key()) + "|hidden";
    model->setExpanded(hiddenRow, true);
    const BrowserSection location = BrowserSection::location(model->locations->at(0).path);
    // All changes must come last, because the checks after the loop read the list that is then
    // shown.
    for (const BrowserSection& section :
        {deletedItems, lastCopies, location, BrowserSection::health(), BrowserSection::glance(), allChanges}) {
        show(section);
        SCOPED_TRACE(model->windowTitle());
        EXPECT_EQ(*model->loadError, std::nullopt);
        EXPECT_NE(inspectedPath(), "");
        if (section == deletedItems) {
            EXPECT_THAT(shownPaths(), ElementsAre(machine.path(plan), machine.path(report)));
        }
        EXPECT_FALSE(tellsObservers([&] { refresh(); }));
    }
    for (const char* file : {"Documents/pending.txt", "Documents/plan|more", ".settings"})
        EXPECT_THAT(shownPaths(), Contains(machine.path(file)));

    machine.write("Documents/news.txt", "news");
    machine.checkpoint();
    EXPECT_TRUE(tellsObservers([&] { refresh(); }));
    EXPECT_THAT(shownPaths(), Contains(machine.path("Documents/news.txt")));
    // The test assigns the next model directly, without the wait for running loads that
    // `makeModel` would have included.
    dropModel();
}

void BrowserOnMachine::searchAndRestore()
{
    model->setQuery("REPORT");
    executor.advance(model->intervals.searchDelay);
    ASSERT_TRUE(waitUntil([&] { return model->searchSelection->has_value(); }));
    ASSERT_EQ(*model->searchSelection, machine.path(report));
    model->openHistory(machine.path(report));
    ASSERT_TRUE(waitUntil([&] { return model->fileHistory->has_value(); }));
    // A copy, since a restore updates the history in the model while these versions are still in
    // use.
    const std::vector<FileVersion> versions = (*model->fileHistory)->versions;
    ASSERT_EQ(versions.size(), 2u);

    EXPECT_EQ((*model->fileHistory)->onThisMac.kind(), FileLookup::Kind::missing);
    // The later version goes first and takes the free original path. The earlier one then finds
    // the name in use and gets another, so `report` keeps the second draft.
    EXPECT_EQ(restore(versions[1], report), machine.path(report));
    EXPECT_TRUE(waitUntil([&] {
        return (*model->fileHistory)->onThisMac.exists() && (*model->selectionHistory)->onThisMac.exists();
    })) << "without a refresh";
    EXPECT_EQ(machine.read(restore(versions[0], report)), "first draft\n"); // under another name
    EXPECT_EQ(machine.read(report), "second draft\n");
}

void BrowserOnMachine::restoreALastCopy()
{
    ASSERT_THAT(pathsAtRisk(), Contains(machine.path(plan)));
    EXPECT_TRUE(model->hasRiskItems);
    model->setSelection("risk|" + machine.path(plan));
    restore(model->selectedRiskItem()->risk.version, plan);
    EXPECT_EQ(machine.read(plan), planContents);
    EXPECT_TRUE(waitUntil([&] { return (*model->risk)->items.empty() && !model->hasRiskItems; }))
        << "without a refresh";
}

/// The index has never heard of this file: it has not changed since the first backup, and the journal misses its
/// removal.
void BrowserOnMachine::findInBackups()
{
    // The recorder has to stop before the file is removed, or the journal would record the removal
    // and the search could find it.
    machine.stopRecorder();
    machine.remove(untouched);
    model->setQuery("untouched");
    executor.advance(model->intervals.searchDelay);
    ASSERT_TRUE(waitUntil([&] { return *model->searchResultsQuery == "untouched"; }));
    EXPECT_TRUE((*model->searchResults)->results.empty());

    model->openFindInBackups("untouched", machine.path("Archive"));
    const std::shared_ptr<FindInBackupsModel> sheet = model->findInBackups;
    sheet->find();
    ASSERT_TRUE(waitUntil([&] { return !sheet->isLooking(); }));
    ASSERT_TRUE(sheet->listing());
    EXPECT_THAT(sheet->listing()->notOnThisMac, ElementsAre("untouched.txt"));

    // The primary action closes the sheet and opens the file's history. That history is complete
    // only when no backup is left unread, which is why the wait below checks for it.
    sheet->performPrimary();
    EXPECT_FALSE(model->showsFindInBackups);
    ASSERT_TRUE(waitUntil([&] { return *model->fileHistory && (*model->fileHistory)->unreadBackups().empty(); }));
    const std::vector<FileVersion> versions = (*model->fileHistory)->versions;
    // The file is in all the backups but never changed, so they count as one version.
    ASSERT_EQ(versions.size(), 1u);
    restore(versions[0], untouched);
    EXPECT_EQ(machine.read(untouched), "never changed\n");

    // The history was opened from the sheet, so leaving it leads back there.
    model->leaveFileHistory();
    EXPECT_TRUE(model->showsFindInBackups);
}

// One test, since the application's version reader belongs to one machine for the life of the process.
TEST_F(BrowserOnMachine, LostFilesAreFoundAndRestoredByEveryRoute)
{
    // A failed `ASSERT` inside a step only returns from that step. The macro also ends the test,
    // so that no step runs on a state that was never reached.
    ASSERT_NO_FATAL_FAILURE(visitEverySection());

    // This model is not made by `makeModel`, so `settle` does not follow its loads. The remaining
    // steps therefore wait for conditions on the model instead.
    model = BrowserWindowController().makeModel();
    model->refreshStatus(false, true);
    ASSERT_NO_FATAL_FAILURE(searchAndRestore());
    ASSERT_NO_FATAL_FAILURE(restoreALastCopy());
    findInBackups();
}

} // namespace
} // namespace corvane
