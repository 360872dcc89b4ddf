#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Element.h"

#include <optional>
#include <string>

namespace corvane {

/// One change in a list: icon, name and folder, the kind of change and its time.
struct ChangeRow {
    BrowseChange change;
    BrowserText text;
    std::optional<platform::Time> backupDate; // times on its day are shown without a weekday; absent: today's are

    platform::ui::Element body() const;

    friend bool operator==(const ChangeRow&, const ChangeRow&) = default;
};

/// The explanation of a change time that is marked "≈".
std::string approximateTimeHelp();

} // namespace corvane
