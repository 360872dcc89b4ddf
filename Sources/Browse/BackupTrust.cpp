/*
 * Rates how reliable the changes listed for a backup are, from a single change set up to a folder
 * and then to several folders together. A set counts once it is complete; sets that cover the
 * whole folder decide its rating, and sets that cover a part of it can raise it no higher than
 * partial.
 */
#include "Sources/Browse/BackupTrust.h"

#include "Platform/Foundation/Paths.h"
#include "Sources/Index/ChangeSetRecord.h"

#include <algorithm>
#include <optional>

namespace corvane {

using platform::paths::isInside;

BackupTrust trustForChangeSet(const ChangeSetRecord& set)
{
    if (set.status != ChangeSetRecord::Status::complete)
        return BackupTrust::unknown;
    if (set.boundary == ChangeSetRecord::Boundary::estimated)
        return BackupTrust::estimated;
    switch (set.rescan) {
    case ChangeSetRecord::Rescan::current:
    case ChangeSetRecord::Rescan::historical: return BackupTrust::exact;
    case ChangeSetRecord::Rescan::truncated: return BackupTrust::estimated;
    case ChangeSetRecord::Rescan::none: break;
    }
    const bool comparesBackups =
        set.method == ChangeSetRecord::Method::compare || set.method == ChangeSetRecord::Method::scan;
    return comparesBackups ? BackupTrust::exact : BackupTrust::estimated;
}

BackupTrust trustForLocation(const std::string& location, const std::vector<ChangeSetRecord>& sets)
{
    std::optional<BackupTrust> weakest;
    bool knowsAPart = false;
    for (const ChangeSetRecord& set : sets) {
        // The weakest of the covering sets wins: exact and estimated together give estimated.
        if (const BackupTrust trust = trustForChangeSet(set); isInside(location, set.scope) && isReliable(trust))
            weakest = std::max(weakest.value_or(trust), trust);
        knowsAPart |= set.status == ChangeSetRecord::Status::complete && isInside(set.scope, location);
    }
    if (weakest)
        return *weakest;
    return knowsAPart ? BackupTrust::partial : BackupTrust::unknown;
}

BackupTrust combinedTrust(const std::vector<BackupTrust>& trusts)
{
    if (trusts.empty())
        return BackupTrust::unknown;
    const auto [strongest, weakest] = std::minmax_element(trusts.begin(), trusts.end());
    if (*strongest == BackupTrust::unknown)
        return BackupTrust::unknown;
    // One unknown among known ones caps the result at partial, so exact with unknown gives
    // partial, while exact with estimated gives estimated.
    return std::min(*weakest, BackupTrust::partial);
}

} // namespace corvane
