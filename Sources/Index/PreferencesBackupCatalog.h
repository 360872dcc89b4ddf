#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Backups/Disks/MountedBackups.h"
#include "Sources/Backups/Ports/BackupCatalog.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Base/Locked.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// The backups that Time Machine's preferences list, over all destinations, attached or not.
class PreferencesBackupCatalog final : public BackupCatalog {
public:
    using Mounted = std::function<std::vector<BackupPoint>(const std::optional<std::string>& preferredStoreUUID)>;

    struct Options {
        std::string preferencesPath = TMPreferences::filePath();
        std::optional<std::string> preferredStoreUUID = std::nullopt; // see `BackupPoint::read`
        platform::Calendar timeZone = platform::Calendar::current();  // names backups that are not mounted
        std::shared_ptr<ChangeIndexStore> index = nullptr;            // has the destination tags; may be missing
        platform::Clock now = platform::Time::now;
        Mounted mounted = [](const std::optional<std::string>& storeUUID) {
            return MountedBackups::scan(MountedBackups::root(), storeUUID);
        };
    };

    explicit PreferencesBackupCatalog(Options options) : options_(std::move(options)) {}

    /// A point for each backup of the merged list, in its order. Throws what `MergedBackupList::fromPreferencesFile`
    /// throws.
    std::vector<BackupPoint> list() override;
    std::optional<MergedBackupList> lastList() const override { return lastList_.value(); }

    /// The backups of the destination that has the newest one. Throws what reading the preferences throws.
    static std::vector<platform::Time> backupDates(const std::string& preferencesPath);

private:
    const Options options_;
    Locked<std::optional<MergedBackupList>> lastList_;
};

} // namespace corvane
