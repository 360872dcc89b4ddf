#pragma once

#include <memory>
#include <optional>
#include <string>

namespace corvane {

class BrowserModel;

/// Asks which folder Find in Backups is to look in, starting at `start` or the home folder. Returns its real path, or
/// nothing if the user cancels. The dialog is modal and the main loop runs meanwhile, so the caller keeps alive what it
/// uses afterwards.
std::optional<std::string> chooseFindInBackupsFolder(const std::optional<std::string>& start = std::nullopt);

/// Asks for a folder and, unless the user cancels, opens Find in Backups there.
void findInChosenFolder(std::shared_ptr<BrowserModel> model);

} // namespace corvane
