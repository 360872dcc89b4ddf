#pragma once

#include "Corvane/Browser/Text/Fact.h"
#include "Platform/Interface/Element.h"
#include "Sources/Browse/BrowseChange.h"

#include <memory>

namespace corvane {

class BrowserModel;

/// The inspector of one change: its preview, its facts and the restore controls.
struct ChangeInspector {
    std::shared_ptr<BrowserModel> model;
    BrowseChange change;
    bool attention = false; // the backups' status calls for attention

    platform::ui::Element body() const;
};

} // namespace corvane
