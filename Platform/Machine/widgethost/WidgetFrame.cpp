/*
 * Builds the view of a widget: the finished image at the bottom, and over it one invisible,
 * clickable and spoken rectangle for each area of the picture.
 */
#include "Platform/Machine/widgethost/WidgetFrame.h"

#include "Platform/Interface/Application.h"
#include "Platform/Interface/Views.h"

namespace widgethost {

using namespace platform::ui;

namespace {

constexpr double cornerRadius = 18;
/// Behind widgets in one colour.
constexpr Color material{{0.90, 0.91, 0.93}, {0.24, 0.25, 0.28}};

Modifier opens(const std::string& url)
{
    return [=](Element element) {
        // Without a URL the element stays as it is and gets no tap handler.
        return url.empty() ? std::move(element) : std::move(element) | onTap([=] { openURL(url); });
    };
}

} // namespace

Element WidgetFrame::body() const
{
    const Element areas = eachIndexed(picture.areas, [](const WidgetPicture::Area& area, std::size_t) {
        // An empty spacer gets the area's size, and the padding moves it from the top left corner
        // to the area's place.
        return Spacer(0) | frame(area.frame.width, area.frame.height) | opens(area.url) |
               speech({.label = area.label}) | padding({.top = area.frame.y, .leading = area.frame.x});
    });
    const bool isColorful = mode == WidgetRenderingMode::fullColor;
    return ZStack(Alignment::topLeading, {Image(picture.image) | unspoken(), areas}) | opens(picture.url) |
           background(isColorful ? Color::clear : material) | clipped(Shape::roundedRectangle(cornerRadius));
}

} // namespace widgethost
