#pragma once

#include "Platform/Interface/Keys.h"
#include "Platform/Interface/Menus.h"

#include <memory>
#include <string>

namespace corvane {

class BrowserModel;
class Glance;
struct GlanceItem;

/// What the keys, a double click and the context menu do in the list of At a Glance. Ids that the page doesn't know
/// are ignored.
struct GlanceListActions {
    std::shared_ptr<BrowserModel> model;
    std::shared_ptr<const Glance> glance;

    /// Opens or closes a folder; for a document opens its history.
    void openRow(const std::string& id) const;
    /// Where the folder closes over the selected row, the selection moves to the folder.
    void toggleFolder(const GlanceItem& folder) const;
    platform::ui::MenuItems rowMenu(const std::string& id) const;
    /// Right and Left open and close folders or step through Quick Look, Space opens a folder or Quick Look, Escape
    /// closes Quick Look and then clears the week strip's selection. False leaves the key to the list.
    bool handleKey(const platform::ui::KeyPress& press) const;

private:
    const GlanceItem* selectedItem() const;
    bool isOpen(const GlanceItem& folder) const;
    bool handleArrow(bool opens) const;
    bool handleSpace() const;
    bool handleEscape() const;
};

} // namespace corvane
