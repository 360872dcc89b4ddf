/*
 * Puts real history views into a Shown object, works them by key or button, and checks mostly what
 * a screen reader would say. The base class supplies the model, the history and the fakes behind
 * it. A test sets these up first, then shows a view. What needs a read or a comparison arrives
 * later and is awaited through says or waitUntil, while a plain check afterwards means that the
 * change has to be there at once.
 */
#include "Corvane/Browser/Changes/ChangeInspector.h"
#include "Corvane/Browser/Changes/FilePreview.h"
#include "Corvane/Browser/Compare/DiffView.h"
#include "Corvane/Browser/Compare/VersionPreview.h"
#include "Corvane/Browser/Find/FindInBackupsBanner.h"
#include "Corvane/Browser/Find/FindInBackupsSheet.h"
#include "Corvane/Browser/Health/BackupHealthView.h"
#include "Corvane/Browser/History/FileHistoryView.h"
#include "Corvane/Browser/History/RestoreFooter.h"
#include "Corvane/Browser/History/SearchResultsView.h"
#include "Corvane/Browser/History/VersionStrip.h"
#include "Platform/Interface/Desktop/Dialogs.h"
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"
#include "Tests/Corvane/Browser/History/FakeBrowser.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace corvane;
using namespace platform::ui;
using fakes::backup;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

// The fakes are a base class, so they are built before the shown view and destroyed after it.
class Views : public testing::Test, protected fakes::Browser {
protected:
    ~Views() override { setDialogStandIn({}); }

    std::string spoken() { return fakes::plain(shown.spoken()); }
    /// Waits until a screen reader would say these words.
    testing::AssertionResult says(const std::string& words)
    {
        if (fakes::waitUntil([&] { return spoken().find(words) != std::string::npos; }))
            return testing::AssertionSuccess();
        // Prints the whole spoken text, since the words often differ from the expected ones by
        // little.
        return testing::AssertionFailure() << "no “" << words << "” in\n" << spoken();
    }
    // Hands the fixture's history to the model before the page appears, so changes to history must
    // come before this call or be followed by showHistory.
    void showPage()
    {
        showHistory();
        shown.show(FileHistoryView{model, path});
    }

    // The expected words contain times of day and formatted numbers, so both settings are fixed
    // before the view is created.
    TestVariable timeZone{"TZ", "Europe/Berlin"};
    TestVariable locale{"LC_ALL", "en_GB"};
    Shown shown{Element(), {760, 700}};
};

// Two tabs reach the 09:10 card, five more the restore button. A control added to the tab order of
// the page changes these counts.
TEST_F(Views, AVersionIsPickedComparedAndRestoredByKeyboard)
{
    std::optional<SaveDialog> asked;
    setDialogStandIn({.save = [&](const SaveDialog& dialog) {
        asked = dialog;
        return std::optional(folder / "Copy.txt");
    }});
    showPage();
    EXPECT_TRUE(says("Today, 13:10 holds the same text as this Mac."));

    // The focus stays where the last press left it, so the second call counts from the picked
    // card.
    const auto tabAndPress = [&](int tabs) {
        while (tabs-- > 0)
            shown.type({Key::tab});
        shown.type({Key::space});
    };
    tabAndPress(2);
    EXPECT_TRUE(says("Removed: 2"));
    EXPECT_THAT(spoken(), HasSubstr("Added: four"));
    // One item is the copy of the picked version, the other the file on this Mac.
    EXPECT_TRUE(fakes::waitUntil([&] { return model->quickLook.items().size() == 2; }));

    tabAndPress(5); // past the three cards and Quick Look
    EXPECT_TRUE(says("As “Copy.txt”"));
    EXPECT_THAT(fakes::plain(asked.value().message), HasSubstr("today, 09:10"));

    shown.show({});
    shown.size();
    // There is no wait, so the copies have to be given back by the time the emptied view has been
    // measured.
    EXPECT_THAT(versions->inUse, IsEmpty());
}

// A version's id is that of its first backup, which moves here from 5 to 8 hours back. The
// selection was made by the old id and has to follow the version that now covers that backup.
TEST_F(Views, ThePickedVersionStaysSelectedWhenItsFirstBackupMovesBack)
{
    showPage();
    shown.press("Today, 09:10");
    // The older version must end before the newer one begins: 9 hours back, then 8.
    history.versions[0].lastBackup = backup(9);
    history.versions[1].firstBackup = backup(8);
    showHistory();
    EXPECT_EQ(shown.only<VersionStrip>().selected, backup(8).id);
    EXPECT_EQ(shown.only<RestoreFooter>().offer.primary->backup, backup(8));
    // No version covers this id, so the selection falls back to the newest one.
    model->selectedVersion = backup(99).id;
    EXPECT_EQ(shown.only<VersionStrip>().selected, backup(1).id);
}

// The newest version was read from the backup 5 hours back, where the file had another name. The
// preview has to ask for that name, while the side of this Mac keeps the present path.
TEST_F(Views, AVersionReadUnderAnEarlierNameIsPreviewedUnderIt)
{
    history.versions[2].provenance = FileVersion::Provenance::backupRead;
    history.versions[2].readBackups = {{backup(5), BackupObservation::Source::localSnapshot, "/home/ann/Draft.txt"}};
    showPage();
    // The same count as for the 09:10 card in the keyboard test, so the text does come from the
    // backup that was read.
    EXPECT_TRUE(says("Removed: 2"));
    EXPECT_EQ(versions->requests.value().at(0).path, "/home/ann/Draft.txt");
    EXPECT_EQ(model->quickLook.items().at(1).url, path);
}

// Sixty cards don't fit into the width of 760. The newest one is selected and has to end at 740,
// 20 inside the right edge, so the strip must have scrolled to its end.
TEST_F(Views, TheStripOpensAtTheSelectedCard)
{
    history.versions.clear();
    for (int hours = 60; hours > 0; --hours)
        history.versions.emplace_back(backup(hours));
    showPage();
    EXPECT_NEAR(shown.frameOf("Today, 13:10").maxX(), 740, 1);
}

// The error belongs to the model, not to a path. For a path without a loaded history it stands
// alone; where a history is there, it is added above or below without hiding the strip.
TEST_F(Views, AnErrorReplacesOnlyAHistoryThatIsNotThere)
{
    showHistory();
    model->fileHistoryError = "disk I/O error";
    shown.show(FileHistoryView{model, "/another"});
    EXPECT_TRUE(shown.hasText("disk I/O error") && !shown.has<VersionStrip>());
    shown.show(FileHistoryView{model, path});
    EXPECT_TRUE(shown.hasText("disk I/O error") && shown.has<VersionStrip>());
}

TEST_F(Views, TheFullHistoryIsLoadedFromTheBar)
{
    // Builds the history from just the reads handed in, so it has no version until the backups
    // have been read.
    source->historyOf = [](const std::string& item, const std::vector<BackupObservation>& reads) {
        return FileHistory::fromBackupReads(item, {backup(2).date, backup(1).date}, reads);
    };
    history = source->history(path, {});
    stats->failure.setValue(ReadError::destinationNotConnected());
    showPage();
    EXPECT_TRUE(says("No version found"));
    shown.press("Load Full History");
    EXPECT_TRUE(says("The backup disk isn’t connected."));
    stats->failure.setValue(std::nullopt);
    // The failed state offers this button in place of the first one. Both backups hold the same
    // file, so the version is dated by the older, 12:10.
    shown.press("Try Again");
    EXPECT_TRUE(says("Today, 12:10, Read from the backups"));
}

// Both backups of the change lie on the backup disk, so nothing may be read before the click, and
// a single click has to release both.
TEST_F(Views, OneClickReadsBothSidesOfAChangeFromTheBackupDisk)
{
    versions->set(backup(5), {VersionSource::backup("newer"), "one\nnewer\n"});
    shown.show(VersionPreview{model, VersionPreview::Subject::change(backup(20), backup(5)), path, false, history});
    // The comma discards the size; measuring on each poll keeps the view going while the test
    // waits for the check of the newer backup.
    ASSERT_TRUE(fakes::waitUntil([&] { return shown.size(), model->versionReads.info({path, backup(5)}); }));
    ASSERT_TRUE(says("Compare with Backup"));
    EXPECT_THAT(versions->requests.value(), IsEmpty());
    shown.press("Compare with Backup");
    EXPECT_TRUE(says("Added: newer"));
}

// The older side can be read at once, but the newer one needs a click. Until then this Mac's file
// stands in for it, and the heading says so.
TEST_F(Views, AChangeIsComparedWithThisMacUntilTheNewerBackupIsAskedFor)
{
    versions->set(backup(20), {.contents = "one\n"});
    versions->set(backup(5), {VersionSource::backup("newer"), "one\nnewer\n"});
    shown.show(VersionPreview{model, VersionPreview::Subject::change(backup(20), backup(5)), path, false, history});
    ASSERT_TRUE(says("→ This Mac, changed since"));

    platform::files::writeQuickly(path, "edited\n");
    // Writing the file isn't enough, as the kept comparison holds until the generation changes.
    model->comparisons.invalidateMacComparisons();
    EXPECT_TRUE(shown.has<DiffView>()) << "no flicker while the files are compared again";
    EXPECT_TRUE(says("Added: edited"));
    shown.press("Compare with Backup");
    EXPECT_TRUE(says("Added: newer"));
}

// Text is compared line by line. Contents that aren't text get two previews instead, the version
// beside the file on this Mac.
TEST_F(Views, FilesThatAreNoTextStandSideBySideAndOneHugeLineIsCut)
{
    // The length is given because a plain literal would end at the zero byte: 5 bytes up to and
    // including it, then 14 of text, make 19.
    versions->set(backup(1), {.contents = std::string("\x89PNG\0 not a picture", 19)});
    versions->set(backup(5), {.contents = std::string(999'999, 'x')});
    showPage();
    EXPECT_TRUE(says("Quick Look"));
    EXPECT_EQ(shown.all<FilePreview>().size(), 2u);
    shown.press("Today, 09:10");
    ASSERT_TRUE(fakes::waitUntil([&] { return shown.has<DiffView>(); }));
    // The line has 999,999 characters, but what is drawn of it has to stay below 2000 bytes.
    for (const std::string& drawn : shown.texts())
        EXPECT_LT(drawn.size(), 2000u);
}

// The offer's first choice is thinned, so the button takes the next, from 20 hours back, and the
// note names that backup.
TEST_F(Views, TheButtonSkipsAChoiceWhoseBackupIsGone)
{
    const VersionSource thinned = VersionSource::unavailable(VersionSource::Unavailable::thinned);
    versions->set(backup(5), {thinned});
    const RestoreChoice gone{path, backup(5), false, RestoreChoice::Role::before};
    shown.show(RestoreFooter{model, {gone, {{path, backup(20), false, RestoreChoice::Role::after}}}});
    EXPECT_TRUE(
        says("Restores this change’s version, from the backup from yesterday, 18:10. It reads the backup disk"));
    const std::vector<MenuItem> items = shown.menu("Other Versions");
    ASSERT_EQ(items.size(), 2u);
    // The lost choice stays in the menu, disabled, so the user sees that it existed.
    EXPECT_TRUE(!items[0].isEnabled && items[1].isEnabled);

    // With no other choice left, the reason replaces the note and the button can't be pressed.
    shown.show(RestoreFooter{model, {gone}});
    EXPECT_TRUE(says("Can’t be restored: Time Machine has removed the backup from today, 09:10"));
    EXPECT_ANY_THROW(shown.press("Restore to…"));
}

// The running state belongs to the 13:10 version. Another card reports that it is blocked, and
// Cancel is pressed after going back.
TEST_F(Views, ARunningRestoreCanBeCancelledAndBlocksOthers)
{
    versions->restores.isClosed = true;
    showPage();
    model->restores.startRestore({path, backup(1)}, "/to", "a");
    // Names the file being restored, not the target name “a”. The fake reports 1000 of 4000 bytes.
    EXPECT_TRUE(says("Restoring “Plan.txt”… 1 KB of 4 KB"));
    shown.press("Today, 09:10");
    EXPECT_TRUE(says("Another restore is running."));
    shown.press("Today, 13:10");
    shown.press("Cancel");
    versions->restores.isClosed = false;
    // Cancelling leaves no state, so the ordinary note is back and a new restore could start.
    EXPECT_TRUE(says("Restores this version"));
}

TEST_F(Views, ASearchResultIsInspectedAndOpened)
{
    shown.show(SearchResultsView{model});
    model->setQuery("no such name");
    EXPECT_TRUE(says("No matches for “no such name” in the index"));
    model->setQuery("e");
    // Checked right after the query changes: the old message must not stay until the new results
    // are in.
    EXPECT_THAT(spoken(), Not(HasSubstr("No matches")));
    ASSERT_TRUE(fakes::waitUntil([&] { return shown.hasText("Last Change"); }));
    // A trailing space doesn't make a new search, so the inspector stays without a wait.
    model->setQuery("e ");
    EXPECT_TRUE(shown.hasText("Last Change"));

    shown.resize({600, 700});
    EXPECT_TRUE(shown.hasText("Name") && !shown.hasText("In Backups")) << "no column runs under the inspector";

    // Copied, since it is still needed after Enter has changed the mode.
    const SearchResult second = (*model->searchResults)->results.at(1);
    shown.type({Key::tab});
    shown.type({Key::down});
    shown.type({Key::enter});
    EXPECT_EQ(*model->mode, BrowserMode::file(second.path, BrowserMode::Origin::search));
    EXPECT_EQ(shown.only<ChangeInspector>().change.path, second.path);
}

// The rows are built for what is visible, so 50,000 items give fewer than 200 texts. The sheet
// lives in the model and keeps its listing when it is closed and opened again.
TEST_F(Views, FindInBackupsShowsFewRowsOfAHugeFolderAndOpensAHistory)
{
    for (int number = 0; number < 50'000; ++number)
        lister->folders[folder.path()].push_back({.name = platform::concat("file ", number)});
    model->openFindInBackups({}, folder.path());
    const auto sheet = *model->findInBackups;
    shown.show(FindInBackupsSheet{model, sheet});
    shown.type({Key::enter});
    EXPECT_TRUE(says("50,000 items"));
    EXPECT_LT(shown.texts().size(), 200u);

    // No item matches this name, which brings up the button that clears the filter.
    shown.enter("Name:", "nothing");
    shown.press("Show All 50,000 Items");
    sheet->selection = "file 7";
    // The item is listed by the fake alone and was never written to the folder.
    EXPECT_TRUE(says("Not on this Mac: file 7"));
    shown.press("Show History");
    EXPECT_EQ(*model->mode, BrowserMode::file(folder / "file 7", BrowserMode::Origin::lookup));

    shown.show({});
    shown.size();
    // Without a name the same sheet returns as it was; with one, the name is trimmed and filled
    // in.
    model->openFindInBackups();
    EXPECT_TRUE(*model->findInBackups == sheet && sheet->listing());
    model->openFindInBackups(" name ");
    EXPECT_EQ(*(*model->findInBackups)->name, "name");
}

// With one disk affected its name is left out. With two, each gets a heading, and a disk without a
// known name is called the backup disk.
TEST_F(Views, BackupHealthNamesDisksOnlyWhereSeveralHaveLeftovers)
{
    // 744 hours are 31 days before 3 October, 14:10, which matches the 2 September, 14:10 in the
    // folder name.
    const BackupLeftovers::Folder stuck{"2026-09-02-141000.previous", backup(744).date};
    BackupHealthView view{WatchdogStatus::checking(), fakes::text()};
    view.status.destinationNames = {{"A", "Studio"}};
    view.leftovers = {{"A", {stuck}}};
    int settingsOpened = 0;
    view.perform = [&](const WatchdogStatus::Action&) { ++settingsOpened; };
    shown.show(view);
    EXPECT_THAT(spoken(), Not(HasSubstr("Studio")));
    shown.press("Show Dates");
    shown.press("Open Time Machine Settings…");
    EXPECT_EQ(settingsOpened, 1);

    // The new disk goes first and moves the old one to second place. The dates opened earlier have
    // to stay with Studio, so that state must follow the disk, not the position.
    view.leftovers.insert(view.leftovers.begin(), {"B", {stuck}});
    shown.show(view);
    EXPECT_THAT(spoken(), testing::ContainsRegex("The backup disk: 1.*collapsed.*Studio: 1.*expanded.*previous"));
}

} // namespace
