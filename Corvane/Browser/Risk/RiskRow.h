#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Element.h"
#include "Sources/Browse/Risk/RiskListing.h"

#include <memory>

namespace corvane {

/// A document whose last backed-up copy is about to go: what became of it, and when the copy goes.
struct RiskRow {
    std::shared_ptr<const RiskItem> item; // shared with its listing
    BrowserText text;
    double whenWidth = 0; // of the column at the trailing edge

    /// Wide enough for every row of the listing, so that the columns of all rows line up.
    static double whenWidthFor(const RiskListing& listing, const BrowserText& text);

    platform::ui::Element body() const;

    friend bool operator==(const RiskRow&, const RiskRow&) = default;
};

} // namespace corvane
