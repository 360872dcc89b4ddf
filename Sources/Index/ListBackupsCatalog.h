#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Backups/Ports/BackupCatalog.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Backups/TimeMachine/TMUtilLists.h"
#include "Sources/Base/EngineLog.h"
#include "Sources/Base/Locked.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

namespace corvane {

/// The backups that `tmutil listbackups` lists, which are those on attached disks. `list` throws if a backup is
/// missing, so that an incomplete list is never taken for the whole.
class ListBackupsCatalog final : public BackupCatalog {
public:
    struct Options {
        std::optional<std::string> preferredStoreUUID = std::nullopt; // see `BackupPoint::read`
        double timeout = TMUtil::defaultTimeout;                      // of the listing
        std::shared_ptr<ChangeIndexStore> index = nullptr;            // has the destination tags; may be missing
        std::string preferencesPath = TMPreferences::filePath();
        platform::Calendar timeZone = platform::Calendar::current(); // names backups that are not listed
        platform::Clock now = platform::Time::now;
        std::function<std::vector<std::string>(double timeout)> listBackups = TMUtil::listBackups;
        EngineLog log = [](PipelineLogLevel, const LogText&) {};
    };

    /// `tmutil` doesn't list some backups of the merged list (held backups don't count).
    struct NotListed : std::runtime_error {
        struct Missing {
            std::string destinationID;
            std::string name;
            std::int64_t missing = 0;
            bool noneListed = false; // as when the destination's disk is detached

            std::string text() const;
            friend bool operator==(const Missing&, const Missing&) = default;
        };

        explicit NotListed(std::vector<Missing> missing);
        std::vector<Missing> destinations;
        friend bool operator==(const NotListed& a, const NotListed& b) { return a.destinations == b.destinations; }
    };

    explicit ListBackupsCatalog(Options options) : options_(std::move(options)) {}

    /// Throws `NotListed`, what `MergedBackupList::fromPreferencesFile` throws, and the listing's errors.
    std::vector<BackupPoint> list() override;
    std::optional<MergedBackupList> lastList() const override { return lastList_.value(); }

private:
    const Options options_;
    Locked<std::optional<MergedBackupList>> lastList_;
};

} // namespace corvane
