#pragma once

#include "Platform/Interface/Layout.h"

namespace corvane {

/// A layout that sets its elements in rows at their ideal sizes, like words on lines, centred vertically in each row.
struct LegendFlow {
    double spacing = 0;
    double lineSpacing = 0;

    platform::ui::Size sizeThatFits(platform::ui::Proposal proposal, const platform::ui::Subviews& subviews) const;
    void place(platform::ui::Size size, const platform::ui::Subviews& subviews) const;
};

} // namespace corvane
