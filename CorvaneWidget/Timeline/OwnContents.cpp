#include "CorvaneWidget/Timeline/OwnContents.h"

#include "CorvaneWidget/Timeline/WidgetLanguage.h"
#include "Platform/Language/Calendar.h"
#include "Platform/Language/Dates.h"

#include <array>

namespace corvane {

using namespace platform;

namespace {

WidgetStrip previewStrip(Time now)
{
    constexpr std::array completed{12, 14, 9, 6, 13, 15, 12, 7, 11, 14, 13, 15, 12, 9};
    const Calendar calendar = Calendar::current();
    const Time today = calendar.startOfDay(now);
    const auto text = [&](Time date, const char* fields) { return dateText(date, fields, calendar, widgetLocale()); };
    const auto dayBefore = [&](int days) { return calendar.adding(-days, Calendar::Unit::day, today).value_or(today); };

    WidgetStrip strip;
    for (int index = 0; index < static_cast<int>(completed.size()); ++index) {
        const int age = static_cast<int>(completed.size()) - 1 - index;
        const Time date = dayBefore(age);
        WidgetDay day{text(date, "EEE"), text(date, "d"), true, completed[static_cast<std::size_t>(index)]};
        day.isToday = age == 0;
        strip.days.push_back(std::move(day));
    }
    const std::string firstMonth = text(dayBefore(static_cast<int>(completed.size()) - 1), "MMM");
    const std::string lastMonth = text(today, "MMM");
    strip.months = firstMonth == lastMonth ? lastMonth : firstMonth + " · " + lastMonth;
    // tr: Widget gallery preview: title of the strip of backups per day.
    strip.title = localized({"Last 14 days"});
    // tr: Widget gallery preview: legend of the strip's bars (completed backups).
    strip.backupsLabel = localized({"Backups"});
    // tr: Widget gallery preview: legend of the strip's rings (backup attempts that didn't finish, backups that
    // stalled).
    strip.problemsLabel = localized({"Didn’t finish or stalled"});
    return strip;
}

/// A headline with a subtitle; screen readers say both.
WidgetContent titled(std::string headline, std::string subtitle)
{
    WidgetContent content;
    content.accessibilityLabel = headline + ", " + subtitle;
    content.headline = std::move(headline);
    content.subtitle = WidgetText{std::move(subtitle), {}, {}};
    return content;
}

} // namespace

WidgetContent notRunningContent()
{
    // tr: Widget headline before Quillmere has run (or after it quit).
    std::string headline = localized({"Quillmere isn’t running"});
    // tr: Widget subtitle under “Quillmere isn’t running”.
    std::string subtitle = localized({"Open it to keep watching your backups"});
    WidgetContent content = titled(std::move(headline), std::move(subtitle));
    content.kind = WidgetContent::Kind::notRunning;
    content.badge = WidgetContent::Badge::notRunning;
    content.link = WidgetLink::health;
    return content;
}

WidgetContent previewContent(Time now)
{
    // tr: Widget gallery preview: headline of a normal day.
    std::string headline = localized({"Backed up"});
    // tr: Widget gallery preview: the subtitle (the backup disk, how long ago the last backup was).
    std::string subtitle = localized({"Backup disk · 12 min ago"});
    WidgetContent content = titled(std::move(headline), std::move(subtitle));
    content.kind = WidgetContent::Kind::status;
    content.badge = WidgetContent::Badge::protected_;
    content.strip = previewStrip(now);
    content.link = WidgetLink::glance;
    return content;
}

} // namespace corvane
