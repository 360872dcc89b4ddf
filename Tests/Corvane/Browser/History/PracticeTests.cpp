#include "Corvane/Browser/Find/FindInBackupsSheet.h"
#include "Corvane/Browser/History/FileHistoryView.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "CorvaneAppModel/FindInBackupsModel.h"
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Interface/Desktop/Dialogs.h"
#include "Platform/Interface/Shown.h"
#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/StoreBrowser/StoreBrowser.h"
#include "Sources/Versions/LiveBackupFolderLister.h"
#include "Sources/Versions/LiveBackupStatReader.h"
#include "Tests/Corvane/Browser/History/Fakes.h"

#include <gtest/gtest.h>

using namespace corvane;
using namespace platform::ui;

namespace {

// With no snapshots to read from, the versions can come only from the backup disk.
struct NoLocalSnapshots final : LocalSnapshotSource {
    std::vector<platform::Time> dates() override { return {}; }
    std::vector<LocalSnapshot> snapshots() override { return {}; }
};

/// Real backups of a document that changed once and was then deleted, and no index. The fixture finds the document with
/// Find in Backups and shows its history.
class PracticeRestore : public testing::Test {
protected:
    // A failed ASSERT here ends the setup and skips the test body, but TearDown still runs.
    void SetUp() override
    {
        machine.addDisk("Backups");
        // Leaves "first" in backups[0] and "second" in backups[1]; backups[2], made after the
        // removal, has no document.
        for (const char* contents : {"first\n", "second\n"}) {
            machine.write("Documents/Plan.txt", contents);
            backups.push_back(machine.backUp());
        }
        machine.remove("Documents/Plan.txt");
        backups.push_back(machine.backUp());
        connectModel();

        model->openFindInBackups("plan", machine.path("Documents"));
        shown.show(FindInBackupsSheet{model, model->findInBackups});
        shown.press("Find");
        // The search starts at backups[2], where the folder is empty. One step back, backups[1]
        // still has the document.
        ASSERT_TRUE(says("was empty in the backup"));
        shown.press("Older Backup");
        ASSERT_TRUE(says("Not on this Mac: Plan.txt"));
        shown.press("Show History");
        shown.show(FileHistoryView{model, machine.path("Documents/Plan.txt")});
        ASSERT_TRUE(says("2 versions."));
        model->selectedVersion = backups[0].key();
        ASSERT_TRUE(says("Quick Look"));
    }
    void TearDown() override
    {
        setDialogStandIn({});
        shown.show({});
        model->close();
        reader->close();
    }

    // Needs the three backups to exist already.
    void connectModel()
    {
        // Copied into the callbacks below, so the model keeps offering a backup that a test
        // deletes later and the loss shows up only when it is read.
        const std::vector<platform::Time> dates{backups[0].date, backups[1].date, backups[2].date};
        reader = std::make_shared<VersionReader>(VersionCache::startSession(scratch / "cache"), std::nullopt);
        const auto provider = std::make_shared<LiveVersionProvider>(
            reader, LiveVersionProvider::Inputs{std::make_shared<NoLocalSnapshots>(),
                        [dates] { return std::optional(dates); }, [] { return std::vector<BackupPoint>(); }});
        // Nothing creates this store, so the history has to come from the backups themselves.
        model = std::make_shared<BrowserModel>(
            std::make_shared<StoreBrowser>(scratch / "no-store", std::make_shared<LiveFileSystem>(), machine.home()));
        model->versions = provider;
        model->backupStats = std::make_shared<LiveBackupStatReader>(provider);
        model->folderLister = std::make_shared<LiveBackupFolderLister>(provider);
        model->readableBackupDates = [dates] { return dates; };
        model->isActive = true;
    }

    // Waits until the words appear anywhere in the shown text. On failure the message includes
    // that whole text.
    testing::AssertionResult says(const std::string& words)
    {
        if (fakes::waitUntil([&] { return shown.spoken().find(words) != std::string::npos; }))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << "no “" << words << "” in\n" << shown.spoken();
    }
    /// `meanwhile` happens while the save dialog is open.
    void restoreTo(
        const std::string& path, const std::function<void()>& meanwhile = [] {})
    {
        // `meanwhile` runs before the path is returned, so its change falls between opening the
        // dialog and starting the restore.
        setDialogStandIn({.save = [path, meanwhile](const SaveDialog&) {
            meanwhile();
            return std::optional(path);
        }});
        shown.press("Restore to…");
    }

    PracticeMachine machine;
    TestFolder scratch;
    std::vector<PracticeBackup> backups;
    std::shared_ptr<VersionReader> reader;
    std::shared_ptr<BrowserModel> model;
    Shown shown{Element(), {760, 700}};
};

TEST_F(PracticeRestore, ThePickedVersionComesBackAndReplacesNothing)
{
    // The name is free when the dialog opens and taken when it closes, so the restore has to
    // notice the new file by itself.
    restoreTo(machine.path("Documents/Plan.txt"), [&] { machine.write("Documents/Plan.txt", "new\n"); });
    ASSERT_TRUE(says("“Plan.txt” there is unchanged."));
    EXPECT_EQ(machine.read("Documents/Plan.txt"), "new\n");
    // The restored copy got another name, which only the finished state knows. "first" is the
    // content of backups[0], the version selected in the setup.
    EXPECT_EQ(machine.read(std::get<RestoreDone>(model->restores.restoreStates().begin()->second).url), "first\n");
}

// Three restores fail in turn in one view. Each expects different words, so a message left from
// the one before can't satisfy the next check.
TEST_F(PracticeRestore, BadLuckAfterPickingIsToldAndLeavesNothingBehind)
{
    const std::string target = machine.path("Documents/Plan.txt");
    restoreTo(machine.path("Gone/Plan.txt"));
    EXPECT_TRUE(says("The folder to restore to no longer exists."));
    restoreTo(target, [&] { machine.detach("Backups"); });
    EXPECT_TRUE(says("The backup disk isn’t connected."));
    // Without the disk, the next restore would fail for the same reason as the last.
    machine.attach("Backups");
    restoreTo(target, [&] { EXPECT_EQ(PracticeMachine::tmutil({"delete", backups[0].name}).exitCode, 0); });
    EXPECT_TRUE(says("The backup disk no longer holds the backup from"));
    // The setup removed the only document, so even a partly written file would show up here.
    EXPECT_TRUE(platform::files::contents(machine.path("Documents")).empty());
}

} // namespace
