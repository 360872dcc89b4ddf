/*
 * Builds the modifiers for widgets: each wraps an element in a struct whose `body` consults the
 * environment. The rendering mode decides whether marked content is tinted and whether a
 * container's colour shows, while a URL becomes a tap handler around the content. The tint comes
 * from `TintNode`, which paints its children into an image of their own and recolours it before it
 * reaches the target.
 */
#include "Platform/Widgets/Widget.h"

#include "Platform/Interface/Appearance.h"
#include "Platform/Interface/Events.h"
#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Nodes/ViewNode.h"
#include "Platform/Interface/Sizing.h"

#include <QImage>
#include <QPainter>

#include <cmath>

namespace platform::ui {
namespace {

constexpr double contentMargin = 16;

struct TintValues {
    Element content;
    Color color;
};

/// Draws all that it holds in one colour; what was pale stays pale.
class TintNode final : public NodeWith<TintNode, WrapperNode, TintValues> {
protected:
    void update(const Recipe*) override
    {
        show(values().content);
        repaint();
    }

    void drawChildren(Painting& painting, Point origin) override
    {
        // Aligned to device pixels, so that the layer's pixels fall on the target's when it is
        // drawn back.
        const Rect area = snapped(reach().moved(origin), painting.scale);
        if (!area.intersects(painting.exposed))
            return;
        // The size is in device pixels, rounded up so that no edge is cut off: 100 by 40 at scale
        // 1.5 gives 150 by 60.
        QImage layer(static_cast<int>(std::ceil(area.width * painting.scale)),
            static_cast<int>(std::ceil(area.height * painting.scale)), QImage::Format_ARGB32_Premultiplied);
        // An empty area or a failed allocation gives a null image, which can't be painted on.
        if (layer.isNull())
            return;
        layer.setDevicePixelRatio(painting.scale);
        // A new image has undefined contents, and the recolouring below depends on zero alpha
        // wherever nothing is drawn.
        layer.fill(Qt::transparent);
        {
            // The block ends this painter before the finished layer is drawn.
            QPainter painter(&layer);
            painter.translate(-area.x, -area.y);
            Painting inner{painter, area, painting.scale};
            WrapperNode::drawChildren(inner, origin);
            // Keeps the alpha that the children left and replaces their colour: with an opaque
            // tint, a half transparent pixel becomes half transparent tint, and an empty one stays
            // empty.
            painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
            painter.fillRect(toQt(area), toQt(values().color.in(environment().colorScheme)));
        }
        painting.painter.drawImage(toQt(area.origin()), layer);
    }
};

struct Accentable {
    Element content;

    Element body() const
    {
        if (environment()[widgetRenderingMode] != WidgetRenderingMode::accented)
            return content;
        return makeElement<TintNode>({content, environment().tint});
    }
};

struct Container {
    Element content;
    Color color;

    Element body() const
    {
        // Only the colour depends on the mode; the padding stays, so the content has the same room
        // in all of them.
        const bool isShown = environment()[widgetRenderingMode] == WidgetRenderingMode::fullColor;
        return content | padding(contentMargin) | background(isShown ? color : Color::clear);
    }
};

} // namespace

Size widgetSize(WidgetFamily family)
{
    switch (family) {
    case WidgetFamily::systemSmall: return {170, 170};
    case WidgetFamily::systemMedium: return {364, 170};
    case WidgetFamily::systemLarge: break;
    }
    return {364, 382};
}

Element WidgetURL::body() const
{
    // The opener and the host are looked up while the body is built and kept for the click, which
    // comes later. The URL is read through `this`.
    const auto tap = [this, open = environment().openURL, host = BuildingNode::current()->scene().host()] {
        // The environment's opener goes first; the host is asked only if that returns false.
        // Without a host nothing more happens.
        if (!open(url) && host)
            host->openURL(url);
    };
    return content | onTap(tap);
}

Modifier widgetURL(std::string url)
{
    return [=](Element element) { return WidgetURL{std::move(element), url}; };
}

Modifier widgetAccentable(bool isAccentable)
{
    return [=](Element element) -> Element {
        return isAccentable ? Element(Accentable{std::move(element)}) : std::move(element);
    };
}

Modifier containerBackground(Color color)
{
    return [=](Element element) { return Container{std::move(element), color}; };
}

} // namespace platform::ui
