/*
 * Builds the content of the browser window from the model, the backup status and an optional
 * tracking monitor. BrowserRoot reads the current status and hands it to BrowserWindow, whose body
 * sets the sidebar beside a bar and one detail page. The helper functions turn status and tracking
 * into what the pages need, and they all allow for a missing monitor. Information flows back as
 * well: the window tells the monitor which page is on screen, and controls call into the model or
 * the monitor.
 */
#include "Corvane/Browser/Window/BrowserWindow.h"

#include "Corvane/Browser/Changes/ChangeBrowser.h"
#include "Corvane/Browser/Changes/FolderOverridesSheet.h"
#include "Corvane/Browser/Find/FindInBackupsSheet.h"
#include "Corvane/Browser/Health/BackupHealthView.h"
#include "Corvane/Browser/History/FileHistoryView.h"
#include "Corvane/Browser/History/SearchResultsView.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Window/BrowserSidebar.h"
#include "Corvane/Popover/StatusPopover.h"
#include "Corvane/Shell/TrackingMonitor.h"
#include "Corvane/Shell/WatchdogModel.h"
#include "CorvaneAppModel/GlanceScanMemory.h"
#include "Platform/Interface/Desktop/MainMenu.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {
namespace {

// Needs both a monitor and a known backup span, because the span names the destination to look up.
// If either is missing, there is no jump to show.
std::optional<BackupSpan::Jump> latestJump(const BrowserWindow& window)
{
    const auto& span = window.status.backupSpan;
    return window.tracking && span ? window.tracking->oldestJump(span->destinationID) : std::nullopt;
}

std::optional<BackupSpan::Move> oldestMove(const BrowserWindow& window)
{
    const auto& span = window.status.backupSpan;
    return window.tracking && span ? window.tracking->oldestMove(span->destinationID) : std::nullopt;
}

std::optional<BackupSpan::GlanceLine> backupSpanLine(const BrowserWindow& window)
{
    // The three closures below borrow this local, so they must not be kept beyond the call that
    // receives them.
    const BrowserText text = window.model->text();
    return window.status.glanceLine(text.now, text.calendar, latestJump(window), oldestMove(window),
        {.day = [&](platform::Time date) { return text.shortDay(date); },
            .moment = [&](platform::Time date) { return text.dateInSentence(date); },
            .full = [&](platform::Time date) { return text.fullDateAndTime(date); }});
}

std::optional<GlanceScanControl> scanControl(const std::shared_ptr<TrackingMonitor>& tracking)
{
    // The first star reads the monitor's value and the second, in the return below, the offer
    // inside it. An empty offer therefore has to end here.
    if (!tracking || !*tracking->glanceScan)
        return std::nullopt;
    // Looks the offer up again when the user hides it, since the one on screen may have been
    // withdrawn meanwhile. The choice is recorded before the monitor updates, so that the update
    // can take it into account.
    const auto hide = [tracking] {
        if (const std::optional<GlanceScanOffer>& offer = tracking->glanceScan) {
            tracking->scanMemory->hide(offer->destinationID);
            tracking->update();
        }
    };
    return GlanceScanControl{
        **tracking->glanceScan, [tracking](TrackingStatus::Action::Kind kind) { tracking->perform(kind); }, hide};
}

Element healthPage(const BrowserWindow& window)
{
    BackupHealthView page{window.status, window.model->text(), latestJump(window), oldestMove(window)};
    page.perform = window.perform;
    // Without a monitor these fields keep the page's own defaults.
    if (const auto& tracking = window.tracking) {
        page.leftovers = tracking->leftovers;
        page.leftoverDatesShown = tracking->leftoverDatesShown;
        page.tracking = tracking->status;
        page.trackingAction = [tracking](TrackingStatus::Action::Kind kind) { tracking->perform(kind); };
    }
    return page;
}

// Chooses by precedence: a search or a file's history covers the section, which counts only when
// neither is shown. With the health section selected and a search under way, for instance, the
// results appear.
Element detailPage(const BrowserWindow& window)
{
    const auto& model = window.model;
    const WatchdogStatus& status = window.status;
    const bool attention = status.tone == WatchdogStatus::Tone::attention;
    if (model->mode->isSearch())
        return SearchResultsView{model, attention};
    // The path doubles as the view's identity, so going to another file's history counts as a new
    // page, not as an update of the old one.
    if (model->mode->isFile())
        return FileHistoryView{model, model->mode->path, attention} | identity(model->mode->path);
    if (model->section->isHealth())
        return healthPage(window);
    return ChangeBrowser{model, {attention, status.badge == WatchdogStatus::Badge::inProgress || status.isBackingUp,
                                    status.nextBackup, backupSpanLine(window), scanControl(window.tracking)}};
}

/// Tells the monitor which of the pages that it serves is on screen, since it reads more often for them.
Modifier reportingVisiblePage(const BrowserWindow& window)
{
    // The section alone is not enough, because a search or a file's history may cover its page.
    // Starting a search on the glance page turns the pair below from {true, false} into {false,
    // false}.
    const auto shows = [&](const BrowserSection& section) {
        return window.model->mode->isList() && *window.model->section == section;
    };
    const std::pair visible(shows(BrowserSection::glance()), shows(BrowserSection::health()));
    const auto report = [tracking = window.tracking](const std::pair<bool, bool>& pages) {
        if (tracking) {
            tracking->setGlanceVisible(pages.first);
            tracking->setDetailVisible(pages.second);
        }
    };
    // Reports once when the page first appears, then on changes, and withdraws both pages when it
    // goes. Captures by value, since the modifier runs after this function has returned.
    return [=](Element page) {
        return std::move(page) | onChange(visible, report, First::included) | onDisappear([report] {
            report({false, false});
        });
    };
}

struct BrowserBar {
    std::shared_ptr<BrowserModel> model;

    Element body() const
    {
        const auto backButton = [this] {
            // tr: Tooltip and screen reader name of the button that leaves a file's history.
            const std::string name = UILanguage::localized("Back");
            return Button(Symbol("chevron.backward"), [this] { model->leaveFileHistory(); }) |
                   shortcut({.key = Key::left, .option = true}) | tooltip(name) | speech({.label = name});
        };
        // tr: Stands in the window's empty search field.
        const std::string prompt = UILanguage::localized("Find a file, even if it’s gone");
        // Typing goes through setQuery instead of writing the value directly, so the model gets to
        // act on each edit.
        const Binding<std::string> query(
            [this] { return *model->query; }, [this](std::string text) { model->setQuery(std::move(text)); });
        // tr: Window subtitle when the window shows invented sample data (demos).
        const std::string subtitle = model->isSampleData ? UILanguage::localized("Sample Data") : "";
        return WindowBar({.title = model->windowTitle(),
            .subtitle = subtitle,
            .leading = {when(model->mode->isFile(), backButton)},
            .trailing = {
                SearchField(prompt, query, prompt) | shortcut({.key = {"f"}, .command = true}) | frame({.width = 280}),
                MainMenuButton{}}});
    }
};

} // namespace

Element BrowserWindow::body() const
{
    const auto findSheet = [this] {
        return when(*model->findInBackups, [&] { return FindInBackupsSheet{model, *model->findInBackups}; });
    };

    // Two things may be missing here: the monitor itself, and the status inside it. The note about
    // deleted backups depends on whether there is a jump, not on what the jump contains.
    const BrowserSidebar sidebar{model, status,
        tracking && *tracking->status ? (*tracking->status)->sidebar : std::nullopt,
        latestJump(*this) ? std::optional(BackupSpan::deletedSidebarNote()) : std::nullopt};
    const Element detail = VStack({.spacing = 0}, {BrowserBar{model}, detailPage(*this) | fill()});
    // The ideal sidebar and the least width beside it make 228 + 559 = 787, which fits the least
    // window width of 788 that BrowserWindowController sets. Change these numbers together.
    return SplitView({.least = 200, .ideal = 228, .greatest = 300, .leastBeside = 559}, sidebar, detail) |
           reportingVisiblePage(*this) |
           sheet({model, &BrowserModel::showsOverrides}, [this] { return FolderOverridesSheet{model}; }) |
           sheet({model, &BrowserModel::showsFindInBackups}, findSheet);
}

Element BrowserRoot::body() const { return BrowserWindow{model, watchdog->status, tracking, &StatusPopover::perform}; }

} // namespace corvane
