#pragma once

#include "Platform/Interface/Element.h"
#include "Sources/Browse/SpanningSet.h"
#include "Sources/Versions/RestorePlanning.h"

#include <memory>
#include <optional>

namespace corvane {

class BrowserModel;

/// The strip at the foot of a history or an inspector: the Restore button, a menu of the other versions on offer, a
/// note on what the button does, and the progress or result of the restore. It brings its own padding.
struct RestoreFooter {
    std::shared_ptr<BrowserModel> model;
    RestoreOffer offer;
    std::optional<SpanningSet> span = std::nullopt; // where the change is known only as part of a stretch of backups

    platform::ui::Element body() const;

    friend bool operator==(const RestoreFooter&, const RestoreFooter&) = default;
};

} // namespace corvane
