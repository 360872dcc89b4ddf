/*
 * Draws the glance page in each sample scenario and in a few made-up states, and hands every
 * drawing to `pictures::check` under a name of its own. `pages` builds the setups by name, with a
 * status worked out from the sample source, and the test goes through them for each language,
 * colour scheme and size. The page named “offer” is then taken further, to a selected backup, the
 * views for finding and inner backups, and the risk page. The setups hold finished wording, so
 * they have to be built anew for each language.
 */
#include "Corvane/Browser/Changes/InnerBackupInspector.h"
#include "Corvane/Browser/Changes/InnerBackupLine.h"
#include "Corvane/Browser/Find/FindInBackupsBanner.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Base/UILanguage.h"
#include "Tests/Corvane/Browser/Glance/SamplePage.h"
#include "Tests/Support/PictureCheck.h"

#include <gtest/gtest.h>

using namespace corvane;
using namespace platform::ui;
using platform::concat;
using platform::Time;
using samples::SamplePage;

namespace {

/// As the window words it for a source's backups.
GlanceStatus statusOf(SampleScenario scenario)
{
    FixtureBrowser source(scenario);
    // Each of the two flags belongs to a single scenario; in the others the status is a calm one
    // with a backup due in 48 minutes.
    GlanceStatus status{
        .attention = scenario == SampleScenario::needsAttention, .backingUp = scenario == SampleScenario::rareGap};
    status.nextBackup = {source.now() + 48 * platform::durations::minute};

    TMDestination destination;
    for (const BrowseBackup& backup : source.backups(std::nullopt))
        destination.backupDates.push_back(backup.date);
    // Puts the dates in ascending order for `BackupSpan::of`, whatever order the source lists its
    // backups in.
    std::ranges::sort(destination.backupDates);
    if (const std::optional<BackupSpan> span = BackupSpan::of(destination)) {
        const BrowserText text{source.now(), platform::Calendar::current(), UILanguage::currentLocale(), ""};
        status.span = span->glanceLine(text.now, text.calendar, std::nullopt, std::nullopt, std::nullopt,
            {[&](Time date) { return text.shortDay(date); }, [&](Time date) { return text.dateInSentence(date); },
                [&](Time date) { return text.fullDateAndTime(date); }});
    }
    return status;
}

// Works on a copy of the status, so one `normal` can serve several pages with different panels.
GlanceStatus withScanPanel(GlanceStatus status, GlanceScanOffer::Form form)
{
    GlanceScanOffer offer{.form = form, .hidable = true};
    // 9 of 31 leaves 22, the number in the offer's title; the three have to change together.
    offer.progress.scanned = 9;
    offer.progress.total = 31;
    offer.note = TrackingStatus::connectsUntilDoneLine("Studio NAS");
    if (form == GlanceScanOffer::Form::offer) {
        offer.title = engineString(
            {platform::counted("%lld older backup not scanned yet", "%lld older backups not scanned yet"), 22});
        offer.body = engineString("Until they are, All Changes and Version History can’t say what changed in them.");
        offer.action = {.title = engineString("Scan Older Backups Now")};
    } else {
        offer.title = engineString({"Older backups: %@",
            concat(engineString({"%lld of %lld scanned", 9, 31}), " · ", engineString("paused on battery power"))});
        offer.action = {.title = engineString("Continue Scan")};
    }
    status.scan = {offer};
    return status;
}

void withSeveralDisks(Glance& glance)
{
    for (const BrowseBackup& backup : glance.backups)
        glance.unknownWithSeveralDestinations.insert(backup.id);
}

std::map<std::string, SamplePage::Setup> pages()
{
    std::map<std::string, SamplePage::Setup> pages;
    // The keys end up in the picture names. The keys added below have to differ from the scenario
    // names, or they would replace those pages.
    for (const SampleScenario scenario : allCases<SampleScenario>())
        pages[std::string(caseName(scenario))] = {.scenario = scenario, .status = statusOf(scenario)};
    const GlanceStatus normal = statusOf(SampleScenario::normal);
    pages["offer"] = {.edit = samples::addStretch, .status = withScanPanel(normal, GlanceScanOffer::Form::offer)};
    pages["quiet"] = {.edit = [](Glance& glance) { glance.setSections({}, {}); },
        .status = withScanPanel(normal, GlanceScanOffer::Form::line)};
    pages["many"] = {.edit = samples::addManyBackups, .status = normal};
    pages["names"] = {.edit = samples::useOddNames, .status = normal};
    pages["disks"] = {.scenario = SampleScenario::rareSingle,
        .edit = withSeveralDisks,
        .status = statusOf(SampleScenario::rareSingle)};
    return pages;
}

Element offersAndInnerBackup(const SamplePage& page)
{
    const BrowserText text = page.model->text();
    // The second newest backup, which `addStretch` turns into an inner one. The page needs that
    // edit for the last two views to have a stretch to tell of.
    const BrowseBackup inner = page.glance().tallies.end()[-2].backup;
    // The index reaches back 9 days and the backups 60, so there are 51 days that the index
    // doesn't cover.
    const FindInBackupsHint hint{.indexIsPartial = true,
        .indexStart = text.now - 9 * platform::durations::day,
        .backupsStart = text.now - 60 * platform::durations::day};
    return VStack({
               FindInBackupsBanner{hint, true, text, {}},
               FindInBackupsFootnote{},
               InnerBackupLine{UnindexedBackups{inner, inner}, text, {}},
               InnerBackupInspector{page.model, inner} | frame(260, 440) | background(Color::sidebarBackground),
           }) |
           background(Color::windowBackground);
}

TEST(GlancePictures, EveryStateIsDrawn)
{
    for (const std::string& language : pictures::languages()) {
        // Pinned before `pages` runs, because the statuses are worded in the language current at
        // that moment.
        UILanguage::setPinned(language);
        for (auto [name, setup] : pages()) {
            SamplePage page(setup);
            const auto check = [&, &name = name](Shown& shown, std::string_view state) {
                for (const ColorScheme scheme : pictures::schemes()) {
                    shown.setEnvironment({.locale = language, .colorScheme = scheme});
                    for (const Size size : pictures::variants({Size{300, 800}, Size{560, 700}, Size{890, 900}})) {
                        shown.resize({size.width, size.height});
                        // Gives, for example, “glance-offer-selected-en-dark-560”. The state
                        // brings its own hyphen, so an empty one leaves no gap.
                        pictures::check(
                            shown, concat("glance-", name, state, "-", language,
                                       scheme == ColorScheme::dark ? "-dark-" : "-light-", int(size.width)));
                    }
                }
            };
            check(page.shown, "");
            if (name != "offer")
                continue;
            // Opens the folders; an item without one is set to closed.
            for (const GlanceItem* item : page.glance().allItems())
                page.model->setExpanded(item->id, item->folder.has_value());
            // Selects an inner backup of the stretch, and the wait lets its changes arrive before
            // they are drawn.
            page.model->setGlanceStripSelection(page.glance().tallies.end()[-2].id());
            page.waitFor([&] { return page.model->allChangesCovers(0).has_value(); });
            check(page.shown, "-selected");
            Shown offers(offersAndInnerBackup(page));
            check(offers, "-find");
            // Comes last, as it moves the page's only model away from the glance.
            page.showRisk();
            check(page.shown, "-risk");
        }
    }
    // The pinned language is shared by the whole process and would otherwise carry over into later
    // tests.
    UILanguage::setPinned(std::nullopt);
}

} // namespace
