#pragma once

#include "Platform/Interface/Color.h"
#include "Platform/Interface/Element.h"

#include <string>

namespace corvane {

/// A row of the sidebar: one line, with the symbols of all rows in one column.
platform::ui::Element sidebarLabel(
    platform::ui::Element title, std::string symbol, platform::ui::Color symbolColor = platform::ui::Color::accent);

} // namespace corvane
