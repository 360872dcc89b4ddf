/*
 * Builds a table out of other elements: a row of titles above a List whose rows are filled cell by
 * cell. The width that GeometryReader hands in goes through columnWidths, and titles and rows
 * share the result, which is what keeps them in line with each other. A column that doesn't fit
 * has no entry in the widths, so the loops over them leave it out. Selection and style go on to
 * the List as they are.
 */
#include "Platform/Interface/Appearance.h"
#include "Platform/Interface/Layout.h"
#include "Platform/Interface/Lists.h"
#include "Platform/Interface/Sizing.h"
#include "Platform/Interface/Speech.h"
#include "Platform/Interface/Stacks.h"
#include "Platform/Interface/Text.h"

#include <algorithm>
#include <span>

namespace platform::ui {
namespace {

constexpr double gap = 12;

/// Least widths first; what is left goes to the columns in proportion to their ideal widths. The last columns are left
/// out where their least widths don't fit, and the first one alone takes whatever there is.
std::vector<double> columnWidths(std::span<const Table::Column> columns, double available)
{
    // The recursion ends here. At least one column is needed, because the count less one would
    // wrap round at zero; body returns early in that case.
    if (columns.size() == 1)
        return {std::max(0.0, available)};
    double least = gap * static_cast<double>(columns.size() - 1);
    double ideal = 0;
    for (const auto& column : columns) {
        least += column.leastWidth;
        ideal += column.idealWidth;
    }
    // Columns with least widths 100 and 60 and ideals 200 and 100 need 172 with the gap. Of 272
    // available, 100 is left and goes out two to one, which makes about 167 and 93. Of 150, the
    // second column goes and the first takes all 150.
    if (least > available)
        return columnWidths(columns.first(columns.size() - 1), available);
    std::vector<double> widths;
    // If the ideals are all zero, the divisor is 1 and the columns stay at their least widths.
    for (const auto& column : columns)
        widths.push_back(column.leastWidth + (available - least) * column.idealWidth / std::max(1.0, ideal));
    return widths;
}

struct TableView {
    Binding<std::optional<std::string>> selection;
    List::Style style;
    std::vector<Table::Column> columns;
    Table::Rows rows;

    Element body() const
    {
        if (columns.empty())
            return {};
        return GeometryReader([this](Size size) {
            constexpr double sides = 32;
            const auto widths = columnWidths(columns, size.width - sides);
            Elements titles;
            for (std::size_t index = 0; index < widths.size(); ++index)
                titles.push_back(
                    Text(columns[index].title) | lineLimit(1) |
                    frame({.width = widths[index], .alignment = {columns[index].alignment, Vertical::center}}));
            // Takes copies, since widths is local to this call and the closure is handed to the
            // List.
            const auto row = [columns = columns, widths, cell = rows.cell](std::size_t index) {
                Elements cells;
                for (std::size_t column = 0; column < widths.size(); ++column)
                    cells.push_back(
                        cell(index, column) |
                        frame({.width = widths[column], .alignment = {columns[column].alignment, Vertical::center}}));
                return HStack({.spacing = gap}, std::move(cells)) | speech({.children = Speech::Children::combined});
            };
            const Element header = HStack({.spacing = gap}, std::move(titles)) | font(11, Weight::medium) |
                                   foreground(Color::secondary) | frame({.height = 24}) | fillWidth() | unspoken();
            // A bordered list draws its own border, whose top edge takes the place of the header's bottom edge.
            return VStack(
                {.spacing = 0}, {
                                    style.kind == List::Kind::bordered
                                        ? header | padding({.bottom = 2}) | background(Color::textBackground) |
                                              border(Color::separator, Shape::rectangle()) | padding({.bottom = -1})
                                        : group({header, Divider()}),
                                    List(selection, style, {{.id = "rows", .rows = {rows.count, rows.row, row}}}),
                                });
        });
    }
};

} // namespace

Table::Table(Binding<std::optional<std::string>> selection, List::Style style, std::vector<Column> columns, Rows rows)
    : Element(TableView{std::move(selection), std::move(style), std::move(columns), std::move(rows)})
{}

} // namespace platform::ui
