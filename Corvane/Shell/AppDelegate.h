#pragma once

#include "Corvane/Shell/BoundarySamplerService.h"
#include "Corvane/Shell/FirstStart.h"
#include "Corvane/Shell/PipelineService.h"
#include "Corvane/Shell/WatchdogModel.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Services/SleepNotices.h"
#include "Platform/Threads/RepeatingTimer.h"
#include "Platform/Threads/Task.h"
#include "WidgetModel/WidgetLink.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

class BackupStatusMonitor;
enum class BrowserDestination;

/// Owns the long-lived services, connects and starts them when launching has finished, serves deep links, and decides
/// how the application quits. There is one, and it lives until the process ends. Main thread only.
class AppDelegate {
public:
    /// Starts nothing: that is left to the application's events.
    explicit AppDelegate(platform::ui::Application& application);

    const std::shared_ptr<WatchdogModel> model = std::make_shared<WatchdogModel>();

    /// Without a destination the browser shows what it showed last.
    void openBrowser(std::optional<BrowserDestination> destination);
    void sendFeedback();

private:
    void applicationDidFinishLaunching();
    LaunchFacts gatherLaunchFacts() const;
    void connectBrowser();
    void connectModel();
    void startPendingCount();
    void observeSleep();
    void keepMemoryLow();
    platform::Task<> checkWidgetExtension();

    void serveLinkRequests(const std::vector<std::string>& urls);
    void serve(const WidgetLink::Request& request);

    platform::ui::Application::QuitAnswer applicationShouldTerminate();
    void applicationWillTerminate();

    platform::ui::Application& application_;
    const std::shared_ptr<BackupStatusMonitor> backupStatus_;
    BoundarySamplerService sampler_;
    PipelineService pipeline_;
    bool launched_ = false;
    std::vector<WidgetLink::Request> pendingRequests_; // that came before `launched_`
    std::optional<platform::SleepNotices> sleepNotices_;
    platform::RepeatingTimer memoryTimer_;
    std::shared_ptr<void> overridesObservation_;
    platform::OwnedTasks tasks_;
};

/// Asks whether to quit although a restore is still copying; true if the user chose "Quit".
bool confirmQuitDuringRestore();

} // namespace corvane
