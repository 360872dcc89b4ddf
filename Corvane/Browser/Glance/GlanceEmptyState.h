#pragma once

#include "Platform/Interface/Element.h"

#include <memory>
#include <string>

namespace corvane {

class BrowserModel;
class Glance;

/// Why At a Glance lists no document: its days have no backups, no document changed in them, or they are not indexed.
struct GlanceEmptyState {
    std::shared_ptr<BrowserModel> model;
    std::shared_ptr<const Glance> glance;

    platform::ui::Element body() const;

    friend bool operator==(const GlanceEmptyState&, const GlanceEmptyState&) = default;
};

/// The button "Show All Changes", which the page's footer has too.
platform::ui::Element showAllChangesButton(const std::shared_ptr<BrowserModel>& model);

} // namespace corvane
