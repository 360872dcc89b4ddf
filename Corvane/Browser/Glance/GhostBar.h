#pragma once

#include "Platform/Interface/Color.h"
#include "Platform/Interface/Element.h"

namespace corvane {

/// A hatched placeholder for a bar; it fills its frame. With a solid border it stands for what is not backed up yet,
/// with a dashed one for what is not known.
struct GhostBar {
    platform::ui::Color color = platform::ui::Color::secondary;
    bool dashed = true;

    platform::ui::Element body() const;

    friend bool operator==(const GhostBar&, const GhostBar&) = default;
};

} // namespace corvane
