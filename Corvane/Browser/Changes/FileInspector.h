#pragma once

#include "Platform/Interface/Element.h"
#include "Sources/Browse/SearchListing.h"

#include <memory>

namespace corvane {

class BrowserModel;

/// The inspector of a search result that has no last change.
struct FileInspector {
    std::shared_ptr<BrowserModel> model;
    SearchResult result;

    platform::ui::Element body() const;
};

} // namespace corvane
