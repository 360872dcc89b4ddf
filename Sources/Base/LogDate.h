#pragma once

#include "Platform/Foundation/Time.h"

#include <string>

namespace corvane {

/// "2024-03-05T13:15:02Z", the same everywhere.
std::string logDate(platform::Time date);

} // namespace corvane
