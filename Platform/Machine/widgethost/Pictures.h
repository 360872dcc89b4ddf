#pragma once

#include <string>

namespace widgethost {

/// Draws what the widgets of all installed programs show now, in all sizes, colour schemes and rendering modes, as
/// files in the folder. Needs no display.
void drawPictures(const std::string& folder);

} // namespace widgethost
