#pragma once

#include "Platform/Interface/Lists.h"

#include <memory>
#include <optional>
#include <string>

namespace corvane {

class BrowserModel;

/// The sidebar's section "Locations": the index's locations and the pinned folders, each with its path as row id.
/// Nothing where there is neither, nor an error. `showsAddButton`: the "+" menu in the header is visible.
std::optional<platform::ui::ListSection> locationsSection(
    const std::shared_ptr<BrowserModel>& model, bool showsAddButton);

/// The context menu of a location or pinned folder.
platform::ui::MenuItems locationMenu(const std::shared_ptr<BrowserModel>& model, const std::string& path);

} // namespace corvane
