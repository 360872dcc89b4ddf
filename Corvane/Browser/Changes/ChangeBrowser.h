#pragma once

#include "Corvane/Browser/Glance/GlanceStatus.h"
#include "Platform/Interface/Element.h"

#include <memory>
#include <optional>

namespace corvane {

class BrowserModel;

/// The content column of every section but Backup Health. It chooses the page for the model's state (At a Glance, a
/// change list, Last Copy at Risk, or why there is none) and shows the selection's inspector beside it.
struct ChangeBrowser {
    std::shared_ptr<BrowserModel> model;
    GlanceStatus status = {};

    platform::ui::Element body() const;
};

} // namespace corvane
