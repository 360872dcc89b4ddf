#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Health/ThinningRules.h"

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

namespace corvane {

struct FileHistory;

/// How a copy that these backups hold will be lost; nothing where no loss can be predicted.
std::optional<ThinningRules::Loss> lossOfCopies(const std::vector<BrowseBackup>& heldBy, const ThinningRules& rules,
    const std::optional<OldestDeletions>& deletions);

/// The rules for the backups of one item. Nothing where they are not known or lie on several destinations.
std::optional<ThinningRules> thinningRules(
    const FileHistory& history, platform::Time now, const platform::Calendar& calendar);

/// When thinning takes the last copy of each version, by the version's ID. Versions without such a date are left out.
std::map<std::int64_t, platform::Time> lastCopyLossDates(
    const FileHistory& history, const std::optional<ThinningRules>& rules);

} // namespace corvane
