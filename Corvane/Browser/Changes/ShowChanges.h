#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Menus.h"

#include <memory>
#include <string>

namespace corvane {

class BrowserModel;

/// "Show Changes in This Folder" at the end of an inspector: pins the folder, or selects it in the sidebar. Empty where
/// the model does not offer it.
struct ShowChangesButton {
    std::shared_ptr<BrowserModel> model;
    std::string folder;
    bool isPackage = false;

    platform::ui::Element body() const;
};

/// The same as a menu item with a separator after it; no items where it is not offered.
platform::ui::MenuItems showChangesMenuItems(
    const std::shared_ptr<BrowserModel>& model, const std::string& folder, bool isPackage);

/// Why no further folder can be pinned.
std::string pinLimitNote();

} // namespace corvane
