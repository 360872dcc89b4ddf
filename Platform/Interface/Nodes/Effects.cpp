/*
 * Wraps an element in a node that changes how its content is painted: clipped, faded, hidden or
 * turned. Each node compares its new values with the previous recipe, asks for a repaint where its
 * own effect changed, and passes the content on to show(). Painting then goes through
 * drawChildren, which sets up the painter, lets WrapperNode draw the content and restores the
 * painter. Opacity alone keeps state between updates, because a fade runs over several frames.
 */
#include "Platform/Interface/Appearance.h"
#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/Scene.h"

#include <QImage>

#include <cmath>

namespace platform::ui {
namespace {

struct ClipValues {
    Element content;
    Shape shape;
};

class ClipNode final : public NodeWith<ClipNode, WrapperNode, ClipValues> {
public:
    bool clipsChildren() const override { return true; }
    Node* hit(Point point) override
    {
        // Tests the frame's rectangle, not the shape, so a point in a rounded-off corner still
        // reaches the content. Points outside the frame are refused even where a child extends
        // beyond it.
        return Rect{0, 0, frame().width, frame().height}.contains(point) ? WrapperNode::hit(point) : nullptr;
    }

protected:
    void update(const Recipe* previous) override
    {
        if (previous && valuesOf(*previous).shape != values().shape)
            repaint();
        show(values().content);
    }
    // Clipped content cannot paint beyond the frame, however far it reaches itself.
    Rect reach() const override { return {0, 0, frame().width, frame().height}; }
    void drawChildren(Painting& painting, Point origin) override
    {
        const Rect rect = snapped(Rect{origin.x, origin.y, frame().width, frame().height}, painting.scale);
        if (!rect.intersects(painting.exposed))
            return;
        painting.painter.save();
        painting.painter.setRenderHint(QPainter::Antialiasing);
        // A rectangle takes the simpler clip. IntersectClip narrows a clip set further out;
        // replacing it would let the content escape from an enclosing clip.
        if (values().shape == Shape::rectangle())
            painting.painter.setClipRect(toQt(rect), Qt::IntersectClip);
        else
            painting.painter.setClipPath(toQt(values().shape.path(rect)), Qt::IntersectClip);
        WrapperNode::drawChildren(painting, origin);
        painting.painter.restore();
    }
};

struct OpacityValues {
    Element content;
    double opacity;
    double seconds;
};

class OpacityNode final : public NodeWith<OpacityNode, WrapperNode, OpacityValues> {
public:
    // Asks for the wanted opacity, not the one shown: content fading out to 0 stops taking hits at
    // once, and content fading in takes them from the start.
    Node* hit(Point point) override { return values().opacity > 0 ? WrapperNode::hit(point) : nullptr; }

protected:
    void update(const Recipe* previous) override
    {
        const double wanted = values().opacity;
        // The first update, a change without duration and reduced motion jump straight to the
        // value. Otherwise a fade starts when the wanted value differs from the previous one; an
        // update with the same value leaves a running fade alone.
        if (!previous || values().seconds <= 0 || environment().reducesMotion) {
            if (std::exchange(shown_, wanted) != wanted)
                repaint();
        } else if (valuesOf(*previous).opacity != wanted) {
            fade(wanted);
        }
        show(values().content);
    }

    void drawChildren(Painting& painting, Point origin) override
    {
        if (shown_ >= 1)
            return WrapperNode::drawChildren(painting, origin);
        const Rect area = reach().moved(origin);
        if (shown_ <= 0 || !area.intersects(painting.exposed))
            return;
        // What the element holds must not show through itself, so it is drawn apart.
        const QSize pixels(static_cast<int>(std::ceil(area.width * painting.scale)) + 1,
            static_cast<int>(std::ceil(area.height * painting.scale)) + 1);
        // The layer has a spare pixel each way, since snapping its corner can shift the content by
        // part of a pixel. An image that cannot be allocated is null, and then nothing is drawn.
        QImage layer(pixels, QImage::Format_ARGB32_Premultiplied);
        if (layer.isNull())
            return;
        layer.setDevicePixelRatio(painting.scale);
        layer.fill(Qt::transparent);
        const Point corner = snapped(area.origin(), painting.scale);
        {
            // The inner painter must end before the layer is drawn, hence the block. Its
            // translation puts the snapped corner at the layer's zero point, so the content can be
            // drawn with its usual origin.
            QPainter painter(&layer);
            painter.translate(-corner.x, -corner.y);
            Painting inner{painter, area, painting.scale};
            WrapperNode::drawChildren(inner, origin);
        }
        painting.painter.save();
        painting.painter.setOpacity(shown_);
        painting.painter.drawImage(toQt(corner), layer);
        painting.painter.restore();
    }

private:
    void fade(double to)
    {
        // Starts from what is shown now, so a change in the middle of a fade does not jump.
        const double from = shown_;
        const double start = scene().now();
        scene().animate(*this, 0, [=, this, seconds = values().seconds](double now) {
            const double time = std::clamp((now - start) / seconds, 0.0, 1.0);
            // Eases in and out: a quarter of the way through, 0.0625 * 2.5 gives 0.156, so a fade
            // from 1 to 0 shows 0.844. The division is sound because update() starts a fade for
            // positive durations only.
            shown_ = from + (to - from) * time * time * (3 - 2 * time);
            repaint();
            return time < 1;
        });
    }

    // What is painted at present. It begins at 1, so a fully opaque element asks for no repaint
    // here on its first update.
    double shown_ = 1;
};

struct HiddenValues {
    Element content;
    bool isHidden;
};

// Hiding affects painting, hits and speech. Measuring is not overridden, so the size does not
// depend on isHidden.
class HiddenNode final : public NodeWith<HiddenNode, WrapperNode, HiddenValues> {
public:
    Node* hit(Point point) override { return values().isHidden ? nullptr : WrapperNode::hit(point); }
    SpeechItems speech() override { return values().isHidden ? SpeechItems() : WrapperNode::speech(); }

protected:
    void update(const Recipe* previous) override
    {
        if (previous && valuesOf(*previous).isHidden != values().isHidden)
            repaint();
        show(values().content);
    }
    void drawChildren(Painting& painting, Point origin) override
    {
        if (!values().isHidden)
            WrapperNode::drawChildren(painting, origin);
    }
};

struct RotationValues {
    Element content;
    double degrees;
};

class RotationNode final : public NodeWith<RotationNode, WrapperNode, RotationValues> {
protected:
    void update(const Recipe* previous) override
    {
        if (previous && valuesOf(*previous).degrees != values().degrees)
            repaint();
        show(values().content);
    }
    Rect reach() const override
    {
        // The diagonal covers the content at any angle. A frame of 30 by 40 gives 50 + 2 = 52,
        // placed at (-11, -6) to stay centred; the 2 leaves a unit on each side.
        const double diagonal = std::hypot(frame().width, frame().height) + 2;
        return {(frame().width - diagonal) / 2, (frame().height - diagonal) / 2, diagonal, diagonal};
    }
    void drawChildren(Painting& painting, Point origin) override
    {
        const double x = origin.x + frame().width / 2;
        const double y = origin.y + frame().height / 2;
        painting.painter.save();
        // Moves the centre to zero, turns, and moves back; without the two moves the content would
        // swing around the painter's origin.
        painting.painter.translate(x, y);
        painting.painter.rotate(values().degrees);
        painting.painter.translate(-x, -y);
        WrapperNode::drawChildren(painting, origin);
        painting.painter.restore();
    }
};

} // namespace

Modifier clipped() { return clipped(Shape::rectangle()); }

Modifier clipped(Shape shape)
{
    return [=](Element element) { return makeElement<ClipNode>({std::move(element), shape}); };
}

// The parameter hides the function's name here, so the other overload has to be called through the
// namespace.
Modifier opacity(double opacity) { return ui::opacity(opacity, 0); }

Modifier opacity(double opacity, double seconds)
{
    return [=](Element element) { return makeElement<OpacityNode>({std::move(element), opacity, seconds}); };
}

Modifier hidden(bool isHidden)
{
    return [=](Element element) { return makeElement<HiddenNode>({std::move(element), isHidden}); };
}

Modifier rotated(double degrees)
{
    return [=](Element element) { return makeElement<RotationNode>({std::move(element), degrees}); };
}

} // namespace platform::ui
