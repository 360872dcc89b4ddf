#include "Corvane/Browser/Changes/FolderOverridesSheet.h"

#include "Corvane/Browser/Changes/FileIcon.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

#include <algorithm>

using namespace platform::ui;

namespace corvane {
namespace {

struct OverrideRow {
    std::shared_ptr<BrowserModel> model;
    FolderOverrides::Entry entry;

    Element body() const
    {
        const std::string path = model->text().pathDisplay(entry.path);
        const Element remove =
            Button(Symbol("minus.circle.fill") | foreground(Color::secondary),
                [this] { model->setTreatment(std::nullopt, entry.path, entry.isFile); }) |
            plainButtons() |
            // tr: Tooltip of the button that removes a file's override.
            tooltip(entry.isFile ? UILanguage::localized("Use Finder’s visibility for this file")
                                 // tr: Tooltip of the button that removes a folder's override.
                                 : UILanguage::localized("Use Finder’s visibility for this folder")) |
            // tr: What a screen reader calls the button that removes an override. %@: the file's or folder's path.
            speech({.label = UILanguage::localized({"Remove override for %@", path})});
        return HStack({
                   FileIcon{entry.path, !entry.isFile, 16},
                   Text(path) | truncated(Truncation::head) | fillWidth(Horizontal::leading),
                   Text(BrowserText::treatmentName(entry.visibility)) | foreground(Color::secondary) | idealSize(),
                   remove,
               }) |
               font(13);
    }
};

Element overridesList(const std::shared_ptr<BrowserModel>& model, std::vector<FolderOverrides::Entry> entries)
{
    if (entries.empty()) {
        // tr: In the Overrides sheet, in place of its empty list.
        return Text(UILanguage::localized("No overrides. Control-click a change or folder in the list to add one.")) |
               font(12) | foreground(Color::secondary) | textAlignment(Horizontal::center) | idealHeight() |
               frame({.maxWidth = infinity, .minHeight = 80});
    }
    constexpr double rowHeight = 24;
    const double height = std::clamp(rowHeight * static_cast<double>(entries.size()) + 8, 120.0, 240.0);
    // A path may have both a file choice and a folder choice, so the kind is part of the identity.
    const auto identify = [](const FolderOverrides::Entry& entry) {
        return ListRow{.id = (entry.isFile ? "file:" : "folder:") + entry.path, .isSelectable = false};
    };
    return List(Binding<std::optional<std::string>>::constant(std::nullopt),
               {.kind = List::Kind::bordered, .label = UILanguage::localized("Overrides")},
               {{.rows = rowsOf(std::move(entries), identify,
                     [model](const auto& entry) {
                         return OverrideRow{model, entry};
                     })}}) |
           frame({.height = height});
}

} // namespace

Element FolderOverridesSheet::body() const
{
    return VStack({.alignment = Horizontal::leading, .spacing = 12},
               {
                   // tr: Title of the sheet, and name of the list, of the user's choices of what is listed under
                   // Hidden.
                   Text(UILanguage::localized("Overrides")) | font(Font::headline) | speech({.isHeader = true}),
                   Text(UILanguage::localized(
                       // tr: Under the title of the Overrides sheet. “Hidden”: the row of the change list.
                       "Without a choice, a change is listed the way Finder shows it: what Finder hides is under "
                       "Hidden. A folder choice applies to everything in it, unless you chose differently for a folder "
                       "or file deeper inside. A file choice always wins for that file.")) |
                       font(12) | foreground(Color::secondary) | idealHeight(),
                   overridesList(model, model->overrides->entries()),
                   HStack({
                       // tr: Button of the Overrides sheet that removes all overrides.
                       Button(UILanguage::localized("Remove All"), [this] { model->removeAllOverrides(); }) |
                           disabled(model->overrides->isEmpty()),
                       Spacer(),
                       // tr: Button that closes the Overrides sheet.
                       Button(UILanguage::localized("Done"), environment().dismiss) | defaultAction(),
                   }),
               }) |
           padding(20) | frame({.width = 460});
}

} // namespace corvane
