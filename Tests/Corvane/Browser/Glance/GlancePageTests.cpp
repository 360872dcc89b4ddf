/*
 * Plays a user at the glance page, its headline and scan panel, and the risk page, then checks
 * what is shown and what the model holds. Most tests build a `SamplePage`, whose `edit` changes
 * the sample `Glance` before the model gets it, send clicks and keys through `page.shown` and read
 * the outcome from `page.model`. Loads that an action starts finish later, so the tests call
 * `page.waitFor` before they use the result.
 */
#include "Corvane/Browser/Find/FindInBackupsBanner.h"
#include "Corvane/Browser/Glance/GlanceHeadline.h"
#include "Corvane/Browser/Glance/GlanceListActions.h"
#include "Corvane/Browser/Glance/GlanceRow.h"
#include "Corvane/Browser/Glance/GlanceScanPanel.h"
#include "Corvane/Browser/Glance/GlanceStripLegend.h"
#include "Corvane/Browser/Glance/GlanceStripSlotView.h"
#include "Corvane/Browser/Risk/RiskRow.h"
#include "Platform/Language/Wording.h"
#include "Tests/Corvane/Browser/Glance/SamplePage.h"

#include <gmock/gmock.h>

#include <ranges>

using namespace corvane;
using namespace platform::ui;
using samples::SamplePage;
using testing::Contains;
using testing::HasSubstr;

namespace {

// The glance must list at least one folder, as the search result is dereferenced as it is. One
// star is for the iterator and one for the pointer found, so the reference isn't to the local
// vector.
const GlanceItem& firstFolder(const Glance& glance)
{
    const std::vector<const GlanceItem*> items = glance.allItems();
    return **std::ranges::find_if(items, [](const GlanceItem* item) { return item->folder.has_value(); });
}

/// Presses Tab until the focused element answers `key` with the wanted effect.
bool tabUntil(Shown& shown, const Key& key, const std::function<bool()>& isDone)
{
    // `isDone` is asked before each round, so nothing is typed if it holds already. Each stop on
    // the way gets `key` too, so its effect there must not matter to the test.
    for (int stop = 0; stop < 8 && !isDone(); ++stop) {
        shown.type({Key::tab});
        shown.type({key});
    }
    return isDone();
}

// The clock stands at 14:22. The newest backup is 12 minutes older, 14:10, and `soon` is 48
// minutes later, 15:10; the expected lines, title and detail joined by a bar, take their times
// from these.
TEST(GlanceHeadline, SaysWhatIsBackedUpAndWhatIsNot)
{
    const platform::Calendar calendar("UTC");
    const BrowserText text{*calendar.date({2026, 10, 3, 14, 22}), calendar, platform::Locale("en_GB"), "/Users/a"};
    const WatchdogStatus::NextBackup soon{text.now + 48 * 60};
    const struct {
        // Having no value differs from zero: the fourth case then speaks of changes without a
        // number. The third member set to true makes 3 read as “At least 3”, and 0 as changes not
        // backed up instead of “No documents”.
        std::optional<GlancePending> pending;
        GlanceStatus status;
        std::string lines;
    } cases[] = {
        {GlancePending{3, 0, true}, {.nextBackup = soon},
            "Everything up to 14:10 is backed up|At least 3 documents changed since then · next backup around 15:10"},
        {GlancePending(), {.nextBackup = {{text.now}}},
            "Everything up to 14:10 is backed up|No documents changed since then"},
        {GlancePending{0, 0, true}, {.nextBackup = WatchdogStatus::NextBackup()},
            "Everything up to 14:10 is backed up|Changes since then aren’t backed up yet · next backup when on power"},
        {std::nullopt, {.backingUp = true, .nextBackup = soon}, "Backing up now…|Includes the changes since 14:10"},
        {GlancePending{0, 1}, {.attention = true},
            "Nothing backed up since today, 14:10|1 project is only on this Mac"},
        {GlancePending{1, 1}, {.attention = true, .backingUp = true},
            "Nothing backed up since today, 14:10|1 document and 1 project are only on this Mac · backing up now"},
    };
    Glance glance;
    // Without a newest backup there is no headline at all.
    EXPECT_EQ(GlanceHeadline::make(glance, {}, text), std::nullopt);
    glance.newestBackup = BrowseBackup::forKey((text.now - 12 * 60).floorSeconds());
    for (const auto& [pending, status, lines] : cases) {
        glance.pending = pending;
        const GlanceHeadline headline = *GlanceHeadline::make(glance, status, text);
        // Both sides go through `nonBreaking`, so the table can be typed with ordinary spaces.
        EXPECT_EQ(platform::nonBreaking(headline.title + "|" + headline.detail), platform::nonBreaking(lines));
    }
}

TEST(GlancePage, ABarIsSelectedByItsNameAndLeadsToAllChanges)
{
    SamplePage page({});
    const GlanceStripSlotView newest = page.shown.all<GlanceStripSlotView>().back();
    page.shown.click(page.shown.frameOf(newest.help).center());
    EXPECT_EQ(page.model->selectedStripBackup(), newest.slot.lastBackupID());
    EXPECT_FALSE(page.shown.has<GlanceStripLegend>());

    // The button comes with the model's answer to the selection, so pressing it at once could find
    // nothing.
    page.waitFor([&] { return page.shown.hasText("Show in All Changes"); });
    page.shown.press("Show in All Changes");
    EXPECT_EQ(page.model->section.get(), BrowserSection::filter(ChangeFilter::all));
}

TEST(GlancePage, TheKeyboardWorksTheStrip)
{
    // The second round empties both lists: Tab has to reach the strip even with no rows below it.
    for (const bool hasDocuments : {true, false}) {
        SamplePage page({.edit = [&](Glance& glance) {
            if (!hasDocuments)
                glance.setSections({}, {});
        }});
        const std::vector<GlanceStripSlotView> bars = page.shown.all<GlanceStripSlotView>();
        // With nothing selected, Left starts at the newest bar, the last one. Home then goes to
        // bar 0, so Right lands on bar 1.
        ASSERT_TRUE(tabUntil(page.shown, Key::left, [&] { return page.model->selectedStripBackup().has_value(); }));
        EXPECT_EQ(page.model->selectedStripBackup(), bars.back().slot.lastBackupID());
        page.shown.type({Key::home});
        page.shown.type({Key::right});
        EXPECT_EQ(page.model->selectedStripBackup(), bars[1].slot.lastBackupID());
        page.shown.type({Key::escape});
        EXPECT_EQ(page.model->selectedStripBackup(), std::nullopt);

        // Escape has cleared the selection, so End has to pick a bar again before Enter can open
        // its changes.
        page.shown.type({Key::end});
        page.waitFor([&] { return page.shown.hasText("Show in All Changes"); });
        page.shown.type({Key::enter});
        EXPECT_FALSE(page.model->section.get().isGlance());
    }
}

TEST(GlancePage, ASelectedBackupShowsAsItsDayInANarrowStrip)
{
    SamplePage page({});
    const std::vector<GlanceStripSlotView> backups = page.shown.all<GlanceStripSlotView>();
    // The bar is picked while the strip is wide. The assertion below ends the test if the samples
    // have no such backup, before `ofYesterday` is dereferenced.
    const auto ofYesterday = std::ranges::find_if(backups, [&](const GlanceStripSlotView& bar) {
        return bar.slot.isKnown() && !bar.slot.tally().backup.isThinned &&
               page.model->text().dayOffset(bar.slot.lastDate()) == BrowserText::DayOffset::yesterday;
    });
    ASSERT_NE(ofYesterday, backups.end());
    page.shown.press(ofYesterday->help);
    page.shown.resize({190, 900});

    EXPECT_LT(page.shown.all<GlanceStripSlotView>().size(), backups.size());
    page.waitFor([&] { return page.shown.hasText("Show Day’s Last Backup in All Changes"); });
    EXPECT_LE(page.shown.frameOf("Show Day’s Last Backup in All Changes").maxX(), 190);
}

TEST(GlancePage, AScrollingStripOpensAtItsEndAndFollowsTheSelection)
{
    SamplePage page({.edit = samples::addManyBackups, .size = {300, 900}});
    const std::vector<GlanceStripSlotView> bars = page.shown.all<GlanceStripSlotView>();
    // A bar that is scrolled away can still have a frame, but the tooltip at its centre is then
    // not its own. This needs a help text that differs from bar to bar.
    const auto isInSight = [&](const GlanceStripSlotView& bar) {
        return page.shown.tooltipAt(page.shown.frameOf(bar.help).center()) == bar.help;
    };
    EXPECT_FALSE(isInSight(bars.front()));
    EXPECT_TRUE(isInSight(bars.back()));

    ASSERT_TRUE(tabUntil(page.shown, Key::left, [&] { return page.model->selectedStripBackup().has_value(); }));
    page.shown.type({Key::home});
    EXPECT_TRUE(isInSight(bars.front()));
    page.shown.type({Key::end});
    EXPECT_TRUE(isInSight(bars.back()));
}

TEST(GlancePage, OddNamesKeepTheRowsHeightAndAppearInTheContextMenu)
{
    SamplePage page({.edit = samples::useOddNames, .size = {560, 1400}});
    const std::vector<GlanceRow> rows = page.shown.all<GlanceRow>();
    ASSERT_EQ(rows.size(), samples::oddNames().size());
    // Each row is measured alone, at the same width as the first, so line breaks or a very long
    // name must not make it taller.
    for (const GlanceRow& row : rows) {
        SCOPED_TRACE(row.title());
        EXPECT_EQ(Shown(row, {.width = 520}).size(), Shown(rows.front(), {.width = 520}).size());

        // The title is compared in repaired form because one of the odd names isn't valid UTF-8.
        const MenuItems menu = GlanceListActions{page.model, page.model->glance.get()}.rowMenu(row.item->id);
        const auto hide = std::ranges::find(
            menu, "Show “" + platform::repairedUTF8(row.title()) + "” Under Hidden", &MenuItem::title);
        EXPECT_NE(hide, menu.end());
    }
}

TEST(GlancePage, KeysOpenFoldersAndHistories)
{
    SamplePage page({});
    const GlanceItem& folder = firstFolder(page.glance());
    const GlanceItem& member = folder.members.front();
    // Selected beforehand, so that Right acts on this folder once Tab has reached the list.
    page.model->setSelection(folder.id);
    ASSERT_TRUE(tabUntil(page.shown, Key::right, [&] { return page.model->expanded.get().contains(folder.id); }));
    EXPECT_THAT(page.shown.spoken(), HasSubstr("expanded"));
    page.shown.type({Key::down});
    EXPECT_EQ(page.model->selection.get(), member.id);
    page.shown.type({Key::left});
    EXPECT_EQ(page.model->selection.get(), folder.id);
    page.shown.type({Key::space});
    EXPECT_FALSE(page.model->expanded.get().contains(folder.id));

    // Enter opens the closed folder again and Down moves into it, so that closing it by its row
    // has a selected document to hide.
    page.shown.type({Key::enter});
    page.shown.type({Key::down});
    for (const GlanceRow& row : page.shown.all<GlanceRow>()) {
        if (row.item->id == folder.id)
            row.toggle();
    }
    EXPECT_EQ(page.model->selection.get(), folder.id) << "closing a folder takes the selection of its documents";

    page.shown.type({Key::right});
    page.shown.type({Key::down});
    page.shown.type({Key::enter});
    page.waitFor([&] { return page.model->fileHistory.get().has_value(); });
    EXPECT_EQ(page.model->fileHistory.get()->path, member.change.path);
}

// The 101 documents give 101 rows: the folder's own and those of the first hundred, while the last
// is only counted. The section is said to hold 3 items but lists 1, hence the 2 more.
TEST(GlancePage, AnOpenFolderListsAHundredDocumentsAndCountsTheRest)
{
    const auto manyDocuments = [](Glance& glance) {
        GlanceItem folder = firstFolder(glance);
        folder.members.resize(101, folder.members.front());
        // The copies share one ID until their index, 0 to 100, is added to it.
        for (GlanceItem& member : folder.members)
            member.id += std::to_string(&member - folder.members.data());
        glance.setSections({}, {{folder}, 3});
    };
    SamplePage page({.edit = manyDocuments, .size = {700, 6000}});
    page.model->setExpanded(firstFolder(page.glance()).id, true);
    EXPECT_EQ(page.shown.all<GlanceRow>().size(), 101U);
    EXPECT_THAT(page.shown.texts(), Contains("1 more document here; All Changes lists it."));
    EXPECT_THAT(page.shown.texts(), Contains("2 more not shown here"));
}

TEST(GlancePage, SaysWhyItListsNothing)
{
    EXPECT_THAT(SamplePage({.scenario = SampleScenario::empty}).shown.spoken(), HasSubstr("No backups in the last"));

    // With one disk the page only says that the backup isn't indexed; the card needs an entry in
    // `unknownWithSeveralDestinations`.
    SamplePage oneDisk({.scenario = SampleScenario::rareSingle});
    EXPECT_THAT(oneDisk.shown.spoken(), HasSubstr("Quillmere hasn’t indexed the 1 backup "));
    EXPECT_FALSE(oneDisk.shown.has<FindInBackupsCard>());
    SamplePage severalDisks({.scenario = SampleScenario::rareSingle,
        .edit = [](Glance& glance) { glance.unknownWithSeveralDestinations = {1}; }});
    EXPECT_TRUE(severalDisks.shown.has<FindInBackupsCard>());

    for (const bool isMostlyKnown : {true, false}) {
        SamplePage page({.edit = [=](Glance& glance) {
            glance.setSections({}, {});
            for (GlanceBackupTally& tally : glance.tallies)
                tally.hasFolderChange = false;
            // `drop(known)` spares the first backups: all but the last in one round, just the
            // first in the other. The rest turn unknown.
            const std::size_t known = isMostlyKnown ? glance.backups.size() - 1 : 1;
            for (BrowseBackup& backup : glance.backups | std::views::drop(known))
                backup.trust = BackupTrust::unknown;
        }});
        // Checks both rounds: the sentence has to be there when most backups are known and missing
        // when most are unknown.
        EXPECT_EQ(page.shown.spoken().find("No documents deleted or changed") != std::string::npos, isMostlyKnown);
    }
}

// Each handler adds its word to `calls`, so the final text shows which ones ran and in what order.
// The lambdas refer to `calls` and `offer`, which have to outlive the panel.
TEST(GlanceScanPanel, ReportsItsButtons)
{
    std::string calls;
    const GlanceScanOffer offer{.form = GlanceScanOffer::Form::line,
        .title = "Older backups: 3 of 31 scanned · paused on battery power",
        .action = {{TrackingStatus::Action::Kind::stopOlderBackupsScan, "Stop"}},
        .hidable = true};
    const GlanceScanPanel panel{
        {offer, [&](auto kind) { calls += kind == offer.action->kind ? "stop " : "? "; }, [&] { calls += "hide "; }},
        [&] { calls += "health"; }};
    Shown shown(panel, {.width = 560});
    for (const std::string& name : {std::string("Stop"), std::string("Hide"), offer.title})
        shown.press(name);
    EXPECT_EQ(calls, "stop hide health");

    // At 560 the button starts above the title's lower edge, beside it; at 260 it has moved below.
    EXPECT_LT(shown.frameOf("Stop").y, shown.frameOf(offer.title).maxY());
    shown.resize({.width = 260});
    EXPECT_GT(shown.frameOf("Stop").y, shown.frameOf(offer.title).maxY());
}

TEST(RiskPage, ReturnOpensTheSelectedDocumentsHistory)
{
    SamplePage page({});
    page.showRisk();
    const std::vector<RiskRow> rows = page.shown.all<RiskRow>();
    ASSERT_FALSE(rows.empty());
    // Cleared so that Down has no row to start from and must pick the first one.
    page.model->setSelection(std::nullopt);
    ASSERT_TRUE(tabUntil(page.shown, Key::down, [&] { return page.model->selection.get().has_value(); }));
    EXPECT_EQ(page.model->selection.get(), rows.front().item->id());
    page.shown.type({Key::enter});
    page.waitFor([&] { return page.model->fileHistory.get().has_value(); });
    EXPECT_EQ(page.model->fileHistory.get()->path, rows.front().item->change.path);
}

} // namespace
