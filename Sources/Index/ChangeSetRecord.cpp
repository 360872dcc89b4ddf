/*
 * Starts change set records, grades how far they can be relied on, and reduces the rescan kinds of
 * several sets to one.
 */
#include "Sources/Index/ChangeSetRecord.h"

#include <algorithm>
#include <utility>

namespace corvane {

ChangeSetRecord ChangeSetRecord::between(std::string scope, const BackupPoint& older, const BackupPoint& newer)
{
    // Status starts as failed, so trust() reports the set as incomplete until the caller sets it
    // to complete.
    ChangeSetRecord set;
    set.scope = std::move(scope);
    set.olderKey = older.indexKey().value_or(0);
    set.newerKey = newer.indexKey().value_or(0);
    set.older = older.name;
    set.newer = newer.name;
    set.newerDate = newer.date;
    return set;
}

ChangeSetRecord::Trust ChangeSetRecord::trust() const
{
    if (status != Status::complete)
        return Trust::incomplete;
    return boundary == Boundary::estimated ? Trust::estimatedBoundary : Trust::exact;
}

ChangeSetRecord::Rescan mergedRescan(const std::vector<ChangeSetRecord>& sets)
{
    using Rescan = ChangeSetRecord::Rescan;
    std::optional<Rescan> worst; // the cases are declared from best to worst
    // A journal set counts even with none, which is declared last and so outranks truncated; other
    // sets with none are passed over.
    for (const ChangeSetRecord& set : sets)
        if (set.method == ChangeSetRecord::Method::journal || set.rescan != Rescan::none)
            worst = std::max(worst.value_or(Rescan::current), set.rescan);
    return worst.value_or(Rescan::none);
}

} // namespace corvane
