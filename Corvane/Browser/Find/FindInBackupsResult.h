#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Element.h"

#include <memory>

namespace corvane {

class FindInBackupsModel;

/// What stands under the form of Find in Backups once a lookup has started: its progress, the listing, or the problem
/// with what to do next.
struct FindInBackupsResult {
    std::shared_ptr<FindInBackupsModel> sheet;
    BrowserText text;

    platform::ui::Element body() const;
};

} // namespace corvane
