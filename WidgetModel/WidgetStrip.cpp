/*
 * Sorts days by how much is known of them, and picks the legend entries and the bar scale from
 * that; nothing is cached, so results follow the current days.
 */
#include "WidgetModel/WidgetStrip.h"

#include <algorithm>

namespace corvane {

WidgetDay::Kind WidgetDay::dayKind() const
{
    if (known)
        return Kind::watched;
    // The whole || chain is the condition, so a running backup alone gives keptOnly, while
    // negative counts add nothing.
    return completed > 0 || unfinished > 0 || stalls > 0 || running ? Kind::keptOnly : Kind::notKnown;
}

std::vector<WidgetDay> WidgetStrip::recentDays(std::int64_t count) const
{
    const auto all = static_cast<std::int64_t>(days.size());
    // Clamping keeps the start iterator in range: asking 14 of 5 days gives 5, a negative count
    // none.
    return {days.end() - std::clamp<std::int64_t>(count, 0, all), days.end()};
}

std::vector<WidgetStrip::LegendItem> WidgetStrip::legendItems() const
{
    const auto hasKind = [&](WidgetDay::Kind kind) {
        return std::any_of(days.begin(), days.end(), [=](const WidgetDay& day) { return day.dayKind() == kind; });
    };
    std::vector items{LegendItem::backups, LegendItem::problems};
    if (hasKind(WidgetDay::Kind::keptOnly))
        items.push_back(LegendItem::attemptsUnknown);
    if (hasKind(WidgetDay::Kind::notKnown))
        items.push_back(LegendItem::notKnown);
    return items;
}

const std::string& WidgetStrip::legendLabel(LegendItem item) const
{
    switch (item) {
    case LegendItem::backups: return backupsLabel;
    case LegendItem::problems: return problemsLabel;
    case LegendItem::attemptsUnknown: return attemptsUnknownLabel;
    case LegendItem::notKnown: break;
    }
    return unknownLabel;
}

std::int64_t WidgetStrip::barScale(const std::vector<WidgetDay>& days)
{
    // Starting at 16 keeps the scale above zero, even without days: counts 3 and 5 give 16, 3 and
    // 20 give 20.
    std::int64_t most = 16;
    for (const WidgetDay& day : days)
        if (day.dayKind() != WidgetDay::Kind::notKnown)
            most = std::max(most, day.completed);
    return most;
}

} // namespace corvane
