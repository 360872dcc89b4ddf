#include "Corvane/Browser/Changes/PinFolderDialog.h"

#include "Corvane/Browser/Model/BrowserModel.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Interface/Desktop/Dialogs.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Base/UILanguage.h"

namespace corvane {
namespace {

std::optional<platform::ui::Alert> refusalOutsideHome(const std::string& path, const std::string& home)
{
    if (JournalPath::isDescendant(JournalPath::realPath(path), home))
        return std::nullopt;
    platform::ui::Alert alert;
    // tr: Alert on the folder dialog for a folder outside the home folder. %@: the folder's name.
    alert.title = UILanguage::localized({"“%@” isn’t in your home folder", platform::paths::lastComponent(path)});
    // tr: Alert on the folder dialog for a folder outside the home folder, under ““%@” isn’t in your home folder”.
    alert.text = UILanguage::localized(
        "Quillmere records changes only in your home folder, so it has nothing to show for this folder.");
    return alert;
}

} // namespace

void PinFolderDialog::present(const std::shared_ptr<BrowserModel>& model)
{
    if (model->pinned->isFull())
        return;
    platform::ui::FolderDialog dialog;
    // tr: The message of the folder dialog that pins a folder in the sidebar's Locations.
    dialog.message = UILanguage::localized("Choose a folder in your home folder to see only its changes.");
    // tr: The folder dialog's button that pins the chosen folder in the sidebar's Locations.
    dialog.prompt = UILanguage::localized("Add");
    dialog.folder = model->source->homeDirectory();
    dialog.refuse = [home = model->home](const std::string& path) { return refusalOutsideHome(path, home); };
    platform::ui::showFolderDialog(
        dialog, platform::ui::Window::key(), [model](const std::optional<std::string>& path) {
            if (path)
                model->pinFolder(*path);
        });
}

} // namespace corvane
