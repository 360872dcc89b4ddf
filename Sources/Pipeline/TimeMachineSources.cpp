/*
 * Binds each source to one preferences file. The functions capture the path by value, as they
 * outlive the call to live, and they read the file when they are called, so a later change of the
 * file is seen by the next call.
 */
#include "Sources/Pipeline/TimeMachineSources.h"

#include "Platform/Foundation/Files.h"
#include "Sources/Backups/TimeMachine/TMExclusionChecker.h"
#include "Sources/Index/PreferencesBackupCatalog.h"
#include "Sources/Index/Sampling/TMLocalSnapshots.h"
#include "Sources/Index/Store/ChangeIndexStore.h"

namespace corvane {

using platform::Time;

constexpr double exclusionsTimeout = 60;

TimeMachineSources TimeMachineSources::live(const std::string& preferencesPath)
{
    TimeMachineSources sources;
    sources.makeCatalog = [preferencesPath](const std::optional<std::string>& storeUUID, const Index& index) {
        return std::make_shared<PreferencesBackupCatalog>(PreferencesBackupCatalog::Options{
            .preferencesPath = preferencesPath, .preferredStoreUUID = storeUUID, .index = index});
    };
    sources.localSnapshots = std::make_shared<TMLocalSnapshots>(false);
    // The head is derived from a full list, with the signature set even when there are no backups;
    // latest then stays empty, since back() needs at least one point.
    sources.listCheck = [preferencesPath](ChangeIndexStore& index) {
        const MergedBackupList list = MergedBackupList::fromPreferencesFile(preferencesPath, &index, Time::now(), true);
        BackupListHead head;
        if (!list.points.empty())
            head.latest = list.points.back().date;
        head.signature = list.destinationSummary();
        return head;
    };
    sources.backupList = [preferencesPath](ChangeIndexStore& index) {
        return MergedBackupList::fromPreferencesFile(preferencesPath, &index, Time::now(), false);
    };
    // A new checker for each call, so that no run shares one with another.
    sources.exclusions = [] { return std::make_shared<TMExclusionChecker>(exclusionsTimeout); };
    sources.destinations = [preferencesPath] {
        return withoutForeignBackups(TMPreferences::parse(platform::files::read(preferencesPath)));
    };
    sources.leftovers = BackupLeftovers::Sources::live();
    return sources;
}

} // namespace corvane
