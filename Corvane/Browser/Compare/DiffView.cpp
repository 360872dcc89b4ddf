/*
 * Flattens a line diff into rows and draws them in a rounded box under a header. `body` gets the
 * rows from `rows`, passes them to `commonIndent`, and gives a lazy column their heights and a
 * function that builds the row at an index. Line rows point into the diff instead of copying its
 * text, so they are valid only as long as the diff is.
 */
#include "Corvane/Browser/Compare/DiffView.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

#include <algorithm>
#include <numeric>

namespace corvane {

using namespace platform::ui;
using platform::concat;
using platform::counted;

namespace {

// `indentation` counts with this width and `shownText` expands tabs with it. The two must agree,
// because the counted indent is erased from the expanded text.
constexpr std::size_t tabWidth = 4;

/// In spaces; nothing for a blank line.
std::optional<std::size_t> indentation(std::string_view line)
{
    // A tab adds four wherever it stands: a tab and two spaces before the text give 6.
    std::size_t spaces = 0;
    for (const char character : line) {
        if (character == ' ' || character == '\t')
            spaces += character == ' ' ? 1 : tabWidth;
        else if (character != '\r')
            return spaces;
    }
    // A blank line has no say in the common indent; counted as 0, it would keep all other lines
    // from moving left.
    return std::nullopt;
}

// With no-break spaces inside the names and before the arrow, the header's ordinary space is the
// one after the arrow, so a long header wraps there and not within a date.
std::string unbreakable(const std::string& name) { return platform::join(platform::split(name, ' '), "\u00A0"); }

Element diffHeader(const DiffView& view)
{
    // The totals come from the diff and not from the rows, so they include changed lines that
    // `maxLines` cuts off.
    const LineDiff& diff = *view.diff;
    return HStack({.spacing = 6},
               {
                   Text(concat(unbreakable(view.from), "\u00A0→ ", unbreakable(view.to))) |
                       foreground(Color::secondary) | lineLimit(2) | idealHeight(),
                   Spacer(8),
                   when(diff.added > 0,
                       [&] { return Text(concat("+", diff.added)) | foreground(Color::green) | idealSize(); }),
                   when(diff.removed > 0,
                       [&] { return Text(concat("−", diff.removed)) | foreground(Color::red) | idealSize(); }),
               }) |
           font(11) | equalDigits() | speech({.children = Speech::Children::combined});
}

std::string lineLabel(const LineDiff::Line& line)
{
    switch (line.kind) {
    case LineDiff::Line::Kind::added:
        // tr: VoiceOver label of an added line in a line diff. %@: the line's text.
        return UILanguage::localized({"Added: %@", line.text});
    case LineDiff::Line::Kind::removed:
        // tr: VoiceOver label of a removed line in a line diff. %@: the line's text.
        return UILanguage::localized({"Removed: %@", line.text});
    case LineDiff::Line::Kind::context: break;
    }
    return " " + line.text;
}

Element filledRow(const Element& content, Color fillColor)
{
    return content | lineLimit(1) | padding({.horizontal = 10}) | fill(Alignment::leading) | background(fillColor);
}

Element lineRow(const LineDiff::Line& line, std::size_t indent)
{
    struct Look {
        const char* marker;
        Color color;
        double fillOpacity;
    };
    const Look look = line.kind == LineDiff::Line::Kind::added     ? Look{"+", Color::green, 0.14}
                      : line.kind == LineDiff::Line::Kind::removed ? Look{"−", Color::red, 0.12}
                                                                   : Look{" ", Color::secondary, 0};
    // The marker's fixed width makes the text of added, removed and unchanged lines start in the
    // same column.
    const Element content = HStack({.spacing = 8},
        {
            Text(look.marker) | foreground(look.color) | frame({.width = 8, .alignment = Alignment::leading}),
            Text(DiffView::shownText(line.text, indent)),
        });
    // The spoken label replaces the marker and the text, and holds the whole line even where
    // `shownText` cuts it.
    return filledRow(content | font({.size = 11, .monospaced = true}), look.color.opacity(look.fillOpacity)) |
           speech({.label = lineLabel(line), .children = Speech::Children::ignored});
}

Element diffRow(const DiffView::Row& row, std::size_t indent)
{
    if (row.kind == DiffView::Row::Kind::line)
        return lineRow(*row.line, indent);
    if (row.kind == DiffView::Row::Kind::skipped) {
        // tr: A collapsed run of unchanged lines in a line diff. %lld: how many.
        const Text text(UILanguage::localized({counted("⋯ %lld unchanged line", "⋯ %lld unchanged lines"), row.count}));
        return filledRow(text | font(11) | foreground(Color::tertiary), Color::primary.opacity(0.03));
    }
    const Text text(UILanguage::localized(
        // tr: Last row of a long line diff. %lld: how many changed lines are left out.
        {counted("%lld more changed line not shown", "%lld more changed lines not shown"), row.count}));
    return filledRow(text | font(11) | foreground(Color::secondary), Color::clear);
}

} // namespace

Element DiffView::body() const
{
    constexpr double verticalPadding = 6;
    constexpr double greatestHeight = 360;
    // Heights and rows share their indexes, so each row needs exactly one height, in the same
    // order.
    const std::vector<Row> all = rows();
    std::vector<double> heights;
    for (const Row& row : all)
        heights.push_back(row.kind == Row::Kind::line ? 18 : 20);

    // The function owns a copy of the rows, so it can still be called after `body` has returned.
    // The indent is worked out once for all rows.
    const auto makeRow = [all, indent = commonIndent(all)](std::size_t index) { return diffRow(all[index], indent); };
    Element box = LazyColumn(heights, makeRow) | padding({.vertical = verticalPadding});
    if (layout == VersionPreview::Layout::history) {
        // Ten line rows need 10 × 18 + 12 = 192 points and get just that; thirty would need 552
        // and scroll within 360.
        const double height = std::accumulate(heights.begin(), heights.end(), 2 * verticalPadding);
        box = ScrollView({.takesFocus = true}, box) | frame({.height = std::min(height, greatestHeight)});
    }
    const Shape shape = Shape::roundedRectangle(8);
    return VStack({.alignment = Horizontal::leading, .spacing = 6},
        {
            diffHeader(*this),
            box | background(Color::textBackground.opacity(0.6), shape) | border(Color::primary.opacity(0.1), shape) |
                clipped(shape),
        });
}

std::vector<DiffView::Row> DiffView::rows() const
{
    std::vector<Row> all;
    std::size_t lines = 0;
    std::size_t changesCut = 0;
    for (const LineDiff::Hunk& hunk : diff->hunks) {
        // Rows for skipped runs do not count towards `maxLines`, and none is added once the limit
        // is reached, as no line would follow it.
        if (hunk.skippedBefore > 0 && lines < maxLines)
            all.push_back({.kind = Row::Kind::skipped, .count = hunk.skippedBefore});
        for (const LineDiff::Line& line : hunk.lines) {
            // `lines` counts on past the limit. With a limit of 400 and hunks of 390 and 30 lines,
            // the second hunk shows 10 lines; if 12 of its other 20 are changed, `changesCut` ends
            // at 12. Unchanged lines that are cut go uncounted.
            if (lines++ < maxLines)
                all.push_back({.line = &line});
            else if (line.kind != LineDiff::Line::Kind::context)
                ++changesCut;
        }
    }
    // The closing row reports either the cut changes or the unchanged rest, never both.
    if (changesCut > 0)
        all.push_back({.kind = Row::Kind::more, .count = changesCut});
    else if (diff->skippedAfter > 0)
        all.push_back({.kind = Row::Kind::skipped, .count = diff->skippedAfter});
    return all;
}

std::size_t DiffView::commonIndent(const std::vector<Row>& rows) const
{
    if (layout == VersionPreview::Layout::history)
        return 0;
    // Only rows that are shown take part. Indents of 8 and 4 and a blank line give 4; without any
    // text the result is 0.
    std::optional<std::size_t> least;
    for (const Row& row : rows) {
        if (const auto spaces = row.line ? indentation(row.line->text) : std::nullopt)
            least = std::min(least.value_or(*spaces), *spaces);
    }
    return least.value_or(0);
}

std::string DiffView::shownText(std::string_view line, std::size_t indent)
{
    constexpr std::size_t longest = 1000; // bytes
    std::string shown;
    for (const char character : line) {
        // The limit includes `indent` because that part is erased below. With an indent of 4, a
        // new character is refused from 1004 bytes on, but a three-byte character begun at 1003
        // may still finish at 1006, so the cut never splits it.
        const bool continuesCharacter = (character & 0xC0) == 0x80;
        // A character of UTF-8 has at most three more bytes.
        if (shown.size() >= indent + longest + (continuesCharacter ? 3 : 0)) {
            shown += "…";
            break;
        }
        if (character == '\t')
            shown.append(tabWidth, ' ');
        else if (character != '\r')
            shown += character;
    }
    // A blank line may be shorter than the indent; `erase` then stops at its end, and the single
    // space returned keeps the text from being empty.
    shown.erase(0, indent);
    return shown.empty() ? " " : shown;
}

} // namespace corvane
