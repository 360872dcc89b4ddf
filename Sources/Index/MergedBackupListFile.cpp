/*
 * Builds the merged list from the preferences file and the destination tags of the change index.
 * Stored tags come first; where there are none, they may be derived from the change sets. Both
 * ways then lead to the `build` that takes tags.
 */
#include "Platform/Foundation/Files.h"
#include "Sources/Backups/MergedBackupList.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Base/EpochKey.h"
#include "Sources/Index/Store/ChangeIndexStore.h"

#include <algorithm>
#include <iterator>

namespace corvane {

namespace {

/// The index followed one destination until now. If that one has become another computer's, the change sets tell which
/// backups there are this computer's.
std::optional<DestinationTags> tagsFromSets(const std::vector<TMDestination>& destinations, ChangeIndexStore& index)
{
    // Tags are only derived to keep backups of a foreign destination, so without one the index
    // isn't asked for its sets.
    if (std::ranges::none_of(destinations, &TMDestination::isForeign))
        return std::nullopt;
    const auto [indexed, newest] = index.setEndKeys();
    DestinationTags tags;
    for (const TMDestination& destination : destinations) {
        std::vector<std::int64_t> keys;
        std::ranges::transform(destination.backupDates, std::back_inserter(keys), epochKey);
        const auto isIndexed = [&indexed = indexed](std::int64_t key) { return indexed.contains(key); };
        // A foreign destination counts as the one followed until now only if a change set ends at
        // one of its backups.
        if (!destination.isForeign || std::ranges::none_of(keys, isIndexed))
            continue;
        // Backups after the newest set are dropped, while older ones stay even if no set ends
        // there. With keys 10, 15, 20 and 30 and 20 as the newest, 10, 15 and 20 are accepted.
        std::erase_if(keys, [last = *newest](std::int64_t key) { return key > last; });
        tags.accepted.emplace(destination.id, std::move(keys));
    }
    return tags.accepted.empty() ? std::nullopt : std::optional(std::move(tags));
}

std::optional<DestinationTags> loadTags(
    const std::vector<TMDestination>& destinations, ChangeIndexStore& index, bool toleratesMissing)
{
    try {
        std::optional<DestinationTags> tags = index.loadDestinationTags();
        return tags ? tags : tagsFromSets(destinations, index);
    } catch (const ChangeIndexStore::StoreError&) {
        // A failure is passed over only if the caller allows it and the index hasn't seen tag
        // tables. Otherwise it is thrown on, so that existing tags aren't silently ignored. Errors
        // while deriving tags from the sets take the same way.
        if (toleratesMissing && !index.tagTablesSeen())
            return std::nullopt;
        throw;
    }
}

} // namespace

MergedBackupList MergedBackupList::fromPreferencesFile(
    const std::string& path, ChangeIndexStore* index, platform::Time now, bool toleratesMissingTags)
{
    return build(TMPreferences::parse(platform::files::read(path)), index, now, toleratesMissingTags);
}

MergedBackupList MergedBackupList::build(const std::vector<TMDestination>& destinations, ChangeIndexStore* index,
    platform::Time now, bool toleratesMissingTags)
{
    return build(destinations, index ? loadTags(destinations, *index, toleratesMissingTags) : std::nullopt, now);
}

} // namespace corvane
