#pragma once

#include "Platform/Interface/Environment.h"
#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Scrolling.h"

namespace platform::ui {

/// The thumb at the edge of something that scrolls.
class ScrollBar {
public:
    explicit ScrollBar(Axis axis = Axis::vertical) : axis_(axis) {}

    /// In an area of this size. Empty where all is in sight.
    Rect thumb(Size area, const ScrollPosition& position) const;
    void draw(Painting& painting, Point origin, Size area, const ScrollPosition& position, ColorScheme scheme) const;

    /// Whether the press hit the bar; `offset` then follows the pointer until `release`.
    bool press(Point point, Size area, const ScrollPosition& position);
    double offsetFor(Point point, Size area, const ScrollPosition& position) const;
    bool isHeld() const { return isHeld_; }
    void release() { isHeld_ = false; }

private:
    double along(Point point) const { return axis_ == Axis::vertical ? point.y : point.x; }

    Axis axis_;
    bool isHeld_ = false;
    double grip_ = 0; // from the thumb's start to the pointer
};

} // namespace platform::ui
