#pragma once

#include "Platform/Interface/Element.h"

#include <memory>

namespace corvane {

class BrowserModel;

/// Lists the user's visibility choices, and removes them one by one or all at once.
struct FolderOverridesSheet {
    std::shared_ptr<BrowserModel> model;

    platform::ui::Element body() const;
};

} // namespace corvane
