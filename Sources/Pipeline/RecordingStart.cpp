/*
 * Picks the lowest event ID among the boundaries of the listed backups that are recent enough and
 * belong to the live event store. Nothing is returned without a live store UUID or where no backup
 * qualifies.
 */
#include "Sources/Pipeline/RecordingStart.h"

#include <algorithm>
#include <cstddef>
#include <map>

namespace corvane {

using platform::Time;

std::optional<RecordingStart::Point> RecordingStart::decide(std::vector<BackupPoint> listed,
    const std::vector<BackupPoint>& stored, const std::optional<std::string>& liveStoreUUID, Time now, double horizon)
{
    if (!liveStoreUUID)
        return std::nullopt;
    std::map<std::int64_t, const BackupPoint*> storedByKey;
    for (const BackupPoint& backup : stored) {
        if (backup.date)
            storedByKey.emplace(*backup.indexKey(), &backup);
    }
    // The sort and the loop dereference date and key, so undated backups must go first.
    std::erase_if(listed, [](const BackupPoint& backup) { return !backup.date; });
    std::ranges::stable_sort(listed, {}, [](const BackupPoint& backup) { return *backup.indexKey(); });

    std::optional<Point> start;
    for (std::size_t index = 0; index < listed.size(); ++index) {
        const bool isNewest = index + 1 == listed.size();
        // A backup counts by the age of its successor. With a horizon of 3 days and backups 10, 5
        // and 1 days old, the first is skipped and the second stays, since its interval ended a
        // day ago.
        if (!isNewest && *listed[index + 1].date < now - horizon)
            continue;
        const BackupPoint* backup = &listed[index];
        if (const auto known = storedByKey.find(*backup->indexKey());
            !backup->lastEventID && known != storedByKey.end())
            backup = known->second;
        if (!backup->lastEventID || backup->fsEventStoreUUID != liveStoreUUID)
            continue;
        const std::uint64_t id = backup->boundaryEstimate ? backup->boundaryEstimate->lower : *backup->lastEventID;
        if (!start || id < start->id)
            start = Point{id, backup->date};
    }
    return start;
}

} // namespace corvane
