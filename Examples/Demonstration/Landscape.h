#pragma once

#include <string>

namespace demonstration {

/// A PNG picture of hills under a sky. Each number gives another one; `dusk` runs from 0 (noon) to 1.
std::string landscape(int number, double dusk = 0);

} // namespace demonstration
