/*
 * Turns content with a live duration into finished words for one date, and derives the key by
 * which two contents count as looking alike. asOf() copies the content, fills each marker in the
 * subtitles and the accessibility label, and drops `elapsed`, so a second call changes nothing.
 */
#include "WidgetModel/WidgetContent.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Language/Numbers.h"

#include <algorithm>

namespace corvane {
namespace {

std::optional<WidgetText> resolved(std::optional<WidgetText> text, const WidgetElapsed& elapsed, platform::Time date)
{
    if (text) {
        text->full = elapsed.resolve(text->full, date);
        if (text->detail)
            text->detail = elapsed.resolve(*text->detail, date);
    }
    return text;
}

} // namespace

std::string WidgetElapsed::duration(platform::Time date) const
{
    // A date before `since` counts as zero minutes.
    return platform::minutesText(std::max(0.0, date - since), platform::Locale(locale));
}

std::string WidgetElapsed::resolve(std::string_view text, platform::Time date) const
{
    std::string result;
    // What was handled is cut off the front, so an inserted duration is never searched for
    // markers.
    for (auto place = text.find(marker); place != std::string_view::npos; place = text.find(marker)) {
        result += text.substr(0, place);
        result += duration(date);
        text.remove_prefix(place + marker.size());
    }
    return result += text;
}

WidgetContent WidgetContent::asOf(platform::Time date) const
{
    WidgetContent content = *this;
    if (elapsed) {
        content.subtitle = resolved(subtitle, *elapsed, date);
        content.wideSubtitle = resolved(wideSubtitle, *elapsed, date);
        content.accessibilityLabel = elapsed->resolve(accessibilityLabel, date);
        content.elapsed.reset();
    }
    return content;
}

std::string WidgetContent::renderKey() const
{
    // A backup that starts or ends doesn't change the key by itself: both badges give
    // "status|protected|-|-" for calm status content.
    const Badge tone = badge == Badge::inProgress ? Badge::protected_ : badge;
    std::string key = platform::concat(caseNames(kind)[static_cast<std::size_t>(kind)], "|",
        caseNames(tone)[static_cast<std::size_t>(tone)], "|", attention ? "!" : "-", "|", firstBackup ? "first" : "-");
    // Lines count only while they need attention, and then by id, so a changed text leaves the key
    // equal.
    const auto add = [&](const WidgetLine& line) {
        if (line.attention)
            key += "|" + line.id;
    };
    if (footLine)
        add(*footLine);
    std::for_each(lines.begin(), lines.end(), add);
    return key;
}

} // namespace corvane
