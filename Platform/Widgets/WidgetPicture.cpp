/*
 * Draws a widget's content once, without a window, and takes from the view tree what a bare image
 * would lose: its link, its spoken areas and the delay until a text changes. The scene gets its
 * environment and size before the content is shown, and it is refreshed before anything is painted
 * or read from it.
 */
#include "Platform/Widgets/WidgetPicture.h"

#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Nodes/ViewNode.h"
#include "Platform/Language/Locale.h"

#include <QImage>
#include <QPainter>

#include <algorithm>
#include <cmath>
#include <typeinfo>

namespace platform::ui {
namespace {

/// Learns when a text in the picture wants to change.
struct ChangeNotice final : SceneHost {
    // A later call replaces the earlier delay.
    void tickAfter(double seconds) override { after = seconds; }
    std::optional<double> after;
};

// Looks at a node before its children, so the outermost link wins, and the first among siblings.
// The result points into the tree and is valid only as long as the tree is.
const WidgetURL* urlIn(const Node& node)
{
    if (const auto* shown = dynamic_cast<const ViewNode*>(&node); shown && shown->view().type() == typeid(WidgetURL))
        return static_cast<const WidgetURL*>(shown->view().value());
    for (const Node* child : node.children())
        if (const WidgetURL* const found = urlIn(*child))
            return found;
    return nullptr;
}

// An item without a label gets no area, but its children are still visited.
void gatherAreas(const SpeechItems& items, std::vector<WidgetPicture::Area>& areas)
{
    for (const SpeechItem& item : items) {
        if (!item.label.empty())
            areas.push_back({item.frame, item.label, item.role == SpeechItem::Role::link ? item.value : ""});
        gatherAreas(item.children, areas);
    }
}

QImage paint(Scene& scene, Size size, double scale)
{
    // Rounded up so that a fraction of a pixel isn't cut off: 155 points at scale 1.5 are 232.5,
    // which gives 233 pixels.
    QImage image(static_cast<int>(std::ceil(size.width * scale)), static_cast<int>(std::ceil(size.height * scale)),
        QImage::Format_ARGB32_Premultiplied);
    // Set before the painter is made, which then draws in points rather than pixels.
    image.setDevicePixelRatio(scale);
    // The memory of a new QImage isn't initialised.
    image.fill(Qt::transparent);
    QPainter painter(&image);
    scene.paint(painter, {0, 0, size.width, size.height});
    return image;
}

} // namespace

WidgetPicture drawWidget(const Element& content, const WidgetLook& look)
{
    const Size size = widgetSize(look.family);
    const Locale locale = Locale::current();
    Environment environment;
    environment.locale = locale.identifier();
    environment.colorScheme = look.colorScheme;
    environment.scale = look.scale;
    // The clock stands still, so all parts of the picture show the same moment.
    environment.now = [now = look.now.seconds] { return now; };
    environment.set(widgetFamily, look.family);
    environment.set(widgetRenderingMode, look.mode);

    // Declared before the scene that is given its address, so that it is destroyed after it.
    ChangeNotice notice;
    Scene scene(&notice);
    scene.setEnvironment(std::move(environment));
    scene.offer({size.width, size.height});
    scene.show(content);
    scene.refresh();

    WidgetPicture picture;
    picture.image = ImageData(paint(scene, size, look.scale));
    if (const WidgetURL* const whole = scene.root() ? urlIn(*scene.root()) : nullptr)
        picture.url = whole->url;
    if (scene.root())
        gatherAreas(scene.root()->speech(), picture.areas);
    picture.changesAfter = notice.after;
    return picture;
}

} // namespace platform::ui
