/*
 * Turns a backup check into a snapshot file for the widget. `publish` records the check in the
 * log, then starts `build`, which computes the snapshot in the background and passes it to
 * `lifecycle_`; `perform` carries out the action that comes back. Quitting takes the same last
 * step without a build. `generation_` links the two paths: a build whose number is no longer the
 * newest is dropped when it resumes.
 */
#include "Corvane/Shell/WidgetPublisher.h"

#include "Platform/Foundation/Invocation.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/SystemError.h"
#include "Platform/Services/WidgetCenter.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/WatchdogStatus/WidgetContentBuilder.h"
#include "Sources/WatchdogStatus/WidgetLocation.h"
#include "WidgetModel/WidgetShared.h"

namespace corvane {

using platform::Calendar;
using platform::Time;

namespace {

const platform::Log publisherLog("widget");

using LogAccess = BackupLog::Stored::Access;

} // namespace

WidgetPublisher::WidgetPublisher(const std::optional<std::string>& storeURL)
    : reloadTimelines([] { platform::widgetCenter::reloadTimelines(WidgetShared::widgetKind()); }),
      directory_(WidgetLocation::directory(storeURL, platform::invocation::environment(), WidgetShared::groupFolder)),
      logURL_(storeURL ? std::optional(BackupLog::fileURL(*storeURL)) : std::nullopt)
{
    if (logURL_)
        readLog();
    if (!directory_)
        publisherLog.notice("widget: no snapshot is written (scratch store, no ", WidgetShared::directoryVariable, ")");
}

void WidgetPublisher::readLog()
{
    BackupLog::Stored stored = BackupLog::read(*logURL_);
    if (stored.access == LogAccess::newerFormat)
        publisherLog.notice("widget: backup log from a newer build, kept in memory only");
    // The access is noted whatever it is, since `recordInLog` decides by it whether to read again
    // and whether to write. The log in memory is replaced only by one that was read from a
    // writable file.
    backupLog_.access = stored.access;
    if (stored.access == LogAccess::writable)
        backupLog_.log = std::move(stored.log);
}

void WidgetPublisher::recordInLog(const WidgetInputs& inputs)
{
    // A file that can't be read now may hold two weeks of history: it is never overwritten unread.
    if (backupLog_.access == LogAccess::unreadable)
        readLog();
    const bool changed = backupLog_.log.record(inputs.timeMachine.destinations, inputs.timeMachine.status, inputs.stall,
        inputs.checkedAt, Calendar::current());
    // The record is made before this test, so the snapshot shows the check even where nothing can
    // be saved.
    if (!changed || !logURL_ || backupLog_.access != LogAccess::writable)
        return;
    try {
        BackupLog::write(*logURL_, backupLog_.log);
    } catch (const platform::SystemError& error) {
        // The record stays in memory, so the next check that changes the log writes this one along
        // with it.
        publisherLog.error("widget: backup log not saved: ", error.what());
    }
}

void WidgetPublisher::publish(WidgetInputs inputs)
{
    recordInLog(inputs);
    if (!directory_)
        return;
    // Copied only after `recordInLog`, so that the snapshot's history includes this very check.
    inputs.log = backupLog_.log;
    tasks_.start([this, inputs = std::move(inputs), generation = ++generation_] { return build(inputs, generation); });
}

platform::Task<> WidgetPublisher::build(WidgetInputs inputs, std::int64_t generation)
{
    // The inputs, clock and locale are fixed here, before the work leaves for the background.
    const auto make = [inputs = std::move(inputs), clock = WidgetClock::current(),
                          locale = UILanguage::currentLocale()] {
        return WidgetContentBuilder::snapshot(inputs, clock, Calendar::current(), locale);
    };
    WidgetSnapshot snapshot = co_await BlockingWork::run("Widget snapshot", platform::Quality::utility, make);
    // Another `publish` or a quit may have run during the wait. Testing before `lifecycle_` is
    // called keeps a superseded snapshot out of its state as well as out of the file.
    if (generation == generation_)
        perform(lifecycle_.publish(std::move(snapshot), Time::now(), WidgetClock::current()));
}

bool WidgetPublisher::writeQuitSnapshot()
{
    ++generation_; // a snapshot that is still being built must not replace this one
    const WidgetLifecycle::Action action = lifecycle_.quitting(Time::now(), WidgetClock::current());
    perform(action);
    return action.write && directory_;
}

void WidgetPublisher::perform(const WidgetLifecycle::Action& action)
{
    if (!directory_)
        return;
    try {
        if (action.write)
            action.write->save(*directory_);
    } catch (const std::runtime_error& error) {
        publisherLog.error("widget: snapshot not written: ", error.what());
        // Returning here skips the reload, which would only have the widget read the old file
        // again.
        lifecycle_.writeFailed();
        return;
    }
    if (action.reload) {
        reloadTimelines();
        publisherLog.info("widget: reload");
    }
}

} // namespace corvane
