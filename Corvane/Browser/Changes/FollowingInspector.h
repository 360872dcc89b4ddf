#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Handler.h"

#include <optional>
#include <string>

namespace corvane {

/// Shows `panel` in the inspector column while something is selected. The user may close the column; it opens again
/// when `selected` changes to another id.
///     page | FollowingInspector{selectedID, [this] { return panel(); }}
struct FollowingInspector {
    std::optional<std::string> selected;
    platform::ui::Handler<platform::ui::Element()> panel;

    platform::ui::Element operator()(platform::ui::Element content) const;
};

} // namespace corvane
