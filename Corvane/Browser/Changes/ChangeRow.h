#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Element.h"
#include "Platform/Interface/Environment.h"

#include <optional>
#include <string>

namespace corvane {

/// In a list narrower than this, a row puts the time below the kind of change to leave room for the name.
inline constexpr double narrowChangeRowsBelow = 440;
inline const platform::ui::EnvironmentKey<bool> narrowChangeRows{false};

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
