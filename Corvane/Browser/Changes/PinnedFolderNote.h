#pragma once

#include "Platform/Interface/Element.h"

#include <memory>

namespace corvane {

class BrowserModel;

/// The line above the list of a pinned folder that is gone from this Mac, or whose changes are all hidden. Empty for
/// every other section.
struct PinnedFolderNote {
    std::shared_ptr<BrowserModel> model;

    platform::ui::Element body() const;

    friend bool operator==(const PinnedFolderNote&, const PinnedFolderNote&) = default;
};

} // namespace corvane
