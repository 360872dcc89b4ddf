#pragma once

#include "Platform/Interface/Element.h"

#include <string>
#include <vector>

namespace showpiece {

/// A piece of interface to look at, and to try the layer with.
struct Sample {
    std::string name;
    double width;
    double height; // 0: as high as it wants to be
    platform::ui::Element element;
};

std::vector<Sample> samples();

platform::ui::Element symbolSheet();
platform::ui::Element controlSheet();
/// All samples below a window bar.
platform::ui::Element gallery();

} // namespace showpiece
