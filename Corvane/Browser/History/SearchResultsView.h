#pragma once

#include "Platform/Interface/Element.h"

#include <memory>

namespace corvane {

class BrowserModel;

/// The answer of the name search as a table, with the selected result's inspector beside it. It takes all the room
/// offered.
struct SearchResultsView {
    std::shared_ptr<BrowserModel> model;
    bool attention = false; // for the inspector

    platform::ui::Element body() const;

    friend bool operator==(const SearchResultsView&, const SearchResultsView&) = default;
};

} // namespace corvane
