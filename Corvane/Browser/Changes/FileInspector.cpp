/*
 * Builds the pane for a single file or folder that is shown on its own and not as a change. It
 * shares its parts with the inspector of changes, but has no risk note, no change to preview and
 * no restore footer. The history may still be absent or belong to another path; the pane then
 * shows what the item itself tells.
 */
#include "Corvane/Browser/Changes/FileInspector.h"

#include "Corvane/Browser/Changes/ChangeFacts.h"
#include "Corvane/Browser/Changes/ChangeInspector.h"
#include "Corvane/Browser/Changes/InspectorParts.h"
#include "Corvane/Browser/Changes/ShowChanges.h"
#include "Corvane/Browser/Changes/VersionHistoryButton.h"
#include "Corvane/Browser/Compare/VersionPreview.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Platform/Interface/Views.h"
#include "Sources/Browse/Visibility/FinderVisibility.h"

#include <algorithm>
#include <iterator>

using namespace platform::ui;

namespace corvane {

Element FileInspector::body() const
{
    const BrowserText text = model->text();
    const std::optional<FileHistory> loaded = inspectedHistory(*model, result.path);
    // Points into the local copy above, which must therefore live until the column is built. Null
    // means that no history is loaded for this path.
    const FileHistory* history = loaded ? &*loaded : nullptr;
    std::vector<Fact> facts = itemFacts(result.path, result.isFolder, {result.hidden, result.package});
    // The history's facts close the list, as in the inspector of changes, and also take in an
    // error from loading.
    std::ranges::move(historyFacts(history, model->selectionHistoryError, text), std::back_inserter(facts));
    return inspectorColumn({
        InspectorTitle{result.path, result.isFolder, text},
        when(noCopyNote(history), std::identity()),
        VersionPreview{model, std::nullopt, result.path, result.isFolder, loaded},
        FactGrid{std::move(facts)},
        when(history && !history->versions.empty(), [&] { return VersionHistoryButton(model, *history, text); }),
        when(result.isFolder,
            [&] {
                return ShowChangesButton{model, result.path, result.package.has_value()};
            }),
    });
}

} // namespace corvane
