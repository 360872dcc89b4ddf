#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Element.h"
#include "Sources/Health/BackupLeftovers.h"

#include <optional>
#include <string>

namespace corvane {

/// The stuck leftovers of one backup disk, with a list of their dates and names that the user can open.
struct LeftoversLine {
    BackupLeftovers::Report report;
    BrowserText text;
    std::optional<platform::Time> latestBackup; // on that disk
    std::optional<std::string> destination;     // the disk's name, where several disks have leftovers
    bool showsDatesAtFirst = false;

    platform::ui::Element body() const;
};

} // namespace corvane
