#pragma once

#include "Platform/Language/Defaults.h"

namespace corvane {

/// Where the application keeps the user's choices: the standard defaults, or memory alone while it runs over a scratch
/// store (`PipelineService::isScratchStore`). Any thread may use it.
platform::Defaults& appPreferences();

} // namespace corvane
