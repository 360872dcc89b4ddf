#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Health/BackupHealth.h"
#include "Sources/WatchdogStatus/WidgetInputs.h"
#include "WidgetModel/WidgetSnapshot.h"

#include <functional>
#include <optional>
#include <vector>

/// At which moments the widget's content may change by itself.
namespace corvane::WidgetPlanner {

inline constexpr double horizon = 26 * 3600; // seconds to plan ahead
inline constexpr double runningGrace = 300;  // seconds for which a healthy backup is assumed to continue

/// What changes with time.
struct Facts {
    std::optional<platform::Time> latestBackup;
    std::optional<platform::Time> firstAttempt;
    std::optional<platform::Time> nextBackup;
    std::optional<platform::Time> pendingConfirmedAt;
    std::optional<platform::Time> riskCountedAt;
    std::optional<platform::Time> switchAt; // when a running backup is taken to have ended
};
/// `now` and the moments after it, ascending.
std::vector<platform::Time> times(platform::Time now, const Facts& facts, const BackupHealth::Thresholds& thresholds,
    const platform::Calendar& calendar);

/// The starts of the days after `from`, up to `to`.
std::vector<platform::Time> dayStarts(platform::Time from, platform::Time to, const platform::Calendar& calendar);

/// An entry for each moment at which the content differs from the one before.
std::vector<WidgetSnapshot::Entry> entries(
    std::vector<platform::Time> dates, const std::function<WidgetContent(platform::Time)>& contentAt);

/// Whether the contents of later on are written as if the running backup had ended well.
bool assumesBackupEnds(const WidgetInputs& inputs, const BackupHealth::Report& report);

} // namespace corvane::WidgetPlanner
