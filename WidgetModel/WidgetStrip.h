#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace corvane {

/// One day of the strip of backups. Counts below 0 mean 0.
struct WidgetDay {
    std::string weekday;   // "Fri"; for today "Today"
    std::string dayNumber; // of the month
    bool known = false;    // the application watched the whole day
    std::int64_t completed = 0;
    std::int64_t unfinished = 0;
    std::int64_t stalls = 0;
    bool running = false; // a backup runs now
    bool isToday = false;

    enum class Kind {
        watched,
        keptOnly, // not watched, yet something is known, such as the backups that were kept
        notKnown,
    };
    Kind dayKind() const;

    friend bool operator==(const WidgetDay&, const WidgetDay&) = default;
};

/// The days up to today, with all that is written and said around them.
struct WidgetStrip {
    std::vector<WidgetDay> days; // oldest first
    std::string title;
    std::string months;
    std::string backupsLabel;
    std::string problemsLabel;
    std::string attemptsUnknownLabel;
    std::string unknownLabel;
    std::string weekAccessibility;
    std::string twoWeeksAccessibility;

    /// The last `count` days.
    std::vector<WidgetDay> recentDays(std::int64_t count) const;

    enum class LegendItem { backups, problems, attemptsUnknown, notKnown };
    /// The legend items that these days need, in display order.
    std::vector<LegendItem> legendItems() const;
    const std::string& legendLabel(LegendItem item) const;

    /// How many completed backups a bar of full height stands for.
    static std::int64_t barScale(const std::vector<WidgetDay>& days);

    friend bool operator==(const WidgetStrip&, const WidgetStrip&) = default;
};

} // namespace corvane
