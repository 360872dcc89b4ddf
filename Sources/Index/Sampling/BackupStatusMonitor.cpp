/*
 * Reads the backup status and remembers the latest result for all callers, under one lock. Each
 * read feeds the stall detection, and a change from running to not running hands out the
 * registered end actions. Reads and actions run outside the lock, since both are foreign code that
 * may take long or call back.
 */
#include "Sources/Index/Sampling/BackupStatusMonitor.h"

#include <algorithm>
#include <exception>
#include <utility>

namespace corvane {

using platform::Time;

BackupStatusMonitor::BackupStatusMonitor(
    Read read, platform::Clock now, const BackupProgressTracker::Thresholds& thresholds)
    : read_(std::move(read)), now_(std::move(now)), progress_(thresholds)
{}

bool BackupStatusMonitor::isBackupRunning()
{
    std::uint64_t number = 0;
    {
        const std::lock_guard guard(lock_);
        // Numbered before reading, so that the order of beginning decides between concurrent
        // reads.
        number = ++begunReads_;
    }
    std::optional<TMStatus> status;
    try {
        status = read_();
    } catch (const std::exception&) {
        // Counts as no backup.
    }
    for (const std::function<void()>& action : remember(number, status, now_()))
        action();
    return status && status->running;
}

/// Answers what is due because a backup has ended.
BackupStatusMonitor::EndActions BackupStatusMonitor::remember(
    std::uint64_t number, const std::optional<TMStatus>& status, Time readAt)
{
    const std::lock_guard guard(lock_);
    // If reads 1 and 2 overlap and 2 finishes first, 1 arrives with 1 < 2 and changes nothing. Its
    // caller still gets the status it read.
    if (number < rememberedRead_)
        return {}; // a later read was quicker
    rememberedRead_ = number;
    last_ = status ? std::optional(Reading{*status, readAt}) : std::nullopt;
    // A failed read clears `last_` but leaves `sawRunning_` alone. Running, failed, not running is
    // thus still seen as an end.
    if (!status)
        return {};
    progress_.observe(*status, readAt);
    const bool hasEnded = std::exchange(sawRunning_, status->running) && !status->running;
    // A copy is returned, so the caller can run the actions after the lock is released.
    return hasEnded ? endActions_ : EndActions();
}

std::optional<BackupActivity::Reading> BackupStatusMonitor::last() const
{
    const std::lock_guard guard(lock_);
    return last_;
}

void BackupStatusMonitor::onBackupEnd(std::function<void()> action)
{
    const std::lock_guard guard(lock_);
    endActions_.push_back(std::move(action));
}

void BackupStatusMonitor::recordProgress(const TMStatus& status, std::optional<Time> readAt)
{
    const Time at = readAt ? *readAt : now_();
    const std::lock_guard guard(lock_);
    // Neither `last_` nor `sawRunning_` changes here, so a status from elsewhere doesn't set off
    // the end actions.
    progress_.observe(status, at);
}

std::optional<BackupStall> BackupStatusMonitor::progress() const
{
    const Time now = now_();
    const std::lock_guard guard(lock_);
    return progress_.stall(now);
}

std::optional<BackupActivity::Reading> BackupStatusMonitor::recentStatus(
    double maxAge, std::optional<double> runningMaxAge) const
{
    const Time now = now_();
    const std::lock_guard guard(lock_);
    if (!last_)
        return std::nullopt;
    // While a backup runs the smaller limit holds: 60 and 5 give 5, but 5 and 60 also give 5.
    const double limit = last_->status.running ? std::min(maxAge, runningMaxAge.value_or(maxAge)) : maxAge;
    const double age = now - last_->at;
    // A negative age, as after the clock was set back, counts as no recent status.
    return age >= 0 && age <= limit ? last_ : std::nullopt;
}

} // namespace corvane
