#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Services/PowerSource.h"
#include "Sources/Index/Sampling/BackupActivity.h"
#include "Sources/Scanner/ScanConditions.h"

#include <functional>
#include <memory>
#include <mutex>
#include <optional>

namespace corvane {

/// The power source as the system reports it, and Time Machine's status as the application last read it.
class LiveScanConditions final : public ScanConditions {
public:
    /// A status older than `maxStatusAge` seconds is ignored. Without `watchesPower`, or if the system sends no
    /// notifications, the power source is cached for 15 s.
    LiveScanConditions(std::shared_ptr<BackupActivity> activity, double maxStatusAge,
        std::function<bool()> readPower = readACPower, platform::Clock now = platform::Time::now,
        bool watchesPower = true);

    bool isOnACPower() override;
    std::optional<bool> backupActivity() override;

    static bool readACPower();

private:
    bool refreshPower();

    const std::shared_ptr<BackupActivity> activity_;
    const double maxStatusAge_;
    const std::function<bool()> readPower_;
    const platform::Clock now_;

    std::mutex lock_; // guards these two
    bool isOnAC_ = false;
    platform::Time readAt_;

    std::optional<platform::PowerSourceWatch> watch_; // the last member: its thread uses the others
};

} // namespace corvane
