/*
 * Handles opening, menus and keys for a list whose rows are either folders that expand or changed
 * items. Rows arrive as ids and are looked up in `glance`, while selection, expansion and Quick
 * Look live in `model`. The key handlers return whether they used the key.
 */
#include "Corvane/Browser/Glance/GlanceListActions.h"

#include "Corvane/Browser/Changes/TreatmentMenu.h"
#include "Corvane/Browser/Model/BrowserModel.h"

using namespace platform::ui;

namespace corvane {

void GlanceListActions::openRow(const std::string& id) const
{
    const GlanceItem* item = glance->item(id);
    if (item && item->folder)
        toggleFolder(*item);
    else if (item)
        model->openHistory(item->change.path);
}

void GlanceListActions::toggleFolder(const GlanceItem& folder) const
{
    const bool wasOpen = isOpen(folder);
    // Closing a folder that holds the selected row moves the selection to the folder first, so
    // that it doesn't stay on a row inside a closed folder.
    if (const GlanceItem* selected = selectedItem();
        wasOpen && selected && glance->containingItem(selected->id) == &folder)
        model->setSelection(folder.id);
    model->setExpanded(folder.id, !wasOpen);
}

MenuItems GlanceListActions::rowMenu(const std::string& id) const
{
    const GlanceItem* item = glance->item(id);
    if (!item)
        return {};
    ChangeRows::Target target;
    target.path = item->orderPath();
    target.isFolder = item->folder || item->change.isFolder;
    target.isPackage = !item->folder && item->change.package == item->change.path;
    return treatmentMenu(model, target);
}

bool GlanceListActions::handleKey(const KeyPress& press) const
{
    if (press == KeyPress{Key::right} || press == KeyPress{Key::left})
        return handleArrow(press.key == Key::right);
    if (press == KeyPress{Key::space})
        return handleSpace();
    return press == KeyPress{Key::escape} && handleEscape();
}

const GlanceItem* GlanceListActions::selectedItem() const
{
    const std::optional<std::string>& id = model->selection.get();
    return id ? glance->item(*id) : nullptr;
}

bool GlanceListActions::isOpen(const GlanceItem& folder) const { return model->expanded.get().contains(folder.id); }

bool GlanceListActions::handleArrow(bool opens) const
{
    const GlanceItem* item = selectedItem();
    if (!item)
        return false;
    // Right only opens and left only closes; a folder already in that state falls through.
    if (item->folder && opens != isOpen(*item)) {
        toggleFolder(*item);
        return true;
    }
    if (!item->folder && model->quickLook.step(opens ? +1 : -1))
        return true;

    // Left on a row inside a folder selects that folder; right has nothing more to do here and
    // returns false.
    const GlanceItem* folder = opens ? nullptr : glance->containingItem(item->id);
    if (folder)
        model->setSelection(folder->id);
    return folder != nullptr;
}

bool GlanceListActions::handleSpace() const
{
    if (const GlanceItem* item = selectedItem(); item && item->folder) {
        toggleFolder(*item);
        return true;
    }
    return model->selection.get() && model->quickLook.toggle();
}

bool GlanceListActions::handleEscape() const
{
    // One press undoes one thing: an open Quick Look panel goes first, and only a further press
    // clears the strip's selected backup.
    if (model->quickLook.hidePanel())
        return true;
    if (!model->selectedStripBackup())
        return false;
    model->setGlanceStripSelection(std::nullopt);
    return true;
}

} // namespace corvane
