#pragma once

#include "Platform/Interface/Element.h"

namespace platform::timemachine {

class PaneModel;

/// Stands in for the system's Time Machine settings: backup disks, automatic backups, and the running or last backup.
struct PaneView {
    PaneModel* model;

    ui::Element body() const;
};

} // namespace platform::timemachine
