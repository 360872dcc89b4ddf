#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Health/BackupProgressTracker.h"
#include "Sources/Health/BackupStall.h"
#include "Sources/Index/Sampling/BackupActivity.h"

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <vector>

namespace corvane {

/// Time Machine's status for the whole process: the last status read, stall detection, and a callback for the end of a
/// backup.
class BackupStatusMonitor final : public BackupActivity {
public:
    using Read = std::function<TMStatus()>; // may throw

    BackupStatusMonitor(Read read, platform::Clock now, const BackupProgressTracker::Thresholds& thresholds = {});

    /// Reads the status. Of concurrent reads, the one that began last is kept.
    bool isBackupRunning() override;
    /// Nothing after a read that failed.
    std::optional<Reading> last() const override;
    void onBackupEnd(std::function<void()> action) override;

    /// Feeds a status that was read elsewhere to the stall detection of `progress`.
    void recordProgress(const TMStatus& status, std::optional<platform::Time> readAt = std::nullopt);
    /// The running backup's stall, if it has stalled.
    std::optional<BackupStall> progress() const;

    /// The last status, if it is no older than `maxAge` seconds; `runningMaxAge` may set a lower limit for the time
    /// while a backup runs.
    std::optional<Reading> recentStatus(double maxAge, std::optional<double> runningMaxAge = std::nullopt) const;

private:
    using EndActions = std::vector<std::function<void()>>;

    EndActions remember(std::uint64_t number, const std::optional<TMStatus>& status, platform::Time readAt);

    const Read read_;
    const platform::Clock now_;

    mutable std::mutex lock_; // guards all below
    std::optional<Reading> last_;
    BackupProgressTracker progress_;
    bool sawRunning_ = false;
    EndActions endActions_;
    std::uint64_t begunReads_ = 0;
    std::uint64_t rememberedRead_ = 0;
};

} // namespace corvane
