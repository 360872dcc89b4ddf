/*
 * Replaces the listed backups of held destinations by the ones accepted for them before. Accepted
 * keys are looked up among the stored backups, and a key that isn't found there gets a backup made
 * from the key alone. Without held destinations or stored tags the list comes back as it was.
 */
#include "Sources/Indexer/ChangeIndexer.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Language/Dates.h"

#include <algorithm>

namespace corvane {

namespace {

/// An accepted backup of which the index knows nothing but its key.
BackupPoint unknownBackup(std::int64_t key)
{
    const platform::Time date{static_cast<double>(key)};
    BackupPoint backup;
    backup.name = platform::FixedDateFormat("yyyy-MM-dd-HHmmss", platform::Calendar::current()).text(date);
    backup.root = platform::concat("/Volumes/.timemachine/unknown/", backup.name, ".backup/", backup.name, ".backup");
    backup.date = date;
    return backup;
}

} // namespace

std::vector<BackupPoint> ChangeIndexer::substituteHeld(
    std::vector<BackupPoint> backups, const std::set<std::string>& held)
{
    const std::optional<DestinationTags> tags = held.empty() ? std::nullopt : store->loadDestinationTags();
    if (!tags)
        return backups;
    std::map<std::int64_t, BackupPoint> stored;
    for (const BackupPoint& backup : store->checkedBackups()) {
        // The key is dereferenced below, so backups without a date are left out.
        if (backup.date)
            stored.emplace(*backup.indexKey(), backup);
    }
    std::erase_if(backups,
        [&](const BackupPoint& backup) { return backup.destinationID && held.contains(*backup.destinationID); });
    for (const std::string& destination : held) {
        // The destination's listed backups are already gone, so without accepted keys it ends up
        // with none.
        const auto accepted = tags->accepted.find(destination);
        if (accepted == tags->accepted.end())
            continue;
        for (const std::int64_t key : accepted->second) {
            const auto known = stored.find(key);
            BackupPoint& backup = backups.emplace_back(known == stored.end() ? unknownBackup(key) : known->second);
            backup.destinationID = destination;
        }
    }
    // The replacements were appended at the end. Among equal keys, backups that were in the list
    // before stay in front.
    std::ranges::stable_sort(backups, {}, &BackupPoint::indexKey);
    return backups;
}

} // namespace corvane
