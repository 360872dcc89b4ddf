#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/TMDestination.h"
#include "Sources/Base/EngineLog.h"
#include "Sources/Base/SamplingScheduler.h"
#include "Sources/Health/BackupLeftovers.h"
#include "Sources/Index/Sampling/BackupActivity.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Looks for folders that are stuck on the backup disks, while these are mounted: with the index checks, and twice
/// after each backup. The results are kept in the journal's settings.
///
/// Any thread may call it. Owned by a shared pointer, since what it has scheduled holds it weakly.
class LeftoverChecks : public std::enable_shared_from_this<LeftoverChecks> {
public:
    using Destinations = std::vector<TMDestination>;

    struct Services {
        BackupLeftovers::Sources sources;
        std::function<Destinations()> destinations;
        std::shared_ptr<JournalStore> journal;
        std::shared_ptr<BackupActivity> activity;
        std::shared_ptr<SamplingScheduler> schedule; // one check at a time
        platform::Clock now;
        EngineLog log;
    };
    explicit LeftoverChecks(Services services) : services_(std::move(services)) {}

    /// Schedules a check, unless one is already scheduled.
    void checkWithIndex(Destinations destinations);
    void backupEnded();
    void stop();

private:
    /// Why a disk that isn't mounted is worth a line in the log; nothing where it isn't.
    using AfterBackup = std::optional<std::string>;
    using Results = std::map<std::string, BackupLeftovers::Result>; // by destination

    void scheduleAfterBackup(const std::function<std::string(double delay)>& reason);
    void runAfterBackup(const std::string& reason);

    void check(std::optional<Destinations> destinations, const AfterBackup& afterBackup);
    std::optional<std::string> checkDestinations(
        Results& results, const Destinations& destinations, const AfterBackup& afterBackup) const;
    void checkVolume(Results& results, const TMDestination& destination, const MountTable::Volume& volume) const;
    bool isBackupRunning() const;
    std::optional<std::string> save(const std::vector<BackupLeftovers::Result>& stored, const Results& results) const;
    bool isStopped() const;

    const Services services_;

    mutable std::mutex lock_; // guards all below; never held while anything else is called
    bool isStopped_ = false;
    bool isScheduledWithIndex_ = false;
    int waitingAfterBackup_ = 0; // checks that have not begun
    bool backupEndedWhileWaiting_ = false;
    std::optional<std::string> listingError_; // of the last check, as is the next
    std::optional<std::string> storeError_;
};

} // namespace corvane
