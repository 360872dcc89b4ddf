#pragma once

#include "Platform/Language/Bundle.h"

#include <memory>

namespace corvane {

/// The bundle with the engine's translations, located once. The process ends if it is missing.
const std::shared_ptr<const platform::Bundle>& engineResourceBundle();

} // namespace corvane
