#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Interface/Environment.h"

#include <optional>

namespace corvane {

/// If set, live durations are frozen at this date.
inline const platform::ui::EnvironmentKey<std::optional<platform::Time>> widgetFrozenNow{std::nullopt};
/// Whether parts of the widget are links of their own.
inline const platform::ui::EnvironmentKey<bool> widgetLinksEnabled{true};

} // namespace corvane
