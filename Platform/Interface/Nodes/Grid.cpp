/*
 * Lays out rows of cells in columns whose widths are shared by the whole grid. Measuring and
 * placing run the same calculation: first the column widths, from the cells of every row, then the
 * height of each row and the positions of its cells. The grid node writes those positions into its
 * row nodes, which apply them when they are placed themselves. A member that is not a row gets a
 * line of its own across the columns.
 */
#include "Platform/Interface/Grid.h"

#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Nodes/StackLayout.h"

#include <algorithm>

namespace platform::ui {
namespace {

struct GridRowValues {
    Elements cells;
};

/// Only holds its cells: the grid around it measures and places them.
class GridRowNode final : public NodeWith<GridRowNode, ContainerNode, GridRowValues> {
public:
    using ContainerNode::members;

    // Both are filled by the grid in arrangedRow, with one entry for each cell, relative to the
    // row's own corner.
    std::vector<Point> origins;
    std::vector<Proposal> proposals;

protected:
    void update(const Recipe*) override { show(values().cells); }
    Measured measureFor(const Proposal& proposal) override
    {
        // Measures no cells. The height that counts is the one arrangedRow works out for the grid.
        return {{proposal.width.value_or(0), proposal.height.value_or(0)}};
    }
    void arrange(Size, const Proposal&) override
    {
        // A cell for which the grid has not yet worked out an origin is passed over.
        for (std::size_t index = 0; index < members().size() && index < origins.size(); ++index)
            members()[index]->placeFromLeading(origins[index], proposals[index]);
    }
};

struct GridValues {
    Grid::Style style;
    Elements rows;
};

class GridNode final : public NodeWith<GridNode, ContainerNode, GridValues> {
protected:
    void update(const Recipe*) override
    {
        // Another spacing or alignment moves the cells even where the rows stay the same.
        invalidateLayout();
        show(values().rows);
    }

    Measured measureFor(const Proposal& proposal) override { return arranged(proposal, false); }
    void arrange(Size, const Proposal& proposal) override { arranged(proposal, true); }

private:
    static GridRowNode* asRow(Node& node) { return dynamic_cast<GridRowNode*>(&node); }

    std::vector<double> columnWidths(const Proposal& proposal) const
    {
        std::size_t columns = 0;
        for (const auto& row : members())
            if (const GridRowNode* cells = asRow(*row))
                columns = std::max(columns, cells->members().size());
        std::vector<Sharer> sharers;
        for (std::size_t column = 0; column < columns; ++column)
            sharers.push_back({[this, column](double width) { return columnWidth(column, width); }});
        std::vector<double> widths(columns);
        if (proposal.width && *proposal.width < 1e5 && columns > 0) {
            // Three columns with a spacing of 10 in a width of 300 leave 280 to share.
            const double gaps = values().style.columnSpacing * static_cast<double>(columns - 1);
            widths = shareOut(std::max(0.0, *proposal.width - gaps), sharers);
        }
        // Each column then shrinks or grows to what its widest cell makes of its share. Without a
        // proposed width, the cells are measured with none and so choose their own.
        for (std::size_t column = 0; column < columns; ++column)
            widths[column] = columnWidth(column, proposal.width ? std::optional(widths[column]) : std::nullopt);
        return widths;
    }

    double columnWidth(std::size_t column, std::optional<double> offered) const
    {
        double width = 0;
        // A row with fewer cells has no say in the columns beyond its last one.
        for (const auto& row : members())
            if (const GridRowNode* cells = asRow(*row); cells && column < cells->members().size())
                width = std::max(width, cells->members()[column]->measure({offered, std::nullopt}).size.width);
        return width;
    }

    Horizontal alignment(std::size_t column) const
    {
        // The last alignment given also serves the columns after it: with leading and trailing,
        // the third column is trailing too. The test for an empty list comes first because its
        // size less one would wrap around.
        const auto& columns = values().style.columns;
        return columns.empty() ? Horizontal::leading : columns[std::min(column, columns.size() - 1)];
    }

    // With `places` false, this only measures, though the rows' origins and proposals are
    // rewritten either way.
    Measured arranged(const Proposal& proposal, bool places)
    {
        const auto widths = columnWidths(proposal);
        const double spacing = values().style.columnSpacing;
        // Columns of 40 and 60 with a spacing of 10 make a width of 110.
        double width = widths.empty() ? 0 : spacing * static_cast<double>(widths.size() - 1);
        for (const double column : widths)
            width += column;
        Measured result;
        double y = 0;
        for (const auto& member : members()) {
            Measured row;
            if (GridRowNode* cells = asRow(*member)) {
                row = arrangedRow(*cells, widths);
                if (places) {
                    // The new origins must take effect even if the row itself keeps its frame, as
                    // when only the columns inside it change.
                    cells->arrangeAgain();
                    cells->place({0, y}, {width, row.size.height});
                }
            } else {
                // Without a proposed width, such a member is offered that of the columns, and may
                // widen the grid beyond them.
                row = member->measure({proposal.width ? proposal.width : std::optional(width), std::nullopt});
                width = std::max(width, row.size.width);
                if (places)
                    member->placeFromLeading({0, y}, {proposal.width ? proposal.width : std::optional(width), {}});
            }
            // The grid's baseline is that of its first member to have one, moved down by the
            // heights and gaps above it.
            if (!result.firstBaseline && row.firstBaseline)
                result.firstBaseline = y + *row.firstBaseline;
            y += row.size.height + values().style.rowSpacing;
        }
        // The loop adds a gap after the last member too, which is taken off here: two rows of 20
        // with a spacing of 8 leave y at 56, and the height is 48.
        result.size = {width, members().empty() ? 0 : y - values().style.rowSpacing};
        return result;
    }

    Measured arrangedRow(GridRowNode& row, const std::vector<double>& widths) const
    {
        const Vertical vertical = values().style.alignment;
        const bool isOnBaseline = vertical == Vertical::firstTextBaseline || vertical == Vertical::lastTextBaseline;
        double above = 0;
        double below = 0;
        std::vector<Measured> cells;
        row.proposals.clear();
        row.origins.clear();
        for (std::size_t column = 0; column < row.members().size(); ++column) {
            row.proposals.push_back({widths[column], std::nullopt});
            cells.push_back(row.members()[column]->measure(row.proposals.back()));
            // On a baseline, a cell of height 20 with its baseline at 15 and one of height 30 with
            // its baseline at 12 give 15 above and 18 below, so the row is 33 high and the second
            // cell starts at 3. For other alignments, `above` is the height of the tallest cell
            // and `below` stays 0.
            const double baseline = isOnBaseline ? cells.back().baseline(vertical) : cells.back().size.height;
            above = std::max(above, baseline);
            below = std::max(below, cells.back().size.height - baseline);
        }
        double x = 0;
        for (std::size_t column = 0; column < cells.size(); ++column) {
            const Point inside =
                alignedOrigin({alignment(column), vertical}, {widths[column], above + below}, cells[column].size);
            row.origins.push_back({x + inside.x, isOnBaseline ? above - cells[column].baseline(vertical) : inside.y});
            x += widths[column] + values().style.columnSpacing;
        }
        return {{x, above + below}, above};
    }
};

} // namespace

Grid::Grid(Style style, Elements rows) : Element(makeElement<GridNode>({std::move(style), std::move(rows)})) {}
GridRow::GridRow(Elements cells) : Element(makeElement<GridRowNode>({std::move(cells)})) {}

} // namespace platform::ui
