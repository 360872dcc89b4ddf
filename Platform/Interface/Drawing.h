#pragma once

#include "Platform/Interface/Color.h"
#include "Platform/Interface/Element.h"
#include "Platform/Interface/Environment.h"
#include "Platform/Interface/Font.h"
#include "Platform/Interface/Geometry.h"
#include "Platform/Interface/Shapes.h"

#include <string>

class QPainter;

namespace platform::ui {

/// Draws shapes, texts and symbols into a picture that grows from its top left corner.
class Drawing {
public:
    Drawing(QPainter& painter, const Environment& environment) : painter_(painter), environment_(environment) {}
    Drawing(const Drawing&) = delete;
    Drawing& operator=(const Drawing&) = delete;

    const Environment& environment() const { return environment_; }

    void fill(const Path& path, Color color);
    void fill(Rect rect, Color color);
    void stroke(const Path& path, Color color, const Stroke& stroke = {});
    /// One line, its top left corner at `origin`.
    void text(const std::string& text, Font font, Color color, Point origin);
    /// A symbol as large as it is beside a text of this font, centred in `rect`.
    void symbol(const std::string& name, Font font, Color color, Rect rect);
    /// Makes what was drawn inside the path transparent again.
    void erase(const Path& path);

private:
    QPainter& painter_;
    const Environment& environment_;
};

/// An element that draws itself; it takes all the room offered.
class Canvas : public Element {
public:
    explicit Canvas(Handler<void(Drawing&, Size)> draw);
};

/// The size of one line of text in this font, in whole points.
Size textSize(const std::string& text, Font font, bool hasEqualDigits = false);

} // namespace platform::ui
