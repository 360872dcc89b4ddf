#pragma once

#include "Platform/Interface/Element.h"

#include <string>
#include <vector>

namespace corvane {

/// A quiet line of text that opens Backup Health: the line under the week strip, and the scan's progress. Under the
/// pointer it brightens and shows a "›".
struct HealthLink {
    std::vector<std::string> wordings; // the first that fits in `maxLines` is shown; the last one is cut to fit
    int maxLines = 1;
    std::string spokenLabel;
    std::string help;
    platform::ui::Handler<> open;

    platform::ui::Element body() const;
};

} // namespace corvane
