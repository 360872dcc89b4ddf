#pragma once

#include "Platform/Interface/Layout.h"

namespace corvane {

/// A layout that shows the first of its elements that takes at most `maxLines` lines in the width offered, else the
/// last one. The others take no room.
struct FirstFitting {
    int maxLines = 1;

    platform::ui::Size sizeThatFits(platform::ui::Proposal proposal, const platform::ui::Subviews& subviews) const;
    void place(platform::ui::Size size, const platform::ui::Subviews& subviews) const;
};

} // namespace corvane
