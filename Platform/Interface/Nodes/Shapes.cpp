#include "Platform/Interface/Shapes.h"

#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Nodes/Painting.h"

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
        if (!previous || valuesOf(*previous) != values() || !values().color)
            repaint();
    }

    Measured measureFor(const Proposal& proposal) override
    {
        return {{proposal.width.value_or(10), proposal.height.value_or(10)}};
    }

    void draw(Painting& painting, Point origin) override
    {
        Rect rect{origin.x, origin.y, frame().width, frame().height};
        if (rect.isEmpty() || color().opacity <= 0 || !rect.inset(-2).intersects(painting.exposed))
            return;
        rect = snapped(rect, painting.scale);
        painting.painter.setRenderHint(QPainter::Antialiasing);
        if (!values().stroke) {
            painting.painter.fillPath(toQt(values().shape.path(rect)), toQt(color()));
            return;
        }
        if (values().isInside)
            rect = rect.inset(values().stroke->width / 2);
        painting.painter.strokePath(toQt(values().shape.path(rect)), penFor(color(), *values().stroke));
    }

private:
    RGBA color() const { return values().color.value_or(environment().foreground).in(environment().colorScheme); }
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
    shape.custom_ = std::make_shared<const std::function<Path(Rect)>>(std::move(path));
    return shape;
}

Path Shape::path(Rect rect) const
{
    const double side = std::min(rect.width, rect.height);
    switch (kind_) {
    case Kind::circle: return Path().addEllipse({rect.center().x - side / 2, rect.center().y - side / 2, side, side});
    case Kind::capsule: return Path().addRoundedRect(rect, side / 2);
    case Kind::custom: return (*custom_)(rect);
    case Kind::rounded: break;
    }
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
