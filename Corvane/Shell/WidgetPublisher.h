#pragma once

#include "Platform/Threads/Task.h"
#include "Sources/Health/BackupLog.h"
#include "Sources/WatchdogStatus/WidgetInputs.h"
#include "Sources/WatchdogStatus/WidgetLifecycle.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace corvane {

/// The application's side of the widget: keeps the backup log, writes the snapshot that the widget reads, and has the
/// widget reloaded when `WidgetLifecycle` says so. Failures are only logged. Main thread only.
class WidgetPublisher {
public:
    /// Over a scratch store, or without one, no snapshot is written unless the environment names a folder for it.
    explicit WidgetPublisher(const std::optional<std::string>& storeURL);

    /// Asks the widget's host for new timelines; tests replace it.
    std::function<void()> reloadTimelines;

    /// Records a check in the backup log and builds its snapshot in the background. Of several builds under way only
    /// the newest is used.
    void publish(WidgetInputs inputs);
    /// Tells the widget that the application has quit: once, and not while the computer powers off. True where there
    /// was a snapshot to write; the widget then needs a moment to reload.
    bool writeQuitSnapshot();

    void notePoweringOff() { lifecycle_.notePoweringOff(platform::Time::now()); }
    /// The widget's processes were ended and start anew.
    void noteExtensionRestarted() { perform(lifecycle_.extensionRestarted()); }

private:
    void readLog();
    void recordInLog(const WidgetInputs& inputs);
    platform::Task<> build(WidgetInputs inputs, std::int64_t generation);
    void perform(const WidgetLifecycle::Action& action);

    const std::optional<std::string> directory_; // of the snapshot
    const std::optional<std::string> logURL_;
    BackupLog::Stored backupLog_;
    WidgetLifecycle lifecycle_;
    std::int64_t generation_ = 0; // of the newest request
    platform::OwnedTasks tasks_;
};

} // namespace corvane
