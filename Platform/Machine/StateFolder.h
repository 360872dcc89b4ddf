#pragma once

#include <string>

namespace platform::timemachine {

/// The path of a file in Time Machine's state folder, which is created if needed.
std::string stateFile(const std::string& name);

} // namespace platform::timemachine
