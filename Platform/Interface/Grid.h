#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Geometry.h"

#include <vector>

namespace platform::ui {

/// Rows whose cells stand in common columns. A column is as wide as its widest cell where there is room; the last
/// columns give way first.
///     Grid({.columns = {Horizontal::trailing, Horizontal::leading}, .columnSpacing = 12, .rowSpacing = 6}, {
///         GridRow({Text("Kind:"), Text(kind)}),
///         GridRow({Text("Size:"), Text(size)}),
///     })
class Grid : public Element {
public:
    struct Style {
        std::vector<Horizontal> columns; // further columns are like the last one given, else leading
        Vertical alignment = Vertical::firstTextBaseline;
        double columnSpacing = 8;
        double rowSpacing = 8;
    };
    /// An element that is no GridRow runs across all columns.
    Grid(Style style, Elements rows);
};

class GridRow : public Element {
public:
    explicit GridRow(Elements cells);
};

} // namespace platform::ui
