/*
 * Draws shapes as nodes of the interface and works out the outlines they follow. The factories
 * make a Shape from a kind and four radii; filled, stroked and bordered put it into an element for
 * a ShapeNode, together with colour and stroke. When drawing, the node fills a plain rectangle
 * directly, keeps suitable shapes as an image that later draws reuse, and draws the rest as a path
 * each time. Both of the latter get their outline from Shape::path, so a new kind of shape has to
 * be handled there.
 */
#include "Platform/Interface/Shapes.h"

#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Nodes/Painting.h"

#include <QImage>

#include <cmath>

namespace platform::ui {
namespace {

struct ShapeValues {
    Shape shape;
    std::optional<Color> color; // else the foreground's
    std::optional<Stroke> stroke;
    bool isInside = false;

    friend bool operator==(const ShapeValues&, const ShapeValues&) = default;
};

class ShapeNode final : public NodeWith<ShapeNode, Node, ShapeValues> {
public:
    /// Only an area that is seen is under the pointer; a line around something doesn't cover it.
    bool takesPointer() const override { return !values().stroke && color().opacity > 0; }

protected:
    void update(const Recipe* previous) override
    {
        // Without a colour of its own the shape takes the foreground from the environment.
        // Comparing values can't show that this has changed, so such a shape is repainted on every
        // update.
        if (!previous || valuesOf(*previous) != values() || !values().color)
            repaint();
        // drawCard only compares size, scale and colour. A new outline or stroke of the same size
        // would go on showing the old image if it weren't dropped here.
        if (previous && valuesOf(*previous) != values())
            card_ = {};
    }

    Measured measureFor(const Proposal& proposal) override
    {
        // A direction without a proposal gets 10, so a width of 200 with no height gives 200 by
        // 10.
        return {{proposal.width.value_or(10), proposal.height.value_or(10)}};
    }

    void draw(Painting& painting, Point origin) override
    {
        Rect rect{origin.x, origin.y, frame().width, frame().height};
        // The rectangle is grown by 2 for the test because a stroke centred on the outline reaches
        // half its width beyond the frame.
        if (rect.isEmpty() || color().opacity <= 0 || !rect.inset(-2).intersects(painting.exposed))
            return;
        rect = snapped(rect, painting.scale);
        if (!values().stroke && values().shape == Shape::rectangle())
            fillRect(painting, rect, color());
        else if (isCard(rect, painting))
            drawCard(painting, rect);
        else
            drawShape(painting.painter, rect);
    }

private:
    /// The toolkit hands every path of more than a few dozen scan lines to its thread pool and waits for it, which
    /// costs far more than the drawing. So tall shapes of moderate area are drawn once and kept as an image.
    bool isCard(Rect rect, const Painting& painting) const
    {
        constexpr double leastScanLines = 32;
        constexpr double mostPixels = 500'000;
        // At scale 2, a shape of 20 by 16 has 32 scan lines and 1280 pixels and is kept; one of
        // 800 by 400 has 1,280,000 pixels and is drawn directly. A stroke that isn't inside would
        // be cut off at the image's edge.
        return rect.height * painting.scale >= leastScanLines &&
               rect.width * rect.height * painting.scale * painting.scale <= mostPixels &&
               (!values().stroke || values().isInside) && values().shape != Shape::rectangle() &&
               !painting.painter.worldTransform().isRotating();
    }

    void drawCard(Painting& painting, Rect rect)
    {
        const QSize pixels = (QSizeF(rect.width, rect.height) * painting.scale).toSize();
        // The position isn't compared, so a shape that only moves reuses its image.
        if (card_.size() != pixels || card_.devicePixelRatio() != painting.scale || cardColor_ != color()) {
            cardColor_ = color();
            card_ = QImage(pixels, QImage::Format_ARGB32_Premultiplied);
            card_.setDevicePixelRatio(painting.scale);
            card_.fill(Qt::transparent);
            QPainter painter(&card_);
            // Drawn from the image's own origin and in points; the device pixel ratio set above
            // turns these into pixels.
            drawShape(painter, {0, 0, rect.width, rect.height});
        }
        painting.painter.drawImage(toQt(rect.origin()), card_);
    }

    void drawShape(QPainter& painter, Rect rect) const
    {
        painter.setRenderHint(QPainter::Antialiasing);
        if (!values().stroke) {
            painter.fillPath(toQt(values().shape.path(rect)), toQt(color()));
            return;
        }
        // Shrinking by half the line's width puts its outer edge on the rectangle: a line of width
        // 2 moves in by 1.
        if (values().isInside)
            rect = rect.inset(values().stroke->width / 2);
        painter.strokePath(toQt(values().shape.path(rect)), penFor(color(), *values().stroke));
    }

    RGBA color() const { return values().color.value_or(environment().foreground).in(environment().colorScheme); }

    QImage card_;
    RGBA cardColor_;
};

} // namespace

Shape Shape::rectangle() { return roundedRectangle(0); }

Shape Shape::roundedRectangle(double radius) { return roundedRectangle(radius, radius, radius, radius); }

Shape Shape::roundedRectangle(double topLeft, double topRight, double bottomRight, double bottomLeft)
{
    return {Kind::rounded, topLeft, topRight, bottomRight, bottomLeft};
}

Shape Shape::circle() { return {Kind::circle, 0, 0, 0, 0}; }

Shape Shape::capsule() { return {Kind::capsule, 0, 0, 0, 0}; }

Shape Shape::custom(std::function<Path(Rect)> path)
{
    Shape shape{Kind::custom, 0, 0, 0, 0};
    // Held by a shared pointer, so that copies of the shape can refer to one function.
    shape.custom_ = std::make_shared<const std::function<Path(Rect)>>(std::move(path));
    return shape;
}

Path Shape::path(Rect rect) const
{
    // In a rectangle of 30 by 20 the side is 20: the circle starts 5 from the left, and the
    // capsule's corners get a radius of 10.
    const double side = std::min(rect.width, rect.height);
    switch (kind_) {
    case Kind::circle: return Path().addEllipse({rect.center().x - side / 2, rect.center().y - side / 2, side, side});
    case Kind::capsule: return Path().addRoundedRect(rect, side / 2);
    case Kind::custom: return (*custom_)(rect);
    case Kind::rounded: break;
    }
    // One radius above zero is enough to need the rounded path.
    if (radii_[0] <= 0 && radii_[1] <= 0 && radii_[2] <= 0 && radii_[3] <= 0)
        return Path().addRect(rect);
    return Path().addRoundedRect(rect, radii_[0], radii_[1], radii_[2], radii_[3]);
}

Element Shape::filled() const { return makeElement<ShapeNode>({*this, {}, {}}); }

Element Shape::filled(Color color) const { return makeElement<ShapeNode>({*this, color, {}}); }

Element Shape::stroked(Stroke stroke) const { return makeElement<ShapeNode>({*this, {}, std::move(stroke)}); }

Element Shape::stroked(Color color, Stroke stroke) const
{
    return makeElement<ShapeNode>({*this, color, std::move(stroke)});
}

Element Shape::bordered(Color color, Stroke stroke) const
{
    return makeElement<ShapeNode>({*this, color, std::move(stroke), true});
}

} // namespace platform::ui
