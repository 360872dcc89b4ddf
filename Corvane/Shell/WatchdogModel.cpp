/*
 * Reads the state of Time Machine away from the main thread and turns each reading into the values
 * that the interface observes. A check runs readSnapshot through BlockingWork and hands the result
 * to apply, which judges it, updates report and status, and then settles notifications, timers and
 * the widget. Between the timed checks, a visible popover or window reads quietly through
 * followTimeMachine and asks for a full check only after a change. isRefreshing keeps checks from
 * overlapping.
 */
#include "Corvane/Shell/WatchdogModel.h"

#include "Corvane/Shell/WidgetPublisher.h"
#include "CorvaneAppModel/GlanceScanMemory.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Services/PowerSource.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Backups/TimeMachine/TMUtil.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/WatchdogStatus/WidgetInputs.h"

#include <algorithm>
#include <cmath>
#include <exception>

namespace corvane {

using platform::Calendar;
using platform::Quality;
using platform::RepeatingTimer;
using platform::Task;
using platform::Time;

namespace {

/// With a status from before it, a running backup would pass for one that didn't finish.
bool hasAttemptSince(Time statusRead, const TimeMachineReading& reading)
{
    // Unknown destinations count as having no attempts, and the last date is taken as the newest.
    // The margin is there because check stamps a status after the whole reading, so the status can
    // be older than its time. With a timeout of 10 s and a status stamped 12:00:00, an attempt at
    // 11:59:55 counts as later, one at 11:59:45 doesn't.
    return std::ranges::any_of(
        reading.destinations.value_or(std::vector<TMDestination>()), [&](const TMDestination& destination) {
            return !destination.attemptDates.empty() &&
                   destination.attemptDates.back() > statusRead - WatchdogModel::toolTimeout;
        });
}

} // namespace

WatchdogModel::WatchdogModel()
    : system{
          .now = Time::now,
          .readSnapshot = readSnapshot,
          .canReadPreferences = [] { return TMPreferences::canRead(TMPreferences::filePath()); },
          .notify = [this](const std::string& title, const std::string& body) { notifications_.post(title, body); },
      }
{
    // tr: Popover headline before the first status check has finished.
    report = BackupHealth::Report{.message = UILanguage::localized("Checking Time Machine…")};
}

// Checks

void WatchdogModel::start()
{
    napActivity_.emplace("Quillmere checks Time Machine every 5 minutes");
    notifications_.requestAuthorization();
    refresh();
    // Only these timed checks accept a recent status; the first check above runs `tmutil status`
    // itself.
    timer_ = RepeatingTimer(300, 30, [this] { refresh(true); });
}

void WatchdogModel::refresh(bool allowsRecentStatus)
{
    if (isRefreshing)
        return;
    // Set before the task starts, so that a second request is dropped even if the task hasn't
    // begun to run.
    isRefreshing = true;
    tasks_.start([this, allowsRecentStatus] { return check(allowsRecentStatus); });
}

Task<> WatchdogModel::check(bool allowsRecentStatus)
{
    // Runs on another thread, so it takes copies of the functions it needs and doesn't touch the
    // model.
    const auto read = [readAll = system.readSnapshot, now = system.now,
                          recent = allowsRecentStatus ? recentStatus : nullptr, record = recordStatus] {
        const std::optional<BackupActivity::Reading> known = recent ? recent() : std::nullopt;
        WatchdogSnapshot reading = readAll(known ? std::optional(known->status) : std::nullopt);
        // The known status is too old for what the preferences now say. Everything is read again,
        // this time with a status of its own.
        if (known && hasAttemptSince(known->at, reading))
            reading = readAll(std::nullopt);
        // A status that was handed in is not recorded again; it would get a new time and look
        // fresher than it is.
        if (reading.readStatusItself && reading.status && record)
            record(*reading.status, now());
        return reading;
    };
    WatchdogSnapshot reading = co_await BlockingWork::run("Watchdog check", Quality::utility, read);
    apply(std::move(reading), system.now());
    isRefreshing = false;
}

WatchdogSnapshot WatchdogModel::readSnapshot(const std::optional<TMStatus>& knownStatus)
{
    WatchdogSnapshot reading;
    // Turns a failed read into an entry in errors and lets the next read go on. The field that the
    // read would have set stays as it was.
    const auto attempt = [&](std::string_view errorPrefix, const auto& read) {
        try {
            read();
        } catch (const std::exception& error) {
            reading.errors.push_back(platform::concat(errorPrefix, error.what()));
        }
    };

    attempt(WatchdogStatus::preferencesErrorPrefix, [&] {
        reading.destinations =
            withoutForeignBackups(TMPreferences::parse(platform::files::read(TMPreferences::filePath())));
    });
    try {
        reading.schedule = TMPreferences::readSchedule(TMPreferences::filePath());
    } catch (const std::exception&) {
        // The same file has just been read, and its failure reported.
    }
    if (const auto source = platform::providingPowerSource())
        reading.onBattery = *source == platform::PowerSource::battery;

    reading.status = knownStatus;
    // A known status spares one run of the tool, and readStatusItself stays false to tell check
    // so.
    if (!knownStatus) {
        attempt("", [&] { reading.status = TMUtil::status(toolTimeout); });
        reading.readStatusItself = reading.status.has_value();
    }
    attempt("", [&] { reading.infos = TMUtil::destinationInfo(toolTimeout); });
    return reading;
}

void WatchdogModel::apply(WatchdogSnapshot reading, Time now)
{
    snapshot = std::move(reading);
    lastChecked = now;

    // Asked for once and passed on to publish, so that the verdict and the widget rest on the same
    // stall.
    const std::optional<BackupStall> stall = backupStall ? backupStall() : std::nullopt;
    const BackupHealth::Report judged = BackupHealth::evaluate(snapshot->destinations, snapshot->status,
        BackupHealth::attachedDestinations(snapshot->infos, snapshot->status), now, {}, stall);
    // The gate sees every verdict, but only those it lets through become a notification.
    if (gate_.decide(judged))
        system.notify(healthNotificationTitle(judged), judged.message);

    // Must be copied before report is replaced; updatePendingCount compares it with the new latest
    // backup.
    const std::optional<Time> previousBackup = report->latestBackup;
    report = judged;
    status = WatchdogStatus::make(*snapshot, judged, {now, Calendar::current(), UILanguage::currentLocale()});

    // From here on the steps read the new report and status, so they can't move above those
    // assignments. publish comes last because it passes on the pending count's values.
    updatePendingCount(previousBackup);
    notifyOfMissingAccess();
    rescheduleAccessTimer();
    publish(stall, now);
}

void WatchdogModel::updatePendingCount(const std::optional<Time>& previousBackup)
{
    const bool isReadable = status->isReadableGiven(report->latestBackup);
    // Stores the new state and returns the old one, so that only the change from unreadable to
    // readable triggers a count.
    const bool wasReadable = std::exchange(pendingCount.timeMachineReadable, isReadable);
    // A change from 10:00 to 11:00 counts, and so does a latest backup that has vanished. A first
    // backup, with nothing before it, doesn't count by itself.
    const bool hasOtherBackup = previousBackup && previousBackup != report->latestBackup;
    if ((isReadable && !wasReadable) || hasOtherBackup)
        pendingCount.tick(system.now());
}

void WatchdogModel::publish(const std::optional<BackupStall>& stall, Time now)
{
    const WidgetInputs inputs{
        .timeMachine = *snapshot,
        .stall = stall,
        .checkedAt = now,
        .pending = pendingCount.summary.get(),
        .pendingConfirmedAt = pendingCount.confirmedAt.get(),
        .riskCount = pendingCount.riskCount.get(),
        .riskCountedAt = pendingCount.riskCountedAt.get(),
        .pipeline = pipelineStatus(),
        .storeProblem = storeProblem(),
    };
    if (widget)
        widget->publish(inputs);
    if (glanceScanMemory)
        glanceScanMemory->forgetFinished(inputs.pipeline ? inputs.pipeline->backupScan : std::nullopt);
}

// Full Disk Access

void WatchdogModel::notifyOfMissingAccess()
{
    // The flag is set only when access is missing and is never cleared, so one model notifies at
    // most once, even if access comes and goes.
    if (!status->needsFullDiskAccess || std::exchange(accessNotified_, true))
        return;
    // tr: Title of the notification when Full Disk Access is missing.
    const std::string title = UILanguage::localized("Quillmere needs Full Disk Access to watch your backups");
    const std::string body = UILanguage::localized(
        // tr: Body of the notification when Full Disk Access is missing. Use the System Settings names of the user's
        // language.
        "Add Quillmere in System Settings > Privacy & Security > Full Disk Access with the + button, then turn it on.");
    system.notify(title, body);
}

void WatchdogModel::rescheduleAccessTimer()
{
    // Every apply comes through here, so the timer ends with the first check that finds access,
    // and otherwise starts its interval anew.
    accessTimer_ = {};
    if (!status->needsFullDiskAccess)
        return;
    const double interval = popoverVisible_ ? 3 : 30;
    accessTimer_ = RepeatingTimer(interval, interval / 10, [this] { checkFullDiskAccess(); });
}

void WatchdogModel::checkFullDiskAccess()
{
    if (status->needsFullDiskAccess && !isRefreshing)
        tasks_.start([this] { return probeFullDiskAccess(); });
}

Task<> WatchdogModel::probeFullDiskAccess()
{
    const bool canRead =
        co_await BlockingWork::run("Full Disk Access check", Quality::utility, system.canReadPreferences);
    // A check may have finished during the wait, so the status is tested again. The timer can go:
    // if access is still missing, the apply that follows sets a new one.
    if (canRead && status->needsFullDiskAccess) {
        accessTimer_ = {};
        refresh();
    }
}

// The popover's lines

void WatchdogModel::setPopoverVisible(bool isVisible)
{
    // A repeated call with the same value returns here and leaves the running timers alone.
    if (std::exchange(popoverVisible_, isVisible) == isVisible)
        return;
    // popoverVisible_ has just changed, and with it the interval: 3 s while visible, 30 s
    // otherwise.
    rescheduleAccessTimer();
    trackingTimer_ = {};
    if (!isVisible)
        return;
    const auto update = [this] {
        refreshTrackingLine(system.now());
        followTimeMachine();
    };
    update();
    trackingTimer_ = RepeatingTimer(3, 1, update);
}

void WatchdogModel::setWindowVisible(bool isVisible)
{
    firstBackupTimer_ = {};
    problemTimer_ = {};
    if (!isVisible)
        return;
    firstBackupTimer_ = RepeatingTimer(3, 1, [this] {
        if (report->latestBackup)
            firstBackupTimer_ = {};
        else
            followTimeMachine();
    });
    // Keeps running while the window is visible and tests the verdict each time, so a problem that
    // arises later is followed too.
    problemTimer_ = RepeatingTimer(15, 5, [this] {
        if (BackupHealth::isProblem(report->verdict))
            followTimeMachine();
    });
}

/// Most backups begin and end between two timed checks. So Time Machine is read quietly, and a check follows only if
/// something has changed. Missing access has its own timer.
void WatchdogModel::followTimeMachine()
{
    // Waits for the first check, since there is no snapshot to compare with before it. The
    // popover's and the window's timers both come here, and following_ holds them to one quiet
    // reading at a time.
    if (lastChecked.get() && !isRefreshing && !status->needsFullDiskAccess && following_.isFinished())
        following_ = tasks_.start([this] { return refreshIfChanged(); });
}

Task<> WatchdogModel::refreshIfChanged()
{
    const auto read = [readAll = system.readSnapshot] { return readAll(std::nullopt); };
    // Kept as the base type, so readStatusItself takes no part in the comparison below.
    const TimeMachineReading reading = co_await BlockingWork::run("Popover status", Quality::utility, read);
    // The quiet reading is thrown away; the check reads everything again and applies that.
    if (reading != *snapshot)
        refresh();
}

void WatchdogModel::refreshTrackingLine(Time now)
{
    // Rounded down to the full minute: 125 s becomes 120 s. The updates every 3 s thus give the
    // same time until the next minute begins.
    popoverNow_ = Time{std::floor(now.seconds / 60) * 60};
    trackingLine = TrackingStatus::popoverLine(pipelineStatus(), storeProblem(),
        TrackingStatus::Phrases::standard(now, Calendar::current(), UILanguage::currentLocale()));
}

Time WatchdogModel::textNow() const
{
    const Time now = system.now();
    // The rounded time holds while it is at most 60 s old. With 120 s stored, 170 s still gives
    // 120 s, but 200 s gives 200 s, as after the popover has been closed for a while.
    return now - *popoverNow_ > 60 ? now : *popoverNow_;
}

std::optional<std::string> WatchdogModel::nextLine() const
{
    return status->nextBackupText(textNow(), Calendar::current(), UILanguage::currentLocale());
}

std::optional<std::string> WatchdogModel::pendingLine() const
{
    return status->pendingLine(*pendingCount.summary, report->latestBackup, *pendingCount.confirmedAt, textNow(),
        Calendar::current(), UILanguage::currentLocale());
}

std::optional<std::string> WatchdogModel::riskLine() const
{
    return WatchdogStatus::atRiskText(*pendingCount.riskCount, *pendingCount.riskCountedAt, textNow());
}

// The login item

void WatchdogModel::refreshLoginItemState() { loginItemState = LoginItem::state(); }

void WatchdogModel::setOpenAtLogin(bool isOn)
{
    // Marked whether the item is turned on or off, and before the attempt, so a failure counts as
    // a decision too.
    LoginItem::markDecided();
    loginItemError = isOn ? LoginItem::registerItem() : LoginItem::unregisterItem();
    // Reads the state back instead of assuming isOn, since the change may have failed.
    refreshLoginItemState();
}

void WatchdogModel::approveLoginItem()
{
    LoginItem::openApprovalSettings();
    refreshLoginItemState();
}

} // namespace corvane
