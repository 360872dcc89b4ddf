/*
 * Turns the texts of a widget snapshot into styled text whose duration keeps counting, and lays
 * out the headline and the subtitle. The subtitle's full text passes through three steps: its
 * leading name is isolated, its marker becomes a live or frozen duration, and a live duration is
 * made non-breaking. The clock and the frozen time come from the environment, so this runs while a
 * body is being built.
 */
#include "CorvaneWidget/Views/WidgetTexts.h"

#include "CorvaneWidget/Views/WidgetEnvironment.h"
#include "Platform/Interface/Views.h"
#include "Platform/Language/Wording.h"

#include <cmath>

namespace corvane {

using namespace platform::ui;

StyledText elapsedText(const std::string& text, const std::optional<WidgetElapsed>& elapsed,
    const std::optional<platform::Time>& frozenNow)
{
    const std::size_t marker = text.find(WidgetElapsed::marker);
    if (!elapsed || marker == std::string::npos)
        return text;
    if (frozenNow)
        return elapsed->resolve(text, *frozenNow);
    const auto words = [elapsed = *elapsed](double now) { return elapsed.duration({now}); };
    const double now = environment().now ? environment().now() : platform::Time::now().seconds;
    // The first change falls on a whole minute since the start: 130 seconds in, fmod leaves 10 and
    // 50 remain. A start in the future counts as zero, giving 60.
    const double untilNextMinute = 60 - std::fmod(std::max(0.0, now - elapsed->since.seconds), 60);
    return StyledText(text.substr(0, marker)) + live(words, untilNextMinute) +
           text.substr(marker + WidgetElapsed::marker.size());
}

namespace {

/// A name at the start of a text, set apart: one in Arabic would otherwise turn round what follows it.
std::string withNameApart(const WidgetText& text)
{
    // These are the Unicode first-strong isolate and its closing mark: the name takes its
    // direction from its own letters.
    constexpr const char* begin = "\u2068";
    constexpr const char* end = "\u2069";
    if (!text.name || !text.full.starts_with(*text.name))
        return text.full;
    return begin + *text.name + end + text.full.substr(text.name->size());
}

/// A duration's number and its unit stay on one line.
StyledText withDurationsWhole(const StyledText& text)
{
    StyledText whole;
    for (StyledText::Piece piece : text.pieces()) {
        // Wrapped, not evaluated, so that each later wording is non-breaking too.
        if (piece.live)
            piece.live = [words = piece.live](double now) { return platform::nonBreaking(words(now)); };
        whole += piece;
    }
    return whole;
}

} // namespace

Element WidgetHeadline::body() const
{
    return Text(content.headline) | font(size, content.attention ? Weight::bold : Weight::semibold) | lineSpacing(1) |
           idealHeight() | fillWidth(Horizontal::leading);
}

Element WidgetSubtitle::body() const
{
    const auto words = [this](const std::string& part) {
        return Text(withDurationsWhole(elapsedText(part, elapsed, environment()[widgetFrozenNow]))) | idealHeight();
    };
    Element shown = words(withNameApart(text));
    if (text.name && text.detail) {
        // With an ideal width of 0 the text can wrap without making this arrangement too wide; the
        // hidden name alone decides whether it fits.
        const Frame wide{.minWidth = 0, .idealWidth = 0, .maxWidth = infinity, .alignment = Alignment::leading};
        shown = ViewThatFits(Axis::horizontal,
            {
                ZStack(Alignment::topLeading,
                    {
                        Text(*text.name) | lineLimit(1) | idealSize() | hidden(), // only asks for its width
                        shown | frame(wide),
                    }),
                VStack({.alignment = Horizontal::leading, .spacing = 1},
                    {
                        Text(*text.name) | truncated(Truncation::middle),
                        words(*text.detail),
                    }),
            });
    }
    return shown | font(size) | foreground(Color::secondary) | fillWidth(Horizontal::leading);
}

} // namespace corvane
