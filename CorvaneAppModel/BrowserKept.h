#pragma once

#include "CorvaneAppModel/BrowserSection.h"
#include "CorvaneAppModel/RestoreState.h"

#include <optional>
#include <set>
#include <string>

namespace corvane {

/// What the browser keeps of itself while its window is closed.
struct BrowserKept {
    static constexpr std::int64_t defaultBackupLimit = 50;

    BrowserSection section = BrowserSection::glance();
    std::optional<std::string> selection = {};
    std::set<std::string> expanded = {};
    std::int64_t backupLimit = defaultBackupLimit;
    RestoreStates restoreResults = {}; // that the user has not seen yet

    /// This state, for a window that opens at `destination`.
    [[nodiscard]] BrowserKept opening(BrowserDestination destination) const
    {
        BrowserKept kept = *this;
        kept.section = BrowserSection::of(destination);
        if (destination == BrowserDestination::notBackedUpYet)
            kept.selection.reset();
        return kept;
    }

    friend bool operator==(const BrowserKept&, const BrowserKept&) = default;
};

} // namespace corvane
