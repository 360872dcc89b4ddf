#include "Corvane/Browser/Changes/PinnedFolderNote.h"

#include "Corvane/Browser/Model/BrowserModel.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {
namespace {

Element noteBar(const char* symbol, const std::string& words, Element button = {})
{
    const Element row = HStack({
        Symbol(symbol) | foreground(Color::secondary) | unspoken(),
        Text(words) | font(12) | foreground(Color::secondary) | lineLimit(3) | idealHeight() |
            fillWidth(Horizontal::leading),
        std::move(button),
    });
    return VStack({.spacing = 0}, {row | padding({.horizontal = 16, .vertical = 8}), Divider()}) |
           background(Color::primary.opacity(0.04));
}

std::string hiddenFolderNote(const HiddenReason& reason)
{
    const std::string name = platform::paths::lastComponent(reason.path);
    if (reason.kind == HiddenReason::Kind::yourChoice) {
        // tr: A line above the list of a pinned folder inside a folder the user chose to list under Hidden. %@: that
        // folder's name.
        return UILanguage::localized(
            {"You chose to list “%@” under Hidden, so all changes here are listed under Hidden.", name});
    }
    // tr: A line above the list of a pinned folder inside a folder Finder hides (such as Library). %@: the hidden
    // folder's name.
    return UILanguage::localized({"Finder hides “%@”, so all changes here are listed under Hidden.", name});
}

} // namespace

Element PinnedFolderNote::body() const
{
    const std::optional<std::string> folder = model->selectedPinnedFolder();
    if (!folder)
        return {};
    if (model->pinStates->gone.contains(*folder)) {
        // tr: A line above the list of a pinned folder that is no longer on this Mac. %@: its name.
        const std::string words = UILanguage::localized(
            {"“%@” isn’t on this Mac any more. These are the changes Quillmere recorded while it was.",
                model->locationTitle(*folder)});
        return noteBar("questionmark.folder", words,
            // tr: Button and menu item that unpin a folder.
            Button(UILanguage::localized("Remove from Sidebar"), [this, folder] { model->unpinFolder(*folder); }) |
                controlSize(ControlSize::small) | idealSize());
    }
    const auto& hidden = model->pinStates->hidden;
    return hidden.contains(*folder) ? noteBar("eye.slash", hiddenFolderNote(hidden.at(*folder))) : Element();
}

} // namespace corvane
