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
    /// An older status, in seconds, says nothing any more. Without `watchesPower`, and where the system gives no
    /// notices, the power source is asked for again after 15 s.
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
