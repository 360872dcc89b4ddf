#pragma once

#include <map>
#include <string>
#include <vector>

/// How this process was started.
namespace platform::invocation {

/// The command line, the program's name first, as it was given.
const std::vector<std::string>& arguments();
/// The environment as it is now.
std::map<std::string, std::string> environment();

} // namespace platform::invocation
