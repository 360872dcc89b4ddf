#pragma once

#include <string>

namespace platform::disks {

/// Whether a program works in `folder` or has something open there. Other users' programs count only as far as this
/// process may look at them.
bool isInUse(const std::string& folder);

} // namespace platform::disks
