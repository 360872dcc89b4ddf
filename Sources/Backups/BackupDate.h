#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"

#include <optional>
#include <string_view>

namespace corvane::TMUtil {

/// The date that the name of a backup folder or a snapshot holds: the first "2024-03-05-141502" in the text, read in
/// the calendar's time zone. Nothing if there is no valid date.
std::optional<platform::Time> backupDate(
    std::string_view text, const platform::Calendar& calendar = platform::Calendar::current());

} // namespace corvane::TMUtil
