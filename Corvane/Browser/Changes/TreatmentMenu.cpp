#include "Corvane/Browser/Changes/TreatmentMenu.h"

#include "Corvane/Browser/Changes/ShowChanges.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {
namespace {

/// The choices for one path, apart from the current one. The choice that would move the row comes first.
MenuItems visibilityChoices(
    const std::shared_ptr<BrowserModel>& model, const std::string& path, bool isFile, bool isHidden)
{
    using enum ChangeVisibility;
    const std::string name = platform::paths::lastComponent(path);
    const auto current = isFile ? model->overrides->fileSetting(path) : model->overrides->folderSetting(path);
    MenuItems items;
    const auto offer = [&](std::string title, std::optional<ChangeVisibility> choice) {
        if (choice != current)
            items.push_back({.title = std::move(title), .action = [=] { model->setTreatment(choice, path, isFile); }});
    };
    for (const ChangeVisibility choice : {isHidden ? shown : hidden, isHidden ? hidden : shown})
        offer(BrowserText::treatmentMenuTitle(choice, name), choice);
    // tr: Menu item that removes an override. %@: the file's or folder's name.
    offer(UILanguage::localized({"Use Finder’s Visibility for “%@”", name}), std::nullopt);
    items.push_back(separator());
    return items;
}

} // namespace

MenuItems treatmentMenu(const std::shared_ptr<BrowserModel>& model, const std::optional<ChangeRows::Target>& target)
{
    MenuItems items;
    if (target) {
        items = target->isFolder ? showChangesMenuItems(model, target->path, target->package || target->isPackage)
                                 : visibilityChoices(model, target->path, true, target->isHidden);
        const std::string folder =
            target->package.value_or(target->isFolder ? target->path : platform::paths::parent(target->path));
        if (FolderOverrides::isOverridableFolder(folder, model->source->homeDirectory()))
            append(items, visibilityChoices(model, folder, false, target->isHidden));
    }
    items.push_back(
        // tr: Menu item that opens the Overrides sheet.
        {.title = UILanguage::localized("Overrides…"), .action = [model] { model->showsOverrides = true; }});
    return items;
}

} // namespace corvane
