#pragma once

#include "Platform/Interface/Font.h"

#include <QColor>
#include <QImage>
#include <QPainterPath>

#include <string>
#include <vector>

namespace platform::ui {

/// A symbol's outline, to be filled, on a field of 24 by 24 units; `width` is what it takes in a line of text.
struct SymbolOutline {
    QPainterPath path;
    double width = 24;
};

/// Made once for each weight and kept. Unknown names give a dashed square.
const SymbolOutline& symbolOutline(const std::string& name, Weight weight);

/// The symbol in one colour, at the size that it has beside a text of this font; kept while it is in use. Its middle is
/// the middle of the field.
QImage symbolImage(const std::string& name, Font font, QColor color, double scale, bool isMirrored);

std::vector<std::string> symbolNames();

/// Units of the field for each point of font size.
inline constexpr double symbolScale = 0.058;

} // namespace platform::ui
