/*
 * Breaks the elements into rows greedily, in their given order, and centres each one vertically in
 * its row. Measuring and placing both call `flowRows` and share no stored result, so they must use
 * the same spacing and ideal sizes to arrive at the same rows.
 */
#include "Corvane/Browser/Glance/LegendFlow.h"

#include <algorithm>

using namespace platform::ui;

namespace corvane {

namespace {

struct FlowRow {
    Subviews items;
    Size size;
};

/// An element wider than `maxWidth` gets a row of its own.
std::vector<FlowRow> flowRows(const Subviews& subviews, double maxWidth, double spacing)
{
    std::vector<FlowRow> rows;
    for (const Subview& subview : subviews) {
        const Size size = subview.size({});
        // With a width of 100 and a spacing of 10, elements 40 and 50 wide share a row (exactly
        // 100), and the next one starts another.
        if (rows.empty() || spacing + rows.back().size.width + size.width > maxWidth) {
            rows.push_back({{subview}, size});
            continue;
        }
        FlowRow& row = rows.back();
        row.items.push_back(subview);
        row.size = {spacing + row.size.width + size.width, std::max(row.size.height, size.height)};
    }
    return rows;
}

} // namespace

Size LegendFlow::sizeThatFits(Proposal proposal, const Subviews& subviews) const
{
    const double maxWidth = proposal.width.value_or(infinity);
    Size size;
    double top = 0;
    for (const FlowRow& row : flowRows(subviews, maxWidth, spacing)) {
        // `lineSpacing` goes into `top` alone, so none is left below the last row: rows 10 and 12
        // high, 4 apart, give 26.
        size = {std::max(size.width, std::min(row.size.width, maxWidth)), top + row.size.height};
        top = size.height + lineSpacing;
    }
    return size;
}

void LegendFlow::place(Size size, const Subviews& subviews) const
{
    double top = 0;
    // The width of the widest row, as `sizeThatFits` reports it, gives the same breaks again.
    for (const FlowRow& row : flowRows(subviews, size.width, spacing)) {
        double x = 0;
        for (const Subview& item : row.items) {
            const Size ideal = item.size({});
            item.place({x, top + (row.size.height - ideal.height) / 2}, {ideal.width, ideal.height});
            x += ideal.width + spacing;
        }
        top += row.size.height + lineSpacing;
    }
}

} // namespace corvane
