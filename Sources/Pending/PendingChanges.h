#pragma once

#include "Sources/Browse/ChangeGroup.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace corvane::PendingChanges {

/// The group that lists the shown ones of `changes` and counts the hidden ones. `remaining`: how many items it may
/// list, a package with all its changes being one; it is reduced by the number listed. Nothing if the group would be
/// empty.
std::optional<ChangeGroup> group(
    ChangeGroup::Header header, BackupTrust trust, const std::vector<BrowseChange>& changes, std::int64_t& remaining);

} // namespace corvane::PendingChanges
