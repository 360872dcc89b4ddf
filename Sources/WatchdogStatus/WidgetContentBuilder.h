#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Platform/Language/Locale.h"
#include "Sources/Health/BackupHealth.h"
#include "Sources/WatchdogStatus/WidgetInputs.h"
#include "WidgetModel/WidgetSnapshot.h"

#include <string>
#include <vector>

/// Builds the widget's content. The functions are pure: the time is the argument `now`.
namespace corvane::WidgetContentBuilder {

/// All that the widget shows from the check until a day later, even if the application stops.
WidgetSnapshot snapshot(const WidgetInputs& inputs, const WidgetClock& clock, const platform::Calendar& calendar,
    const platform::Locale& locale);

WidgetContent content(
    const WidgetInputs& inputs, platform::Time now, const platform::Calendar& calendar, const platform::Locale& locale);
/// Once the application has quit.
WidgetContent notRunning();
/// Once the application has not checked for a while.
WidgetContent stale(
    platform::Time checkedAt, platform::Time now, const platform::Calendar& calendar, const platform::Locale& locale);

/// The backups of the last fourteen days. `report` is made from the inputs.
WidgetStrip strip(const WidgetInputs& inputs, const BackupHealth::Report& report, platform::Time now,
    const platform::Calendar& calendar, const platform::Locale& locale);
/// What a screen reader says of these days.
std::string stripAccessibility(const std::vector<WidgetDay>& days, std::int64_t span);

/// Sets the destination's name apart from the rest, or shortens a long one.
WidgetText subtitleText(const std::string& text, std::vector<std::string> names);

} // namespace corvane::WidgetContentBuilder
