#pragma once

#include "Platform/Language/Bundle.h"

#include <memory>

namespace corvane {

/// The engine's resources: its texts in each language. Found once; without them the process ends, since it could say
/// nothing.
const std::shared_ptr<const platform::Bundle>& engineResourceBundle();

} // namespace corvane
