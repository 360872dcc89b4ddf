#pragma once

#include <string>

namespace platform {

/// Shows the user a notification of the desktop's. Each stays beside the earlier ones, and both texts are shown as they
/// are. False where no desktop takes it. Blocks for a few seconds at most.
bool postNotification(const std::string& title, const std::string& body);

} // namespace platform
