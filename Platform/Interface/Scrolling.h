#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Geometry.h"

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

namespace platform::ui {

/// A scroll view's position, for views that depend on it.
struct ScrollPosition {
    double offset = 0;  // of the content, past the start
    double visible = 0; // the viewport's length
    double content = 0;

    bool hasMoreAfter() const { return content - offset - visible > 1; }
    friend bool operator==(const ScrollPosition&, const ScrollPosition&) = default;
};

/// A viewport onto a larger element. It takes all the room offered; its content is offered that length across the
/// scroll direction, and an unlimited length along it.
class ScrollView : public Element {
public:
    struct Style {
        Axis axis = Axis::vertical;
        bool hasIndicators = true;
        bool opensAtEnd = false;
        /// While its content doesn't fit, Tab stops here, and Up, Down, Home, End and the page keys scroll it.
        bool takesFocus = false;
    };
    explicit ScrollView(Element content) : ScrollView(Style(), std::move(content)) {}
    ScrollView(Style style, Element content);
};

/// Tells whenever the scroll view or list in the element has moved or its lengths have changed.
Modifier onScroll(Handler<void(const ScrollPosition&)> moved);

/// Scrolls the element into sight when it first has a request, and again whenever that changes to another one.
Modifier revealed(std::optional<int> request);

/// Rows of known heights below each other, inside a scroll view or not. Only those in sight or close to it are made.
class LazyColumn : public Element {
public:
    LazyColumn(const std::vector<double>& heights, Handler<Element(std::size_t index)> row);
};

} // namespace platform::ui
