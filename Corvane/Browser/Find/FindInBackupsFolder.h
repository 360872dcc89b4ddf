#pragma once

#include <optional>
#include <string>

namespace corvane {

/// Asks which folder Find in Backups is to look in, starting at `start` or the home folder. Returns its real path, or
/// nothing if the user cancels. The dialog is modal and the main loop runs meanwhile, so the caller keeps alive what it
/// uses afterwards.
std::optional<std::string> chooseFindInBackupsFolder(const std::optional<std::string>& start = std::nullopt);

} // namespace corvane
