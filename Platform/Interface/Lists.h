#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Geometry.h"
#include "Platform/Interface/Menus.h"
#include "Platform/Interface/State.h"

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace platform::ui {

/// A row as its list knows it before it is shown. Rows that can be selected are told apart by their id.
struct ListRow {
    std::string id;
    bool isSelectable = true;
    bool hasSeparator = true; // a line between this row and the next
};

/// Lazy rows: only the visible ones are built. `row` describes the row at an index, `content` builds its view.
struct ListRows {
    std::size_t count = 0;
    Handler<ListRow(std::size_t)> row;
    Handler<Element(std::size_t)> content;
};

/// One row for each item, kept until the list is built anew.
///     rowsOf(rows, &ChangeRows::Row::id, [=](const ChangeRows::Row& row) { return rowView(row); })
template <class Item, class Identify, class Make>
ListRows rowsOf(std::vector<Item> items, Identify identify, Make make)
{
    const auto kept = std::make_shared<const std::vector<Item>>(std::move(items));
    return {kept->size(),
        [kept, identify](std::size_t index) {
            if constexpr (std::is_convertible_v<std::invoke_result_t<Identify, const Item&>, ListRow>)
                return ListRow(std::invoke(identify, (*kept)[index]));
            else
                return ListRow{std::string(std::invoke(identify, (*kept)[index]))};
        },
        [kept, make](std::size_t index) { return Element(std::invoke(make, (*kept)[index])); }};
}
/// A few rows that are known one by one; without an id a row can't be selected.
ListRows fixedRows(std::vector<std::pair<std::string, Element>> rows);

/// Rows with a sticky header; without a header they are only grouped.
struct ListSection {
    std::string id;
    Element header;
    ListRows rows;
};

/// Where a list is to scroll, once for each `number`.
struct ScrollTarget {
    std::string id;
    double anchor = 0; // the row's final position, as a fraction of the visible height
    int number = 0;
    bool onlyIfOutOfSight = false;

    friend bool operator==(const ScrollTarget&, const ScrollTarget&) = default;
};

/// Rows below each other, one of which may be selected: by its id, so it stays selected when the rows around it change.
/// Up, Down, Home, End and the page keys move the selection; keys that `onKey` around the list takes don't reach it.
class List : public Element {
public:
    enum class Kind { inset, sidebar, bordered };
    struct Style {
        Kind kind = Kind::inset;
        Handler<void(const std::string& id)> open;      // a double click, or Return
        Handler<MenuItems(const std::string& id)> menu; // for the row under the pointer, or the selected one
        std::optional<ScrollTarget> scrollTarget = {};
        std::string label = {}; // for screen readers
    };
    List(Binding<std::optional<std::string>> selection, Style style, std::vector<ListSection> sections);
};

/// A list with columns. Where it is too narrow for all of them, the last ones are left out.
class Table : public Element {
public:
    struct Column {
        std::string title;
        double leastWidth = 60;
        double idealWidth = 120; // columns share what is left over in this proportion
        Horizontal alignment = Horizontal::leading;
    };
    struct Rows {
        std::size_t count = 0;
        Handler<ListRow(std::size_t row)> row;
        Handler<Element(std::size_t row, std::size_t column)> cell;
    };
    Table(Binding<std::optional<std::string>> selection, List::Style style, std::vector<Column> columns, Rows rows);
};

} // namespace platform::ui
