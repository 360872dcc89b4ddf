#pragma once

#include "Platform/Language/LocalizableText.h"
#include "Sources/Backups/TimeMachine/TMSchedule.h"

#include <optional>
#include <string>

namespace corvane {

/// The wording for "automatic backups are too rare for this to progress by itself".
struct ScheduleWording {
    platform::TextKey byHand;
    platform::TextKey daily;
    platform::TextKey weekly;
    platform::TextKey everySoManyHours;
};

/// Nothing if the backups are frequent enough, or the schedule is unknown.
std::optional<std::string> scheduleLine(const std::optional<TMSchedule>& schedule, const ScheduleWording& wording);

} // namespace corvane
