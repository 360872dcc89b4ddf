#pragma once

#include "Platform/Interface/Element.h"

#include <string>
#include <vector>

namespace showpiece {

/// A piece of interface to look at, and to try the layer with.
struct Sample {
    std::string name;
    double width;
    platform::ui::Element element;
};

std::vector<Sample> samples();

platform::ui::Element statusPopover();
platform::ui::Element largeWidget();
platform::ui::Element symbolSheet();
platform::ui::Element controlSheet();

} // namespace showpiece
