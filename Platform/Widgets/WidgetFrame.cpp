/*
 * Lays one invisible element for each area over the widget's finished image, so that the flat
 * picture can still be clicked and spoken.
 */
#include "Platform/Widgets/WidgetFrame.h"

#include "Platform/Interface/Views.h"

namespace platform::ui {
namespace {

/// Behind widgets in one colour.
constexpr Color material{{0.90, 0.91, 0.93}, {0.24, 0.25, 0.28}};

// The padding moves the element from the top leading corner to its place: an area at x 10, y 20
// gets 20 above and 10 before it.
Element areaView(const WidgetPicture::Area& area, std::size_t)
{
    const Element room = Spacer(0) | frame(area.frame.width, area.frame.height);
    return (area.url.empty() ? room : Link(room, area.url)) | speech({.label = area.label}) |
           padding({.top = area.frame.y, .leading = area.frame.x});
}

} // namespace

Element WidgetFrame::body() const
{
    const bool isColorful = mode == WidgetRenderingMode::fullColor;
    return ZStack(Alignment::topLeading, {Image(picture.image) | unspoken(), eachIndexed(picture.areas, areaView)}) |
           widgetURL(picture.url) | background(isColorful ? Color::clear : material) |
           clipped(Shape::roundedRectangle(cornerRadius));
}

} // namespace platform::ui
