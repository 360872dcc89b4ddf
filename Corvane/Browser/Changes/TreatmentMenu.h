#pragma once

#include "CorvaneAppModel/ChangeRows.h"
#include "Platform/Interface/Menus.h"

#include <memory>
#include <optional>

namespace corvane {

class BrowserModel;

/// The context menu of a row: lists the item or its folder with the visible files or under Hidden. Without a target it
/// holds only "Overrides…", which sets `BrowserModel::showsOverrides`; the window presents the sheet.
platform::ui::MenuItems treatmentMenu(
    const std::shared_ptr<BrowserModel>& model, const std::optional<ChangeRows::Target>& target);

} // namespace corvane
