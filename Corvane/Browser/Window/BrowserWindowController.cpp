/*
 * Runs the life of the one browser window: it opens the window, reacts to its events and tears it
 * down after closing. What belongs to a window sits in one OpenWindow, while the kept state, pins
 * and hidden scan offers stay in the controller for the next one. Closing is done in two steps:
 * windowWillClose quiets the model and monitor, then a timer calls tearDown, which waits for a
 * running restore. Until then show can revive the same window by clearing that timer, which the
 * event handlers also read as the sign of a closed window.
 */
#include "Corvane/Browser/Window/BrowserWindowController.h"

#include "Corvane/Browser/Model/BackgroundLoad.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Window/BrowserWindow.h"
#include "Corvane/Shell/ActivationPolicy.h"
#include "Corvane/Shell/AppPreferences.h"
#include "Corvane/Shell/PipelineService.h"
#include "Corvane/Shell/TrackingMonitor.h"
#include "Corvane/Shell/WatchdogModel.h"
#include "CorvaneAppModel/GlanceScanMemory.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Platform/Threads/MainLoop.h"
#include "Sources/Backups/MergedBackupList.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/StoreBrowser/StoreBrowser.h"
#include "Sources/Versions/LiveBackupFolderLister.h"
#include "Sources/Versions/LiveBackupStatReader.h"

namespace corvane {
namespace {

constexpr double tearDownRetry = 2; // seconds, while a restore runs

/// Blocks. An index that can't be opened counts as one without destination tags.
MergedBackupList readBackupList(const std::optional<std::string>& store)
{
    // Without a store the answer holds a null pointer, and after a failed opening it holds no
    // value. Both reach the call below as a null index.
    const auto index = LoadAnswer<std::unique_ptr<ChangeIndexStore>>::of(
        [&] { return store ? ChangeIndexStore::openReadOnly(*store) : nullptr; });
    return MergedBackupList::fromPreferencesFile(
        TMPreferences::filePath(), index.value ? index.value->get() : nullptr, platform::Time::now(), true);
}

// Must run after the model's pipelineStatus is set, because that function is copied here. Neither
// callback holds the model strongly: the model is built over this browser, and a strong reference
// back could keep both alive.
void connectStoreBrowser(StoreBrowser& browser, const std::shared_ptr<BrowserModel>& model)
{
    browser.setBackfill([pipelineStatus = model->pipelineStatus] {
        const std::optional<PipelineStatus> status = pipelineStatus();
        return status && status->backupScan ? status->backupScan->olderBackupsNote() : std::nullopt;
    });
    // The weak pointer is locked only once the main loop runs the block, so a model that has gone
    // by then is skipped and the refresh happens on the main thread.
    browser.setFactsAnswered([weakModel = std::weak_ptr(model)] {
        platform::MainLoop::shared().post([weakModel] {
            if (const auto held = weakModel.lock())
                held->refreshQuietly();
        });
    });
}

} // namespace

// What lives and dies with one window. Members are destroyed in reverse order, so the timer and
// the window go before the monitor and the model that the window shows.
struct BrowserWindowController::OpenWindow {
    std::shared_ptr<WatchdogModel> watchdog;
    std::shared_ptr<BrowserModel> model;
    std::shared_ptr<TrackingMonitor> tracking;
    std::unique_ptr<platform::ui::Window> window;
    /// Runs from the window's close until it is torn down or shown again. The window's visibility can't stand in for
    /// it: a reopened window may be minimised.
    platform::RepeatingTimer tearDownTimer;
};

BrowserWindowController& BrowserWindowController::shared()
{
    // Allocated and deliberately never deleted, so no destructor runs for it at exit.
    static auto& controller = *new BrowserWindowController;
    return controller;
}

BrowserWindowController::BrowserWindowController()
    : scanMemory(std::make_shared<GlanceScanMemory>(appPreferences())),
      makeModel([this] { return makeLiveModel(); }),
      pinMemory_(std::make_shared<PinnedFoldersMemory>(appPreferences()))
{
    forgetRemovedDestinations();
}

// Defined here because the header only declares OpenWindow, and destroying the unique_ptr to it
// needs the complete type.
BrowserWindowController::~BrowserWindowController() = default;

void BrowserWindowController::forgetRemovedDestinations()
{
    // The store's location is read now and moved into the load, so the blocking read does not
    // touch the controller.
    startLoad(
        tasks_, "Forget removed destinations", [store = PipelineService::storeURL()] { return readBackupList(store); },
        [this](const LoadAnswer<MergedBackupList>& list) {
            // Without destination tags the list can't tell which destinations are gone, so nothing
            // is pruned. An index that failed to open thus leaves the hidden offers as they were.
            if (list.value && list.value->hasTags)
                scanMemory->pruneHidden(
                    [&](const std::string& destination) { return list.value->isForgotten(destination); });
        });
}

platform::ui::Window* BrowserWindowController::window() const { return open_ ? open_->window.get() : nullptr; }

std::shared_ptr<BrowserModel> BrowserWindowController::model() const { return open_ ? open_->model : nullptr; }

bool BrowserWindowController::isRestoring() const { return open_ && open_->model->restores.isRestoring(); }

void BrowserWindowController::show(
    std::optional<BrowserDestination> destination, const std::shared_ptr<WatchdogModel>& watchdog)
{
    // A new window gets its destination through the kept state, which makeWindow restores into the
    // model. An existing one, even if closed and awaiting tear-down, is sent there directly.
    if (!open_) {
        if (destination)
            kept_ = kept_.opening(*destination);
        makeWindow(watchdog);
    } else if (destination) {
        open_->model->open(*destination);
    }
    // Has to come before the window is shown: while the timer is set, windowDidBecomeKey returns
    // early and windowVisibilityChanged counts the window as closed. The calls from here on also
    // run for a window that is already open, so they must bear repetition.
    open_->tearDownTimer = {};
    if (!open_->model->isActive)
        open_->model->refreshStatus(false, true);
    setWindowOpen(true);
    useRegularPolicy(*open_->window);
    open_->tracking->start();
    open_->window->show();
}

std::shared_ptr<BrowserModel> BrowserWindowController::makeLiveModel()
{
    const std::shared_ptr<ChangeBrowsing> source = makeSource();
    const std::shared_ptr<LiveVersionProvider> versions = makeVersionProvider(source);
    const auto model = std::make_shared<BrowserModel>(source, false, sharedOverridesStore(), pinMemory_);
    model->pipelineStatus = pipelineStatus;
    model->versions = versions;
    model->backupStats = std::make_shared<LiveBackupStatReader>(versions);
    model->folderLister = std::make_shared<LiveBackupFolderLister>(versions);
    // Asks for the list anew at each call, and an unavailable list becomes an empty one. The
    // closure shares ownership of the source.
    const auto listed = [source] {
        return StoreBrowser::listedBackups(*source, TMPreferences::filePath()).value_or(MergedBackupList());
    };
    model->listedBackupDates = [listed] { return MergedBackupList::dates(listed().points); };
    model->readableBackupDates = [listed] { return listed().readableDates(); };
    model->saveBackupReads = saveBackupReads;
    // Uses a copy of the function as it is now, so connecting another one later does not reach
    // this model. An unknown status counts as no backup running.
    model->isBackupRunning = [readStatus = pipelineStatus] {
        const std::optional<PipelineStatus> status = readStatus();
        return status && status->backup && status->backup->running;
    };
    // These callbacks exist only on a StoreBrowser, and makeSource may return another kind of
    // source.
    if (const auto browser = std::dynamic_pointer_cast<StoreBrowser>(source))
        connectStoreBrowser(*browser, model);
    return model;
}

void BrowserWindowController::makeWindow(const std::shared_ptr<WatchdogModel>& watchdog)
{
    using platform::ui::Window;
    const std::shared_ptr<BrowserModel> model = makeModel();
    // Restored before the window is made, so that the title in its options already matches the
    // restored state.
    model->restoreKept(kept_);
    const auto tracking = std::make_shared<TrackingMonitor>(TrackingMonitor::Inputs{.pipeline = pipelineStatus,
        .storeProblem = storeProblem,
        .storeURL = PipelineService::storeURL(),
        .scopes = {model->home},
        .perform = trackingAction,
        .scanMemory = scanMemory});

    auto window =
        std::make_unique<Window>(BrowserRoot{model, watchdog, tracking}, Window::Options{.title = model->windowTitle(),
                                                                             .size = {1120, 720},
                                                                             .leastSize = {788, 520},
                                                                             .rememberedAs = "CorvaneBrowser"});
    // The handlers find the window through open_, which is set last. An event that arrives before
    // then ends at their first check.
    window->setEvents({
        .becameKey = [this] { windowDidBecomeKey(); },
        .visibilityChanged = [this] { windowVisibilityChanged(); },
        .closed = [this] { windowWillClose(); },
    });
    // Hands out a plain pointer into the model, which tearDown takes back before the model goes.
    platform::ui::PreviewPanel::setController(*window, &model->quickLook);
    open_ = std::make_unique<OpenWindow>(watchdog, model, tracking, std::move(window));
}

void BrowserWindowController::windowDidBecomeKey()
{
    if (!open_ || open_->tearDownTimer)
        return;
    BrowserModel& model = *open_->model;
    if (!model.isLoading)
        model.refreshStatus(false, true);
    // Files on this Mac may have changed while the user worked elsewhere, so comparisons with them
    // can't be relied on any more.
    model.comparisons.invalidateMacComparisons();
    open_->tracking->read();
}

void BrowserWindowController::windowVisibilityChanged()
{
    if (!open_)
        return;
    const bool isVisible = !open_->window->isCovered();
    // Covering the window counts as closing it for the pending counts, and uncovering as opening.
    // A window that awaits tear-down stays closed whatever its visibility.
    setWindowOpen(isVisible && !open_->tearDownTimer);
    open_->model->setWindowVisible(isVisible);
    open_->tracking->setWindowVisible(isVisible);
}

/// The counts of the popover and the widget wait while the window is open, and are due when it goes.
void BrowserWindowController::setWindowOpen(bool isOpen)
{
    PendingCountMonitor& counts = open_->watchdog->pendingCount;
    // Ticks only on the change from open to closed. If the window is covered and then closed, the
    // first call finds true and ticks; the second finds false and does not.
    if (std::exchange(counts.windowOpen, isOpen) && !isOpen)
        counts.tick(platform::Time::now());
    open_->watchdog->setWindowVisible(isOpen);
}

void BrowserWindowController::windowWillClose()
{
    if (!open_)
        return;
    setWindowOpen(false);
    open_->model->deactivate();
    open_->tracking->stop();
    open_->model->quickLook.hidePanel();
    restoreAccessoryPolicy(*open_->window);
    // Tear-down destroys the window, which is still in the middle of its close event here, so it
    // waits for the timer even with no delay. That gap also lets show cancel it.
    open_->tearDownTimer = platform::RepeatingTimer(0, 0, [this] { tearDown(); });
}

void BrowserWindowController::tearDown()
{
    // The restore belongs to this model, so the model has to stay. A restore that ends 5 seconds
    // after closing is noticed at the check after about 6, since checks come every 2 seconds.
    if (isRestoring()) {
        open_->tearDownTimer = platform::RepeatingTimer(tearDownRetry, 0, [this] { tearDown(); });
        return;
    }
    // Emptying open_ first makes window() and model() answer null and lets late events return
    // early. The objects themselves live until this function ends, so the state can still be read
    // before the model is closed.
    const std::unique_ptr<OpenWindow> closed = std::move(open_);
    kept_ = closed->model->kept();
    closed->model->close();
    platform::ui::PreviewPanel::setController(*closed->window, nullptr);
    // Asking first avoids creating a version reader just to empty it. The time is taken before the
    // thread starts, so copies used by a window opened meanwhile are not counted as old.
    if (versionReaderUsed()) {
        BlockingWork::startThread("Remove version copies", platform::Quality::utility,
            [usedBefore = platform::Time::now()] { sharedVersionReader()->discardCopies(usedBefore); });
    }
}

} // namespace corvane
