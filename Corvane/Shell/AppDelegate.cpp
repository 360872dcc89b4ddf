/*
 * Runs the application's life from launch to quit. The constructor builds the services and
 * registers event handlers; the launch handler then connects the browser controller and the model
 * to those services through callbacks, and starts them. Links and reopen events meet in serve(),
 * which queues them until launching is done. Quitting is settled in two steps: first whether and
 * when to quit, then the final shutdown.
 */
#include "Corvane/Shell/AppDelegate.h"

#include "Corvane/Browser/Window/BrowserWindowController.h"
#include "Corvane/Shell/AppPreferences.h"
#include "Corvane/Shell/Feedback/Feedback.h"
#include "Corvane/Shell/StaleWidgetExtension.h"
#include "Corvane/Shell/Updates/UpdateController.h"
#include "Corvane/Shell/WidgetPublisher.h"
#include "CorvaneAppModel/BrowserDestination.h"
#include "CorvaneAppModel/FolderOverridesStore.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Interface/Desktop/Dialogs.h"
#include "Platform/Services/FreeMemory.h"
#include "Platform/Threads/MainLoop.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Index/Sampling/BackupStatusMonitor.h"
#include "Sources/StoreBrowser/StoreBrowser.h"
#include "Sources/Versions/VersionReader.h"

namespace corvane {

using platform::MainLoop;
using platform::Quality;
using platform::Time;
using platform::ui::Application;

namespace {

// A timed check reuses the sampler's reading of Time Machine's status up to this age, in seconds.
constexpr double recentStatusAge = 75;
// A reading 40 seconds old is thus recent enough when no backup runs, but too old during one.
constexpr double recentStatusAgeDuringBackup = 15;

constexpr double widgetReloadAllowance = 0.3; // seconds between the quit snapshot and the end

// The glance page breaks out of the switch to the common return, which also covers a value outside
// the enumeration.
BrowserDestination destinationOf(WidgetLink::Page page)
{
    switch (page) {
    case WidgetLink::glance: break;
    case WidgetLink::health: return BrowserDestination::health;
    case WidgetLink::notBackedUpYet: return BrowserDestination::notBackedUpYet;
    case WidgetLink::lastCopyAtRisk: return BrowserDestination::lastCopyAtRisk;
    }
    return BrowserDestination::glance;
}

// Each call makes its own StoreBrowser, which the two returned closures share and keep alive. Only
// the pending count needs the inline facts and the version provider; the count of last copies at
// risk goes without them.
PendingCountMonitor::Source openCountSource(const std::string& store, PendingCountMonitor::Count count)
{
    const std::shared_ptr<StoreBrowser> browser = BrowserWindowController::makeStoreBrowser(store);
    if (count == PendingCountMonitor::Count::pending) {
        browser->pendingFactsInline = true;
        BrowserWindowController::makeVersionProvider(browser); // which the browser keeps, to count as the window does
    }
    return {
        .pendingSummary = [browser](const FolderOverrides& overrides) { return browser->pendingSummary(overrides); },
        .lastCopyAtRisk = [browser](const RiskQuery& query) { return browser->lastCopyAtRisk(query); },
    };
}

} // namespace

// Members are initialised in the order of their declaration, so backupStatus_ must stay declared
// before sampler_ and pipeline_, which both receive it.
AppDelegate::AppDelegate(Application& application)
    : application_(application),
      backupStatus_(
          std::make_shared<BackupStatusMonitor>([] { return TMUtil::status(WatchdogModel::toolTimeout); }, Time::now)),
      sampler_(backupStatus_, PipelineService::storeURL()),
      pipeline_({
          .activity = backupStatus_,
          .diskTurns = BrowserWindowController::sharedDiskTurns(),
          .versionReader = BrowserWindowController::useVersionReader,
      })
{
    application.setEvents({
        .didFinishLaunching = [this] { applicationDidFinishLaunching(); },
        .openURLs = [this](const std::vector<std::string>& urls) { serveLinkRequests(urls); },
        .reopen = [this] { serve({}); },
        .shouldQuit = [this] { return applicationShouldTerminate(); },
        .willQuit = [this] { applicationWillTerminate(); },
        .becameActive = [this] { model->checkFullDiskAccess(); },
    });
}

// Starting

void AppDelegate::applicationDidFinishLaunching()
{
    // The facts must be gathered before anything below changes them: the next lines set the
    // first-start key, and the queue of waiting links is emptied further down.
    const LaunchFacts launch = gatherLaunchFacts();
    const bool registersLoginItem = LoginItem::decideAtFirstStart(launch);
    appPreferences().set(FirstStart::key, true);

    // The order matters from here on. The model starts only after connectModel() has set its
    // callbacks, and the widget check comes after it too, because it reports to model->widget.
    sampler_.start();
    pipeline_.start();
    connectBrowser();
    observeSleep();
    connectModel();
    startPendingCount();
    keepMemoryLow();
    BlockingWork::startThread("Clean up earlier runs", Quality::utility, BrowserWindowController::cleanUpEarlierRuns);
    tasks_.start([this] { return checkWidgetExtension(); });
    model->start();
    UpdateController::shared().start();

    // Must be set before the loop, or serve() would put each request back into the queue. The
    // exchange empties the queue and leaves the loop its own list to walk.
    launched_ = true;
    for (const WidgetLink::Request& request : std::exchange(pendingRequests_, {}))
        serve(request);
    if (FirstStart::shouldOpenWindow(launch))
        openBrowser(std::nullopt);
    // Registering waits for a later turn of the main loop, so launching finishes first. The model
    // then reads the state again to show the outcome.
    if (registersLoginItem) {
        MainLoop::shared().post([this] {
            LoginItem::registerAtFirstStart();
            model->refreshLoginItemState();
        });
    }
}

LaunchFacts AppDelegate::gatherLaunchFacts() const
{
    const std::optional<std::string>& store = PipelineService::storeURL();
    return {
        .windowOpenedBefore = appPreferences().boolean(FirstStart::key),
        .storeExisted = store && platform::files::exists(*store),
        .launchedAsLoginItem = application_.wasOpenedAtLogin(),
        .linkWaiting = !pendingRequests_.empty(),
    };
}

// Lets the browser reach the pipeline through callbacks, so that the window controller needs no
// reference to this object's services.
void AppDelegate::connectBrowser()
{
    BrowserWindowController& browser = BrowserWindowController::shared();
    browser.pipelineStatus = [this] { return pipeline_.status(); };
    browser.storeProblem = [this] { return pipeline_.storeProblem(); };
    browser.saveBackupReads = [this](const std::vector<BackupObservation>& reads) { pipeline_.saveBackupReads(reads); };
    browser.trackingAction = [this](
                                 TrackingStatus::Action::Kind kind) { return pipeline_.performTrackingAction(kind); };
}

void AppDelegate::connectModel()
{
    model->pipelineStatus = [this] { return pipeline_.status(); };
    model->storeProblem = [this] { return pipeline_.storeProblem(); };
    model->glanceScanMemory = BrowserWindowController::shared().scanMemory;
    model->recentStatus = [this] { return backupStatus_->recentStatus(recentStatusAge, recentStatusAgeDuringBackup); };
    model->backupStall = [this] { return backupStatus_->progress(); };
    model->recordStatus = [this](const TMStatus& status, Time at) { backupStatus_->recordProgress(status, at); };
    model->widget = std::make_shared<WidgetPublisher>(PipelineService::storeURL());
}

void AppDelegate::startPendingCount()
{
    // Without a store there is nothing to count, so neither the count nor the observation of
    // overrides starts.
    const std::optional<std::string>& store = PipelineService::storeURL();
    if (!store)
        return;
    model->pendingCount.start({
        .openSource = std::bind_front(openCountSource, *store),
        .pipelineStatus = [this] { return pipeline_.status(); },
        .overrides = [] { return sharedOverridesStore().load(); },
    });
    // The callback only posts, so the count hears of a change on the main loop and not in the
    // middle of the store's notification.
    overridesObservation_ = sharedOverridesStore().observe(
        [this] { MainLoop::shared().post([this] { model->pendingCount.noteOverridesChanged(); }); });
}

void AppDelegate::observeSleep()
{
    // The pipeline learns of the wake before the model refreshes, since the model asks the
    // pipeline for its status.
    const auto didWake = [this] {
        pipeline_.noteWake();
        model->refresh();
    };
    const auto willPowerOff = [this] { model->widget->notePoweringOff(); };
    sleepNotices_.emplace(MainLoop::shared(), platform::SleepNotices::Handlers{didWake, willPowerOff});
}

/// Indexing runs, counts and the window's lists free most of the memory that they took, in pieces that the allocator
/// keeps.
void AppDelegate::keepMemoryLow()
{
    // Skipped while the browser window exists. The work runs on a background thread, so the main
    // thread doesn't wait for it.
    memoryTimer_ = platform::RepeatingTimer(120, 30, [] {
        if (!BrowserWindowController::shared().window())
            BlockingWork::startThread("Free memory", Quality::background, platform::returnFreeMemory);
    });
}

// Does nothing if there is no executable to check. Otherwise the processes are ended off the main
// thread, and the widget is notified only if that call returns true.
platform::Task<> AppDelegate::checkWidgetExtension()
{
    const std::optional<std::string> executable = StaleWidgetExtension::executableToCheck();
    if (!executable)
        co_return;
    const auto end = [executable] { return StaleWidgetExtension::endStaleProcesses(*executable); };
    if (co_await BlockingWork::run("Stale widget processes", Quality::utility, end))
        model->widget->noteExtensionRestarted();
}

// Requests

void AppDelegate::serveLinkRequests(const std::vector<std::string>& urls)
{
    // A URL that doesn't parse as a widget link is skipped, and the rest are still served.
    for (const std::string& url : urls) {
        if (const std::optional<WidgetLink::Request> request = WidgetLink::parseRequest(url))
            serve(*request);
    }
}

// A request without a page, as from a reopen event, opens the browser with no destination; one for
// the health page opens it there. Before launching has finished, either is kept for later.
void AppDelegate::serve(const WidgetLink::Request& request)
{
    if (launched_)
        openBrowser(request.open ? std::optional(destinationOf(*request.open)) : std::nullopt);
    else
        pendingRequests_.push_back(request);
}

void AppDelegate::openBrowser(std::optional<BrowserDestination> destination)
{
    BrowserWindowController::shared().show(destination, model);
}

void AppDelegate::sendFeedback() { corvane::sendFeedback(pipeline_.scanStatus(), pipeline_.lastIndexCheck()); }

// Quitting

bool confirmQuitDuringRestore()
{
    const platform::ui::Alert alert{
        // tr: Alert title when quitting while a restore copies.
        .title = UILanguage::localized("A restore is still running"),
        // tr: Alert text when quitting while a restore copies.
        .text = UILanguage::localized("Quitting stops it and removes what it has copied so far."),
        // tr: Alert button: don't quit, let the restore finish.
        .buttons = {UILanguage::localized("Keep Restoring"),
            // tr: Alert button: quit Quillmere, stopping the restore.
            UILanguage::localized("Quit")},
        .cancelButton = 0,
    };
    // The result is compared with the position of "Quit" in the buttons above, so reordering them
    // means changing this number and cancelButton.
    return platform::ui::runAlert(alert) == 1;
}

// Cancels if the user keeps a running restore. Quits at once if there is no widget or no snapshot
// was written.
Application::QuitAnswer AppDelegate::applicationShouldTerminate()
{
    if (BrowserWindowController::shared().isRestoring() && !confirmQuitDuringRestore())
        return Application::QuitAnswer::cancel;
    if (!model->widget || !model->widget->writeQuitSnapshot())
        return Application::QuitAnswer::now;
    // A written snapshot delays the end by 0.3 seconds. Having answered "later", the application
    // must send this reply, or the quit would stay pending.
    MainLoop::shared().postAfter(widgetReloadAllowance, [this] { application_.replyToQuit(true); });
    return Application::QuitAnswer::later;
}

// Asks for the snapshot once more, now without waiting on the result. The pipeline stops before
// the version reader closes, because it was given access to that reader at construction.
void AppDelegate::applicationWillTerminate()
{
    if (model->widget)
        model->widget->writeQuitSnapshot();
    pipeline_.stop();
    // The check avoids asking for the shared reader when nothing has used it.
    if (BrowserWindowController::versionReaderUsed())
        BrowserWindowController::sharedVersionReader()->close();
}

} // namespace corvane
