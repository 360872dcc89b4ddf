#pragma once

#include "Platform/Interface/Color.h"
#include "Platform/Interface/Element.h"
#include "Platform/Interface/Environment.h"
#include "Platform/Interface/Geometry.h"

#include <string>

/// Widgets: small views of a program that the desktop shows for it. They come from a program of their own, which draws
/// them when the desktop's widget host asks; nothing in them moves, and a click opens a URL.
namespace platform::ui {

enum class WidgetFamily { systemSmall, systemMedium, systemLarge };
Size widgetSize(WidgetFamily family);

enum class WidgetRenderingMode {
    fullColor,
    accented, // one colour for all, and the accent colour for what is marked as accentable
    vibrant,  // one colour for all
};

// What a widget's view finds in its environment:
inline const EnvironmentKey<WidgetFamily> widgetFamily{WidgetFamily::systemSmall};
inline const EnvironmentKey<WidgetRenderingMode> widgetRenderingMode{WidgetRenderingMode::fullColor};

/// Opened by a click wherever the widget has no link of its own.
Modifier widgetURL(std::string url);
/// Gets the accent colour in the accented mode.
Modifier widgetAccentable(bool isAccentable = true);
/// The widget's view with the room around it, on a background that reaches to the widget's edge. Only the full-colour
/// mode shows it; in the others the host has its own.
Modifier containerBackground(Color color);

/// How `widgetURL` stands in the tree, for the layer itself.
struct WidgetURL {
    Element content;
    std::string url;

    Element body() const;
};

} // namespace platform::ui
