/*
 * Turns a canvas handler's drawing calls into QPainter calls. On each paint the canvas node moves
 * the painter to its own corner and hands the handler a Drawing over that painter and the node's
 * environment, so handlers work in coordinates that start at zero. Colours are resolved against
 * the environment's colour scheme while drawing. Drawn and measured text share one way of building
 * a line.
 */
#include "Platform/Interface/Drawing.h"

#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/SymbolDrawings.h"
#include "Platform/Interface/Nodes/TextBlock.h"

namespace platform::ui {
namespace {

struct CanvasValues {
    Handler<void(Drawing&, Size)> draw;
};

class CanvasNode final : public NodeWith<CanvasNode, Node, CanvasValues> {
protected:
    // Repaints on each update without comparing, since two handlers do not tell whether they would
    // draw the same.
    void update(const Recipe*) override { repaint(); }
    Measured measureFor(const Proposal& proposal) override
    {
        // A dimension left open becomes 10: a proposal of width 200 without a height gives 200 by
        // 10.
        return {{proposal.width.value_or(10), proposal.height.value_or(10)}};
    }
    void draw(Painting& painting, Point origin) override
    {
        const Rect rect{origin.x, origin.y, frame().width, frame().height};
        if (!rect.inset(-1).intersects(painting.exposed))
            return;
        const Point corner = snapped(origin, painting.scale);
        // The origin may lie between two device pixels; snapping it keeps the handler's whole
        // coordinates in step with the pixel grid.
        painting.painter.save();
        painting.painter.translate(corner.x, corner.y);
        painting.painter.setRenderHint(QPainter::Antialiasing);
        Drawing drawing(painting.painter, environment());
        values().draw(drawing, frame().size());
        painting.painter.restore();
    }
};

TextBlock lineOf(const std::string& text, Font font, bool hasEqualDigits)
{
    TextBlock block;
    TextStyle style;
    style.font = font;
    style.hasEqualDigits = hasEqualDigits;
    block.set(toQt(text), {}, style);
    return block;
}

} // namespace

void Drawing::fill(const Path& path, Color color)
{
    painter_.fillPath(toQt(path), toQt(color.in(environment_.colorScheme)));
}

void Drawing::fill(Rect rect, Color color) { painter_.fillRect(toQt(rect), toQt(color.in(environment_.colorScheme))); }

void Drawing::stroke(const Path& path, Color color, const Stroke& stroke)
{
    painter_.strokePath(toQt(path), penFor(color.in(environment_.colorScheme), stroke));
}

void Drawing::text(const std::string& text, Font font, Color color, Point origin)
{
    TextBlock block = lineOf(text, font, false);
    block.layOut(block.measure({}).size);
    block.draw(painter_, origin, color, color, environment_.colorScheme);
}

void Drawing::symbol(const std::string& name, Font font, Color color, Rect rect)
{
    // The rect gives the centre alone; the size comes from the font. Outlines lie on a field of 24
    // by 24, so their point (12, 12) lands on the centre.
    const double unit = symbolScale * font.size;
    painter_.save();
    painter_.translate(rect.center().x, rect.center().y);
    painter_.scale(unit, unit);
    painter_.translate(-12, -12);
    painter_.fillPath(symbolOutline(name, font.weight).path, toQt(color.in(environment_.colorScheme)));
    painter_.restore();
}

void Drawing::erase(const Path& path)
{
    painter_.save();
    // Clear empties the pixels under the path, alpha included, so the black is never seen. Without
    // the restore, later fills would erase too.
    painter_.setCompositionMode(QPainter::CompositionMode_Clear);
    painter_.fillPath(toQt(path), Qt::black);
    painter_.restore();
}

Canvas::Canvas(Handler<void(Drawing&, Size)> draw) : Element(makeElement<CanvasNode>({std::move(draw)})) {}

Size textSize(const std::string& text, Font font, bool hasEqualDigits)
{
    return lineOf(text, font, hasEqualDigits).measure({}).size;
}

} // namespace platform::ui
