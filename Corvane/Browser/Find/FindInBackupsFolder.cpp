/*
 * Runs the folder dialog for Find in Backups, either returning the choice for the caller to store
 * or passing it straight to the browser model.
 */
#include "Corvane/Browser/Find/FindInBackupsFolder.h"

#include "Corvane/Browser/Model/BrowserModel.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Interface/Desktop/Dialogs.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Base/UILanguage.h"

namespace corvane {

std::optional<std::string> chooseFindInBackupsFolder(const std::optional<std::string>& start)
{
    const platform::ui::FolderDialog dialog{
        // tr: Message of the folder dialog of Find in Backups.
        .message = UILanguage::localized(
            "Choose the folder the file was in. If that folder is gone, choose the folder it was in."),
        // tr: Default button of the folder dialog of Find in Backups.
        .prompt = UILanguage::localized("Choose"),
        .folder = start.value_or(platform::folders::home()),
        .refuse = {},
    };
    const std::optional<std::string> chosen = platform::ui::runFolderDialog(dialog, platform::ui::Window::key());
    // A cancelled dialog skips path resolution and stays empty, so a caller can keep the folder it
    // already had.
    return chosen ? std::optional(JournalPath::realPath(*chosen)) : std::nullopt;
}

// Holding the model by value keeps it alive until the dialog closes, even if its other owners
// release it meanwhile.
void findInChosenFolder(std::shared_ptr<BrowserModel> model)
{
    if (const std::optional<std::string> folder = chooseFindInBackupsFolder())
        model->openFindInBackups(std::nullopt, folder);
}

} // namespace corvane
