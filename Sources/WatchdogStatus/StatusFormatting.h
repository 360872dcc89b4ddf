#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Platform/Language/Locale.h"

#include <optional>
#include <string>

namespace corvane {

/// Formats times and durations relative to `now`. The words are in the interface's language, the formats those of
/// `locale`.
struct StatusFormatting {
    platform::Time now;
    platform::Calendar calendar;
    platform::Locale locale;
    std::optional<std::string> minutesPlaceholder = {}; // replaces the minutes in texts that count live

    /// "14:10", "yesterday 14:10", "Mon 09:00", "8 Oct", as they follow "since", "until" or "around". With
    /// `namesToday` they stand alone: "today 14:10".
    std::string dayAndTime(platform::Time date, bool namesToday = false) const;
    /// `time` is the text of the date's time of day.
    std::string timeInSentence(const std::string& time, platform::Time date) const;
    /// "just now", "5 min ago", "3 hours ago"
    std::string howLongAgo(double seconds) const;

    /// The date's fields as `platform::dateText` writes them, with plain spaces alone.
    std::string dateText(platform::Time date, std::string_view fields) const;
};

} // namespace corvane
