#pragma once

#include "Platform/Interface/Color.h"

namespace corvane {

/// The orange of everything that needs the user: the menu bar's dot, texts and symbols.
inline constexpr platform::ui::Color CorvaneAttention{{0.7, 0.36, 0.0}, {1.0, 0.62, 0.27}};
/// The pale fill behind a symbol in `CorvaneAttention`.
inline constexpr platform::ui::Color CorvaneAttentionFill{{0.973, 0.902, 0.824}, {1.0, 0.62, 0.27, 0.2}};

} // namespace corvane
