#pragma once

#include "Platform/Interface/Element.h"
#include "WidgetModel/WidgetContent.h"

#include <cstddef>
#include <optional>
#include <vector>

namespace corvane {

struct WidgetLineView {
    WidgetLine line;

    platform::ui::Element body() const;
};

/// A part of the widget that opens a page of its own, where links are on.
struct WidgetLinked {
    std::optional<WidgetLink> link;
    platform::ui::Element inner;

    platform::ui::Element body() const;
};

struct WidgetLines {
    std::vector<WidgetLine> lines;
    double indent;
    double spacing;

    platform::ui::Element body() const;
};

std::vector<WidgetLine> firstLines(const WidgetContent& content, std::size_t most);

} // namespace corvane
