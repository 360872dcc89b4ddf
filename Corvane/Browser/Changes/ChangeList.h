#pragma once

#include "Platform/Interface/Element.h"
#include "Sources/Browse/ChangeListing.h"

#include <memory>

namespace corvane {

class BrowserModel;

/// The changes of All Changes, Deleted or a location, grouped by backup. Selection and open rows are the model's. Right
/// and Left open and close rows, Space shows Quick Look, Return opens a change's history.
struct ChangeList {
    std::shared_ptr<BrowserModel> model;
    std::shared_ptr<const ChangeListing> listing;
    bool attention = false; // the backups' status calls for attention
    bool backingUp = false;

    platform::ui::Element body() const;

    friend bool operator==(const ChangeList&, const ChangeList&) = default;
};

} // namespace corvane
