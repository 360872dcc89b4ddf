#pragma once

#include "Corvane/Browser/Glance/GlanceStatus.h"
#include "Platform/Interface/Element.h"
#include "Sources/Browse/Glance/Glance.h"

#include <memory>

namespace corvane {

class BrowserModel;

/// The page At a Glance: `GlanceTop`, then the documents that were deleted and changed in the last days or, where there
/// are none, the reason. Selection, open folders and Quick Look belong to the model; the window presents its sheets.
struct GlanceView {
    std::shared_ptr<BrowserModel> model;
    std::shared_ptr<const Glance> glance;
    GlanceStatus status = {};

    platform::ui::Element body() const;

    friend bool operator==(const GlanceView&, const GlanceView&) = default;
};

} // namespace corvane
