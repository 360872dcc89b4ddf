#pragma once

#include "Platform/Language/LocalizableText.h"
#include "Sources/Backups/TimeMachine/TMSchedule.h"

#include <optional>
#include <string>

namespace corvane {

/// How a text words that the backups come too rarely for something to get on by itself.
struct ScheduleWording {
    platform::TextKey byHand;
    platform::TextKey daily;
    platform::TextKey weekly;
    platform::TextKey everySoManyHours;
};

/// Nothing where the backups come often enough, or nobody knows.
std::optional<std::string> scheduleLine(const std::optional<TMSchedule>& schedule, const ScheduleWording& wording);

} // namespace corvane
