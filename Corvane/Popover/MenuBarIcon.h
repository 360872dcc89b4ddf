#pragma once

#include "Platform/Interface/Drawing.h"

namespace corvane {

/// The application's icon in the menu bar: a quill above the water.
struct MenuBarIcon {
    static constexpr double side = 18;

    /// Centred in `size`. `dot` adds the attention dot at the lower right, with a transparent ring around it.
    static void draw(platform::ui::Drawing& drawing, platform::ui::Size size, bool dot);
};

} // namespace corvane
