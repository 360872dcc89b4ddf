#pragma once

#include "Platform/Interface/Element.h"
#include "Sources/Browse/Risk/RiskListing.h"

#include <memory>

namespace corvane {

class BrowserModel;

/// The page Last Copy at Risk, for a listing that has items. The selection is the model's; Return opens a document's
/// history, Space shows it in Quick Look.
struct RiskView {
    std::shared_ptr<BrowserModel> model;
    std::shared_ptr<const RiskListing> risk;

    platform::ui::Element body() const;

    friend bool operator==(const RiskView&, const RiskView&) = default;
};

} // namespace corvane
