#include "Platform/Foundation/Files.h"
#include "Sources/Backups/MergedBackupList.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Index/Store/ChangeIndexStore.h"

namespace corvane {

namespace {

std::optional<DestinationTags> loadTags(ChangeIndexStore& index, bool toleratesMissing)
{
    try {
        return index.loadDestinationTags();
    } catch (const ChangeIndexStore::StoreError&) {
        if (toleratesMissing && !index.tagTablesSeen())
            return std::nullopt;
        throw;
    }
}

} // namespace

MergedBackupList MergedBackupList::fromPreferencesFile(
    const std::string& path, ChangeIndexStore* index, platform::Time now, bool toleratesMissingTags)
{
    const std::vector<TMDestination> destinations = TMPreferences::parse(platform::files::read(path));
    return build(destinations, index ? loadTags(*index, toleratesMissingTags) : std::nullopt, now);
}

} // namespace corvane
