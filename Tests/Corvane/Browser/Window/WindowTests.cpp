/*
 * Tests the window around the list: the messages for missing data, the health line, the inspector,
 * the visibility menu, the overrides sheet and the folders in the sidebar. Tests that need the
 * whole window use SampleWindow, act on the view or the model, and look at the other side for the
 * effect. Smaller parts are built directly from values, as with HealthLine and ChangeFacts. The
 * helpers titles and lines turn menus and facts into short strings, so that one comparison covers
 * order, wording and state.
 */
#include "Corvane/Browser/Changes/BuildingIndexView.h"
#include "Corvane/Browser/Changes/ChangeFacts.h"
#include "Corvane/Browser/Changes/ChangeInspector.h"
#include "Corvane/Browser/Changes/InspectorParts.h"
#include "Corvane/Browser/Changes/TreatmentMenu.h"
#include "Corvane/Browser/Health/BackupHealthView.h"
#include "Corvane/Browser/History/RestoreFooter.h"
#include "Corvane/Browser/Model/UnavailableBrowser.h"
#include "Corvane/Browser/Window/HealthLine.h"
#include "Corvane/Shell/TrackingMonitor.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Desktop/Dialogs.h"
#include "Tests/Corvane/Browser/Window/SampleWindow.h"

namespace corvane::samples {
namespace {

using namespace platform::ui;
using testing::ElementsAre;
using testing::HasSubstr;

// Writes a separator as "-" and puts a disabled item in parentheses, so an expected title without
// them also says that the item can be chosen.
std::vector<std::string> titles(const MenuItems& items)
{
    std::vector<std::string> all;
    for (const MenuItem& item : items)
        all.push_back(item.kind == MenuItem::Kind::separator ? "-"
                      : item.isEnabled                       ? item.title
                                                             : "(" + item.title + ")");
    return all;
}

// Adds "!" to a fact that asks for attention and "?" to one with a help text, in that order: "Last
// copy in!?" has both.
std::vector<std::string> lines(const std::vector<Fact>& facts)
{
    std::vector<std::string> all;
    for (const Fact& fact : facts)
        all.push_back(fact.label + (fact.attention ? "!" : "") + (fact.help ? "?" : ""));
    return all;
}

TEST(BrowserWindow, SaysWhyThereIsNothingToShow)
{
    EXPECT_TRUE(
        SampleWindow(std::make_shared<FixtureBrowser>(FixtureBrowser::Scenario::empty)).shown.has<BuildingIndexView>());

    const auto model =
        std::make_shared<BrowserModel>(std::make_shared<UnavailableBrowser>("--store-path needs a file path"));
    // The status is still being checked and the model has not been refreshed, so the window shows
    // that it is loading. The reason for the refusal appears after refreshStatus.
    Shown refused(BrowserWindow{model, WatchdogStatus::checking()}, {788, 520});
    EXPECT_TRUE(refused.hasText("Loading changes…"));
    model->refreshStatus(false, true);
    EXPECT_TRUE(refused.wait([&] { return refused.hasText("--store-path needs a file path"); }));
    EXPECT_TRUE(refused.hasText("Can’t be read"));
}

TEST(BrowserWindow, DoesNotClaimThatNothingIsAtRiskWhenNothingWasJudged)
{
    struct RiskBrowser : FixtureBrowser {
        RiskListing answer;
        RiskListing lastCopyAtRisk(const RiskQuery&) override { return answer; }
    };
    // An empty answer may be called good news only if the question could be judged. The two flags
    // mark answers where it could not.
    const std::pair<RiskListing, const char*> cases[] = {
        {{}, "Nothing found at risk"},
        {{.noBackupList = true}, "Can’t tell what is at risk"},
        {{.severalDestinations = true}, "Can’t tell what is at risk"},
    };
    for (const auto& [answer, title] : cases) {
        const auto source = std::make_shared<RiskBrowser>();
        // Set before the window exists, so that no load can see the default answer.
        source->answer = answer;
        SampleWindow window(source);
        window.show(BrowserSection::filter(ChangeFilter::lastCopyAtRisk));
        EXPECT_TRUE(window.shown.hasText(title));
    }
}

TEST(BrowserWindow, TellsTheMonitorWhichPageIsOnScreen)
{
    SampleWindow window;
    const auto tracking = std::make_shared<TrackingMonitor>(TrackingMonitor::Inputs());
    // Shows the window again, this time with a monitor, which SampleWindow does not pass by
    // itself.
    window.shown.show(BrowserWindow{window.model, window.status(), tracking} | identity("tracked"));
    const auto visiblePages = [&] {
        window.shown.size();
        return std::pair(tracking->isGlanceVisible(), tracking->isDetailVisible());
    };
    EXPECT_EQ(visiblePages(), std::pair(true, false));
    window.shown.only<HealthLine>().action();
    EXPECT_EQ(visiblePages(), std::pair(false, true));
    EXPECT_TRUE(window.shown.has<BackupHealthView>());
    // A search covers the page, so the monitor is told that neither the glance nor the detail is
    // visible.
    window.shown.enter("Find a file, even if it’s gone", "pdf");
    EXPECT_EQ(visiblePages(), std::pair(false, false));
}

TEST(HealthLine, TrackingSpeaksOnlyWhileTheBackupsAreFine)
{
    using enum TrackingStatus::Tone;
    const WatchdogStatus fine{.headline = "Backed up"};
    const WatchdogStatus late{.headline = "Late", .tone = WatchdogStatus::Tone::attention};
    const auto texts = [](const WatchdogStatus& status, TrackingStatus::Tone tone) {
        return Shown(HealthLine{status, {{"Tracking", "Detail", tone}}, "Old"}, {228}).texts();
    };
    // With backups in order, a normal tone leaves the line to the backup and its second text, a
    // note takes the second place, and attention takes over the whole line. A late backup silences
    // tracking even at attention.
    EXPECT_THAT(texts(fine, normal), ElementsAre("Backed up", "Old"));
    EXPECT_THAT(texts(fine, note), ElementsAre("Backed up", "Tracking"));
    EXPECT_THAT(texts(fine, attention), ElementsAre("Tracking", "Detail"));
    EXPECT_THAT(texts(late, attention), ElementsAre("Late"));
    EXPECT_THAT(Shown(HealthLine{fine, {}, "Old"}, {228}).spoken(), HasSubstr("Backup Health: Backed up. Old"));
}

TEST(Inspector, StaysClosedUntilAnotherChangeIsSelected)
{
    SampleWindow window;
    window.show(allChanges);
    ASSERT_TRUE(window.shown.has<ChangeInspector>());
    // Pulls the inspector's left edge to 10 from the right side of the window, which is 1120 wide,
    // and so closes it.
    window.shown.drag({819.5, 400}, {1110, 400});
    // A refresh leaves the selection as it was, so it must not bring the inspector back.
    window.model->refreshQuietly();
    EXPECT_FALSE(window.shown.has<ChangeInspector>());

    window.select("Documents/Contracts/lease.pdf");
    EXPECT_THAT(lines(window.shown.only<FactGrid>().facts),
        ElementsAre("Change", "Last changed", "Gone from", "Kind", "Last copy in", testing::StartsWith("On this Mac")));
    EXPECT_TRUE(window.shown.only<RestoreFooter>().offer.primary);
    // With nothing selected there is nothing to inspect, so the inspector goes although it was not
    // closed by hand.
    window.model->setSelection(std::nullopt);
    EXPECT_FALSE(window.shown.has<ChangeInspector>());
}

TEST(Inspector, WarnsOfAThinnedLastCopyUnlessAnOlderBackupHoldsIt)
{
    const BrowserText text = sampleModel(std::make_shared<FixtureBrowser>())->text();
    // A file deleted in backup 20 whose last copy is in backup 10, which is known exactly but
    // thinned. The history below tells the same story, and isHeld is what varies.
    const BrowseChange change{.path = home + "a.txt",
        .kind = BrowseChange::Kind::deleted,
        .backupID = 20,
        .olderBackup = BrowseBackup::forKey(10, BackupTrust::exact, true)};
    FileHistory history;
    history.versions.emplace_back(*change.olderBackup).end = FileVersion::Deleted{BrowseBackup::forKey(20)};
    const auto factsWhenHeld = [&](std::optional<bool> isHeld) {
        history.versions[0].isHeld = isHeld;
        return lines(ChangeFacts{.change = change, .text = text, .history = &history}.facts());
    };
    // A copy known to be held needs no warning. Not knowing is treated with caution and marks the
    // fact, and knowing that it is not held adds a fact about the backups as well.
    EXPECT_THAT(factsWhenHeld(true), ElementsAre("Change", "Kind", "Last copy in?"));
    EXPECT_THAT(factsWhenHeld(std::nullopt), ElementsAre("Change", "Kind", "Last copy in!?"));
    EXPECT_THAT(factsWhenHeld(false), ElementsAre("Change", "Kind", "Last copy in!?", "Backups!"));
}

TEST(VisibilityMenu, OffersTheItemThenItsFolder)
{
    SampleWindow window;
    const auto menu = [&](std::optional<ChangeRows::Target> target) {
        return titles(treatmentMenu(window.model, target));
    };
    // Without a target just the entry for the sheet is left, with no separator above it.
    EXPECT_THAT(menu(std::nullopt), ElementsAre("Overrides…"));
    EXPECT_THAT(menu({{.path = home + ".zshrc", .isHidden = true}}),
        ElementsAre("Show “.zshrc” With Visible Files", "Show “.zshrc” Under Hidden", "-", "Overrides…"));
    window.model->setTreatment(ChangeVisibility::shown, home + "A.app", false);
    // The target is a folder inside a package, but the menu speaks of the package. As that is
    // already set to be shown, the menu offers the opposite and the way back to Finder's setting.
    EXPECT_THAT(menu({{.path = home + "A.app/Contents", .isFolder = true, .package = home + "A.app"}}),
        ElementsAre("Show “A.app” Under Hidden", "Use Finder’s Visibility for “A.app”", "-", "Overrides…"));
    EXPECT_EQ(menu({{.path = home + "Music", .isFolder = true}}).front(), "Show Changes in This Folder");
}

TEST(OverridesSheet, TellsAFileChoiceFromAFolderChoiceOfTheSamePath)
{
    SampleWindow window;
    // The same path gets two choices, first as a folder and then as a file. They are kept apart,
    // so the second does not replace the first.
    window.model->setTreatment(ChangeVisibility::shown, home + "plan", false);
    window.model->setTreatment(ChangeVisibility::hidden, home + "plan", true);
    window.model->showsOverrides = true;
    EXPECT_TRUE(window.shown.hasText("With Visible Files") && window.shown.hasText("Under Hidden"));
    window.shown.type({Key::tab});
    // Removes the first row, the folder's choice. The text "Under Hidden", which belongs to the
    // file's choice, has to survive.
    window.shown.type({Key::space});
    EXPECT_TRUE(window.model->overrides->folders.empty());
    EXPECT_TRUE(window.shown.hasText("Under Hidden"));
    window.shown.press("Remove All");
    EXPECT_TRUE(window.model->overrides->isEmpty());
    window.shown.type({Key::enter});
    EXPECT_FALSE(window.model->showsOverrides);
}

TEST(Locations, AreAddedByTheDialogAndRemovedByTheDeleteKey)
{
    SampleWindow window;
    // Replaces the system's folder dialog, and checks its rule for refusing folders on the way.
    // "/Users/jorin2" begins with the home folder's path but is not inside it, so comparing the
    // beginnings of the strings would not be enough. The home folder itself is accepted.
    setDialogStandIn({.folder = [](const FolderDialog& dialog) {
        EXPECT_EQ(dialog.refuse("/Users/jorin2").value().title, "“jorin2” isn’t in your home folder");
        EXPECT_FALSE(dialog.refuse("/Users/jorin"));
        return home + "Documents/Gone";
    }});
    window.shown.choose("Add Folder", "Other Folder…");
    window.waitFor([&] { return window.shown.hasText("Remove from Sidebar"); });
    setDialogStandIn({});
    EXPECT_THAT(
        titles(window.shown.menu("Gone, not on this Mac")), ElementsAre("Remove from Sidebar", "-", "Add Folder…"));

    window.shown.click(window.shown.frameOf("Gone, not on this Mac").center());
    window.shown.type({Key::deleteForward});
    // Removing the folder whose page is open also has to leave that page, and the window returns
    // to Home.
    EXPECT_TRUE(window.model->pinned->paths().empty());
    EXPECT_EQ(window.model->windowTitle(), "Home");
}

TEST(Locations, NothingMoreIsOfferedAtTheLimit)
{
    SampleWindow window;
    for (std::size_t index = 0; index < PinnedFolders::limit; ++index)
        window.model->pinFolder(platform::concat(home, "folder ", index));
    // The indexes run from 0, so "folder 19" is the last of 20. Its row is below the visible part
    // of the sidebar unless pinning scrolls to it.
    EXPECT_THAT(window.shown.spoken(), HasSubstr("row \"folder 19\", selected")) << "scrolled into sight";
    // Back to the top, where the button for adding a folder is.
    window.shown.scroll({100, 100}, -1000);
    for (const MenuItem& item : window.shown.menu("Add Folder"))
        EXPECT_TRUE(!item.isEnabled || item.kind == MenuItem::Kind::separator) << item.title;
    // At the limit a folder that is not pinned yet has its entry disabled, while one that is
    // already pinned needs no further place and keeps it.
    EXPECT_FALSE(treatmentMenu(window.model, {{.path = home + "Music", .isFolder = true}}).front().isEnabled);
    EXPECT_TRUE(treatmentMenu(window.model, {{.path = home + "folder 3", .isFolder = true}}).front().isEnabled);
}

} // namespace
} // namespace corvane::samples
