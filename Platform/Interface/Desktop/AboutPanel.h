#pragma once

#include "Platform/Interface/Element.h"

namespace platform::ui {

/// Opens the standard About panel, or brings it to the front: the application's icon, name, version and build from the
/// main bundle, and `credits` below them. Main thread only.
void showStandardAboutPanel(Element credits);

} // namespace platform::ui
