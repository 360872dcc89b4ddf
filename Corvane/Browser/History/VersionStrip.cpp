/*
 * Turns the strip's values into a sideways scrolling row of cards laid over a thin time line.
 * `versionCards` derives the cards, and each becomes a view that draws its face, its tooltip and
 * its spoken description, and reports a click through `pick`. The strip doesn't change the
 * selection itself. A counter held as view state asks for the selected card to be scrolled back
 * into view when its place in the row changes.
 */
#include "Corvane/Browser/History/VersionStrip.h"

#include "Corvane/Browser/History/VersionCards.h"
#include "Corvane/Shell/AttentionColors.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Views.h"

#include <algorithm>

namespace corvane {

using namespace platform::ui;

namespace {

constexpr Color stripLineColor = Color::primary.opacity(0.12);

Element cardMark(const VersionCard::Mark& mark, std::size_t)
{
    return (mark.isSymbol ? Symbol(mark.sign) | font(10) : Text(mark.sign)) | tooltip(mark.help);
}

/// A screen reader can't hover, so the help of the card and of its signs is its hint.
Speech cardSpeech(const VersionCard& card, bool isSelected)
{
    // A symbol has no text to read out, so its help joins the spoken label, while the help of a
    // text sign goes to the hint. Title “A”, detail “B” and a symbol with the help “C” give the
    // label “A, B, C”.
    std::vector<std::string> words{card.title, card.detail};
    std::vector<std::string> help;
    if (!card.help.empty())
        help.push_back(card.help);
    for (const VersionCard::Mark& mark : card.marks)
        (mark.isSymbol ? words : help).push_back(mark.help);
    return {.label = platform::join(words, ", "),
        .hint = help.empty() ? std::nullopt : std::optional(platform::join(help, " ")),
        .children = card.version ? std::nullopt : std::optional(Speech::Children::ignored),
        .isSelected = isSelected};
}

struct VersionCardView {
    VersionCard card;
    bool isSelected = false;
    Handler<void(std::int64_t)> pick;

    Element body() const
    {
        // Just a card with a version becomes a button, so the handler can dereference
        // `card.version` without a check.
        const Element element =
            card.version ? Button(face(), [this] { pick(*card.version); }) | plainButtons() : face();
        return element | tooltip(card.help) | speech(cardSpeech(card, isSelected));
    }

    friend bool operator==(const VersionCardView&, const VersionCardView&) = default;

private:
    Element face() const
    {
        // Selection outranks attention here and for the edge: a selected card lies on the accent
        // colour, where the attention colour isn't used.
        const Color detailColor = isSelected            ? Color::white.opacity(0.85)
                                  : card.needsAttention ? CorvaneAttention
                                                        : Color::secondary;
        const Color edge = isSelected            ? Color::clear
                           : card.needsAttention ? CorvaneAttention.opacity(0.6)
                                                 : stripLineColor;
        const VStack lines({.alignment = Horizontal::leading, .spacing = 2},
            {
                Text(card.title) | font(12, Weight::semibold) | foreground(isSelected ? Color::white : Color::primary),
                HStack({.spacing = 3}, {Text(card.detail), eachIndexed(card.marks, cardMark)}) | font(11) |
                    equalDigits() | foreground(detailColor),
            });
        // The order of the modifiers matters. Dimming comes before the background and fades the
        // text alone; `card.opacity` comes after it and fades the whole card. With both, at a card
        // opacity of 0.8, the text ends at 0.55 × 0.8 = 0.44.
        const Shape shape = Shape::roundedRectangle(8);
        // The window's colour behind a translucent card keeps the time line from striking through its text.
        return lines | padding({.horizontal = 12, .vertical = 8}) |
               frame({.minWidth = 96, .alignment = Alignment::leading}) | opacity(card.isDimmed ? 0.55 : 1) |
               background(isSelected ? Color::accent : Color::controlBackground, shape) | border(edge, shape) |
               opacity(card.opacity) | background(Color::windowBackground, shape);
    }
};

} // namespace

Element VersionStrip::body() const
{
    const std::vector<VersionCard> cards = versionCards(*this);
    // Without the test of `selected`, a card that has no version would count as selected whenever
    // nothing is, since two empty optionals are equal.
    const auto isSelected = [this](const VersionCard& card) { return selected && card.version == selected; };

    // Cards that a read finds push the selected one out of sight. It is brought back, unless the user is at the strip.
    const auto isHovered = state([] { return std::make_shared<bool>(); }).get();
    // A counter rather than a flag, so that each request differs from the one before.
    const auto revealRequest = state(0);
    const auto followSelection = [isHovered, revealRequest](std::ptrdiff_t) {
        if (!*isHovered)
            revealRequest = *revealRequest + 1;
    };

    // Each card brings the strip's margin along, so that it is revealed with room to spare.
    constexpr double margin = 20;
    // The negative padding takes back the 20 points outside `revealed`, so the cards stay 10
    // apart.
    const auto cardView = [&](const VersionCard& card) {
        return VersionCardView{card, isSelected(card), pick} | padding({.horizontal = margin}) |
               revealed(isSelected(card) ? std::optional(*revealRequest) : std::nullopt) |
               padding({.horizontal = -margin});
    };
    // The row's own margin is 20, so the line starts and ends 10 points inside the outer cards,
    // hidden behind them.
    const Element timeLine =
        Shape::rectangle().filled(stripLineColor) | frame({.height = 1}) | padding({.horizontal = 30});
    const Element row = HStack({.spacing = 10}, {each(cards, &VersionCard::id, cardView)}) |
                        padding({.horizontal = margin, .vertical = 14}) | background(timeLine);
    // The watched value is the selected card's index, or the number of cards if none is selected.
    // Two older cards found before index 2 make it 4, which calls `followSelection`.
    return ScrollView({.axis = Axis::horizontal, .hasIndicators = false}, row) | idealHeight() |
           onHover([isHovered](bool isOver) { *isHovered = isOver; }) |
           onChange(std::ranges::find_if(cards, isSelected) - cards.begin(), followSelection);
}

} // namespace corvane
