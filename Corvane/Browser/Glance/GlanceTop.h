#pragma once

#include "Corvane/Browser/Glance/GlanceStatus.h"
#include "Platform/Interface/Element.h"

#include <memory>

namespace corvane {

class BrowserModel;
class Glance;

/// The block at the top of At a Glance: the headline, the week strip, how far back the backups reach, and the panel on
/// older backups that are not scanned yet.
struct GlanceTop {
    std::shared_ptr<BrowserModel> model;
    std::shared_ptr<const Glance> glance;
    GlanceStatus status;

    platform::ui::Element body() const;

    friend bool operator==(const GlanceTop&, const GlanceTop&) = default;
};

/// For how many of the page's backups the changes are not known; nothing where all are.
platform::ui::Element glanceCoverageNote(const Glance& glance);

} // namespace corvane
