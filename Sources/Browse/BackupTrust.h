#pragma once

#include "Sources/Base/CaseNames.h"

#include <string>
#include <vector>

namespace corvane {

struct ChangeSetRecord;

/// How far the changes listed for a backup can be trusted. Greater values mean less trust, so the weakest of several is
/// their maximum.
enum class BackupTrust : unsigned char {
    exact,     // known between exactly known boundaries
    estimated, // a change made within a minute or two of a backup may belong to its neighbour
    partial,   // known for some locations only
    unknown,
};

constexpr auto caseNames(BackupTrust)
{
    return std::to_array<std::string_view>({"exact", "estimated", "partial", "unknown"});
}

constexpr bool isReliable(BackupTrust trust) { return trust <= BackupTrust::estimated; }

/// The trust that one change set gives its backup.
BackupTrust trustForChangeSet(const ChangeSetRecord& set);

/// What a backup's change sets give it, as seen from a folder ("/" for everything).
BackupTrust trustForLocation(const std::string& location, const std::vector<ChangeSetRecord>& sets);

/// The trust of several locations or sets together: partial if only some are unknown.
BackupTrust combinedTrust(const std::vector<BackupTrust>& trusts);

} // namespace corvane
