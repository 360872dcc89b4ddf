/*
 * Answers whether the machine runs on mains power and whether a backup is running. The power
 * source is read once at construction and then served from a cache, which the watch's callback and
 * expired readings renew through refreshPower. The backup status is taken from the shared activity
 * and only judged by its age.
 */
#include "Sources/Scanner/LiveScanConditions.h"

#include <utility>

namespace corvane {
namespace {

constexpr double powerValidity = 15; // seconds
constexpr double clockTolerance = 60;

} // namespace

LiveScanConditions::LiveScanConditions(std::shared_ptr<BackupActivity> activity, double maxStatusAge,
    std::function<bool()> readPower, platform::Clock now, bool watchesPower)
    : activity_(std::move(activity)),
      maxStatusAge_(maxStatusAge),
      readPower_(std::move(readPower)),
      now_(std::move(now))
{
    refreshPower();
    if (watchesPower)
        watch_.emplace([this] { refreshPower(); });
}

bool LiveScanConditions::readACPower() { return platform::providingPowerSource() == platform::PowerSource::mains; }

bool LiveScanConditions::refreshPower()
{
    const bool isOnAC = readPower_();
    const platform::Time now = now_();
    // Both the reader and the clock are called before the lock is taken, so a slow reading doesn't
    // hold up a caller that can use the cache.
    const std::lock_guard guard(lock_);
    isOnAC_ = isOnAC;
    readAt_ = now;
    return isOnAC;
}

bool LiveScanConditions::isOnACPower()
{
    {
        const platform::Time now = now_();
        const std::lock_guard guard(lock_);
        // While the watch works, the cached value has no age limit. Otherwise one read at 100 s
        // serves until just before 115 s, and one dated in the future isn't used.
        if ((watch_ && watch_->isWatching()) || (readAt_ <= now && now - readAt_ < powerValidity))
            return isOnAC_;
    }
    return refreshPower();
}

std::optional<bool> LiveScanConditions::backupActivity()
{
    const std::optional<BackupActivity::Reading> last = activity_->last();
    if (!last)
        return std::nullopt;
    const double age = now_() - last->at;
    // A status dated up to 60 s ahead of the clock still counts.
    return age < -clockTolerance || age > maxStatusAge_ ? std::nullopt : std::optional(last->status.running);
}

} // namespace corvane
