#pragma once

#include "Platform/Interface/Element.h"

#include <string>

namespace corvane {

/// Small text in the secondary colour. It takes the height that its lines need.
platform::ui::Element footnote(std::string text);

} // namespace corvane
