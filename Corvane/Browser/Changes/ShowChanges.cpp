#include "Corvane/Browser/Changes/ShowChanges.h"

#include "Corvane/Browser/Changes/InspectorParts.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {
namespace {

// tr: Menu item and inspector link that pin a folder and show its changes.
std::string showChangesTitle() { return UILanguage::localized("Show Changes in This Folder"); }

} // namespace

std::string pinLimitNote()
{
    // tr: The sidebar's “+” menu, a disabled first line once 20 folders are pinned; also the tooltip of “Show Changes
    // in This Folder” then.
    return UILanguage::localized({"Up to %lld folders. Remove one to add another.", PinnedFolders::limit});
}

Element ShowChangesButton::body() const
{
    const PinnedFolders::ShowChanges offer = model->showChangesOffer(folder, isPackage);
    if (offer == PinnedFolders::ShowChanges::notOffered)
        return {};
    const bool isFull = offer == PinnedFolders::ShowChanges::full;
    return InspectorLink{{Symbol("folder") | foreground(Color::secondary) | unspoken(),
                             Text(showChangesTitle()) | idealHeight() | fillWidth(Horizontal::leading)},
               [this] { model->pinFolder(folder); }} |
           disabled(isFull) | tooltip(isFull ? pinLimitNote() : "");
}

MenuItems showChangesMenuItems(const std::shared_ptr<BrowserModel>& model, const std::string& folder, bool isPackage)
{
    const PinnedFolders::ShowChanges offer = model->showChangesOffer(folder, isPackage);
    if (offer == PinnedFolders::ShowChanges::notOffered)
        return {};
    const bool isFull = offer == PinnedFolders::ShowChanges::full;
    return {{.title = showChangesTitle(),
                .action = [model, folder] { model->pinFolder(folder); },
                .tooltip = isFull ? pinLimitNote() : "",
                .isEnabled = !isFull},
        separator()};
}

} // namespace corvane
