/*
 * Lays out the large widget as one column: header, up to four lines, the strip or its note, facts
 * and the time of the check. `body` builds that column in four versions, from fullest to barest,
 * and the first that fits the height is shown. A `Choice` carries what each version includes down
 * to the strip and the facts.
 */
#include "CorvaneWidget/Views/WidgetHeader.h"
#include "CorvaneWidget/Views/WidgetLegend.h"
#include "CorvaneWidget/Views/WidgetLines.h"
#include "CorvaneWidget/Views/WidgetStripView.h"
#include "CorvaneWidget/Views/WidgetView.h"
#include "Platform/Interface/Views.h"

namespace corvane {

using namespace platform::ui;

namespace {

/// How much of the content is shown.
struct Choice {
    // Otherwise the strip shows the last seven days.
    bool twoWeeks;
    bool legend;
    bool facts;
};

Element stripView(const WidgetStrip& strip, bool twoWeeks)
{
    // Two weeks may grow from 62 to 120 in height. The single week has no maximum of its own,
    // which fixes it at 30.
    WidgetStripView view = twoWeeks ? WidgetStripView{strip.days, {}, 62, 120, 3}
                                    : WidgetStripView{strip.recentDays(7), {}, 30, std::nullopt, 4};
    // Labels are matched to columns by position, so they are made from the view's days, which may
    // be just the last seven of the strip's.
    for (const WidgetDay& day : view.days)
        view.labels.push_back(twoWeeks ? day.dayNumber : day.weekday);
    return view;
}

Element stripBlock(const WidgetStrip& strip, const Choice& choice)
{
    // Title, columns and legend are spoken as one label instead of piece by piece.
    const Element block = VStack({.alignment = Horizontal::leading, .spacing = 0},
                              {
                                  HStack({.spacing = 0}, {Text(strip.title), Spacer(8), Text(strip.months)}) |
                                      font(11) | foreground(Color::secondary) | padding({.bottom = 6}),
                                  stripView(strip, choice.twoWeeks),
                                  when(choice.legend,
                                      [&] {
                                          return WidgetLegend{strip, WidgetPalette::current()} | padding({.top = 6});
                                      }),
                              }) |
                          speech({.label = strip.twoWeeksAccessibility, .children = Speech::Children::ignored});
    // The priority lets the strip claim free height before the spacer does.
    return WidgetLinked{WidgetLink::glance, block} | padding({.top = 14}) | layoutPriority(1);
}

Element factRow(const WidgetFact& fact)
{
    return WidgetLinked{fact.link, HStack({.alignment = Vertical::firstTextBaseline, .spacing = 8},
                                       {
                                           Text(fact.label) | foreground(Color::secondary),
                                           Spacer(8),
                                           Text(fact.value) | equalDigits() | textAlignment(Horizontal::trailing),
                                       }) |
                                       font(11) | speech({.children = Speech::Children::combined})};
}

Element factList(const std::vector<WidgetFact>& facts)
{
    // The order of the modifiers places the rule: the inner padding puts it 10 above the first
    // row, the outer one 12 below what precedes the list.
    return VStack({.alignment = Horizontal::leading, .spacing = 4}, {each(facts, &WidgetFact::id, factRow)}) |
           padding({.top = 10}) |
           overlay(Shape::rectangle().filled(WidgetPalette::rule()) | frame({.height = 1}), Alignment::top) |
           padding({.top = 12});
}

Element column(const WidgetContent& content, const Choice& choice)
{
    const std::vector<WidgetLine> lines = firstLines(content, 4);
    // Stays an empty element if the content has neither a strip nor a note. A strip wins over a
    // note.
    Element strip;
    if (content.strip)
        strip = stripBlock(*content.strip, choice);
    else if (content.stripNote)
        strip = WidgetStripNote{*content.stripNote} | padding({.top = 14});
    // The header's badge of 30 plus its spacing of 10, so that the lines start right under the
    // headline.
    constexpr double belowHeadline = 40;
    return VStack({.alignment = Horizontal::leading, .spacing = 0},
               {
                   WidgetHeader{content, true},
                   when(!lines.empty(),
                       [&] {
                           return WidgetLines{lines, belowHeadline, 5} | padding({.top = 12});
                       }),
                   strip,
                   when(choice.facts && !content.facts.empty(), [&] { return factList(content.facts); }),
                   Spacer(6),
                   when(content.checked,
                       [](const std::string& checked) {
                           return Text(checked) | font(10) | foreground(Color::tertiary);
                       }),
               }) |
           fill(Alignment::topLeading);
}

} // namespace

Element LargeWidgetView::body() const
{
    // The order decides what is given up first: the legend, then the facts, then the second week.
    // Header and lines are the same in all four, so a smaller version must come after a larger one
    // or it would hide it.
    return ViewThatFits(Axis::vertical, {
                                            column(content, {.twoWeeks = true, .legend = true, .facts = true}),
                                            column(content, {.twoWeeks = true, .legend = false, .facts = true}),
                                            column(content, {.twoWeeks = true, .legend = false, .facts = false}),
                                            column(content, {.twoWeeks = false, .legend = false, .facts = false}),
                                        });
}

} // namespace corvane
