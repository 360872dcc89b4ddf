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

platform::ui::Element statusPopover();
platform::ui::Element symbolSheet();
platform::ui::Element controlSheet();
/// A whole window; it works.
platform::ui::Element browser(bool withInspector = false, bool withSheet = false);

} // namespace showpiece
