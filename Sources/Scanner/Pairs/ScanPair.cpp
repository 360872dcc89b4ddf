/*
 * Fills in what a change set record takes from the pair itself, so that the sets of all its scopes
 * agree on keys, names and method.
 */
#include "Sources/Scanner/Pairs/ScanPair.h"

#include <utility>

namespace corvane {

ChangeSetRecord scannedSet(const ScanPair& pair, std::string scope, platform::Time builtAt)
{
    ChangeSetRecord record;
    record.scope = std::move(scope);
    record.olderKey = pair.older.key;
    record.newerKey = pair.newer.key;
    record.older = pair.older.name;
    record.newer = pair.newer.name;
    // Made from the key, so that date and key can't disagree.
    record.newerDate = platform::Time{static_cast<double>(pair.newer.key)};
    record.boundary = ChangeSetRecord::Boundary::exact;
    record.method = ChangeSetRecord::Method::scan;
    record.rescan = ChangeSetRecord::Rescan::none;
    record.builtAt = builtAt;
    return record;
}

} // namespace corvane
