#pragma once

#include "Corvane/Shell/LoginItem.h"
#include "Corvane/Shell/Notifier.h"
#include "Corvane/Shell/PendingCountMonitor.h"
#include "Platform/Interface/Observed.h"
#include "Platform/Services/ProcessActivity.h"
#include "Platform/Threads/RepeatingTimer.h"
#include "Platform/Threads/Task.h"
#include "Sources/Health/NotificationGate.h"
#include "Sources/Index/Sampling/BackupActivity.h"
#include "Sources/Pipeline/PipelineStatus.h"
#include "Sources/WatchdogStatus/TimeMachineReading.h"
#include "Sources/WatchdogStatus/TrackingStatus.h"
#include "Sources/WatchdogStatus/WatchdogStatus.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace corvane {

class GlanceScanMemory;
class WidgetPublisher;

/// What one check has read.
struct WatchdogSnapshot : TimeMachineReading {
    bool readStatusItself = false; // it ran `tmutil status` and got an answer
};

/// The application's central state: checks Time Machine, judges the backups' health, notifies, and feeds the widget.
/// The menu-bar icon, the popover, Settings and the browser follow its observed values. Held by a shared pointer; main
/// thread only. Before `start` it does nothing, so tests and pictures may simply set `status`.
class WatchdogModel {
public:
    static constexpr double toolTimeout = 10; // seconds for each run of `tmutil`

    WatchdogModel();

    platform::Observed<WatchdogSnapshot> snapshot;
    platform::Observed<BackupHealth::Report> report;
    platform::Observed<WatchdogStatus> status{WatchdogStatus::checking()};
    platform::Observed<std::optional<platform::Time>> lastChecked;
    platform::Observed<bool> isRefreshing{false};
    platform::Observed<LoginItem::State> loginItemState{LoginItem::state()};
    platform::Observed<std::optional<std::string>> loginItemError; // why the last change failed
    platform::Observed<std::optional<TrackingStatus::PopoverLine>> trackingLine;
    PendingCountMonitor pendingCount;

    // Connected before `start`. What is not connected counts as absent.
    std::function<std::optional<PipelineStatus>()> pipelineStatus = [] { return std::nullopt; };
    std::function<std::optional<TrackingStatus::StoreProblem>()> storeProblem = [] { return std::nullopt; };
    std::function<std::optional<BackupStall>()> backupStall;
    std::function<std::optional<BackupActivity::Reading>()> recentStatus; // called on the check's thread
    std::function<void(const TMStatus&, platform::Time)> recordStatus;    // called on the check's thread
    std::shared_ptr<GlanceScanMemory> glanceScanMemory;
    std::shared_ptr<WidgetPublisher> widget;

    /// The computer as the model sees it; tests replace it before `start`.
    struct System {
        platform::Clock now;
        std::function<WatchdogSnapshot(const std::optional<TMStatus>&)> readSnapshot; // off the main thread
        std::function<bool()> canReadPreferences;                                     // off the main thread
        std::function<void(const std::string& title, const std::string& body)> notify;
    };
    System system;

    /// Checks now and every five minutes. The owner calls `refresh` when the computer wakes, and `checkFullDiskAccess`
    /// when the application becomes active.
    void start();
    /// Starts a check; while one runs the request is dropped. `allowsRecentStatus`: `recentStatus` may spare a run of
    /// `tmutil status`.
    void refresh(bool allowsRecentStatus = false);
    /// Blocks. Never fails: what can't be read ends up in `errors`.
    static WatchdogSnapshot readSnapshot(const std::optional<TMStatus>& knownStatus);
    void apply(WatchdogSnapshot reading, platform::Time now);
    /// While Full Disk Access is missing: probes for it, and starts a check once it is there.
    void checkFullDiskAccess();

    /// While the popover is visible its lines are kept current, Time Machine is followed, and missing access is
    /// probed more often.
    void setPopoverVisible(bool isVisible);
    /// A visible browser window follows Time Machine as the popover does until it shows the first backup, and every
    /// 15 s while it tells of a problem.
    void setWindowVisible(bool isVisible);
    void refreshTrackingLine(platform::Time now);
    /// The time that the three lines below are written for.
    platform::Time textNow() const;
    std::optional<std::string> nextLine() const;
    std::optional<std::string> pendingLine() const;
    std::optional<std::string> riskLine() const;

    void refreshLoginItemState();
    void setOpenAtLogin(bool isOn);
    void approveLoginItem();

private:
    platform::Task<> check(bool allowsRecentStatus);
    platform::Task<> probeFullDiskAccess();
    void updatePendingCount(const std::optional<platform::Time>& previousBackup);
    void notifyOfMissingAccess();
    void rescheduleAccessTimer();
    void followTimeMachine();
    platform::Task<> refreshIfChanged();
    void publish(const std::optional<BackupStall>& stall, platform::Time now);

    Notifier notifications_;
    BackupHealth::NotificationGate gate_;
    bool accessNotified_ = false;
    bool popoverVisible_ = false;
    platform::Observed<platform::Time> popoverNow_{platform::Time::now()};
    std::optional<platform::ProcessActivity> napActivity_;
    platform::RepeatingTimer timer_;
    platform::RepeatingTimer accessTimer_;   // while Full Disk Access is missing
    platform::RepeatingTimer trackingTimer_; // while the popover is visible
    platform::RepeatingTimer firstBackupTimer_;
    platform::RepeatingTimer problemTimer_; // while the browser window is visible
    platform::TaskHandle following_;
    platform::OwnedTasks tasks_;
};

} // namespace corvane
