/*
 * Shows the sheet, keeping the model it already has unless there is none or the caller passes a
 * name or folder; then a new one replaces it.
 */
#include "Corvane/Browser/Model/BrowserModel.h"
#include "CorvaneAppModel/FindInBackupsModel.h"
#include "Platform/Foundation/Text.h"

namespace corvane {

void BrowserModel::openFindInBackups(const std::optional<std::string>& name, const std::optional<std::string>& folder)
{
    if (!*findInBackups || name || folder) {
        // Weak, because the browser model holds the sheet's model, which is given this callback; a
        // strong pointer could form a cycle that frees neither.
        const auto showHistory = [weak = weak_from_this()](
                                     const std::string& path, const std::optional<BackupObservation>& read) {
            if (const std::shared_ptr<BrowserModel> model = weak.lock())
                model->recordBackupRead(path, read);
        };
        const auto sheet = std::make_shared<FindInBackupsModel>(
            FindInBackupsModel::Services{folderLister, readableBackupDates, isBackupRunning, now, showHistory});
        sheet->name = platform::trimmed(name.value_or(""));
        sheet->setFolder(folder);
        findInBackups = sheet;
    }
    showsFindInBackups = true;
}

} // namespace corvane
