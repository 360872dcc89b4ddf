/*
 * Picks one backup per key through pointers into the input and copies the winners at the end; the
 * order of the map puts the oldest first.
 */
#include "Sources/Indexer/ListedBackups.h"

#include <map>

namespace corvane {

namespace {

int boundaryRank(const BackupPoint& backup) { return backup.hasAttributeBoundary() ? 2 : backup.lastEventID ? 1 : 0; }

} // namespace

std::vector<BackupPoint> listedBackups(const std::vector<BackupPoint>& backups)
{
    std::map<std::int64_t, const BackupPoint*> byKey;
    for (const BackupPoint& backup : backups) {
        if (!backup.date)
            continue;
        const BackupPoint*& kept = byKey[*backup.indexKey()];
        // `>=` lets the later one win a tie: of ranks 1, 2, 2 the third stays, of 2, 1 the first.
        if (!kept || boundaryRank(backup) >= boundaryRank(*kept))
            kept = &backup;
    }
    std::vector<BackupPoint> listed;
    listed.reserve(byKey.size());
    for (const auto& [key, backup] : byKey)
        listed.push_back(*backup);
    return listed;
}

} // namespace corvane
