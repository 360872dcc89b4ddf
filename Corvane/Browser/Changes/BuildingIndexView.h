#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Handler.h"
#include "Sources/WatchdogStatus/BuildProgress.h"

namespace corvane {

/// The page of every section while the index has no backup yet.
struct BuildingIndexView {
    BuildProgress progress;
    platform::ui::Handler<> findInBackups = {}; // with it the page offers Find in Backups

    platform::ui::Element body() const;
};

} // namespace corvane
