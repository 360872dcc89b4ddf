#pragma once

#include "Platform/Interface/Observed.h"
#include "Platform/Threads/RepeatingTimer.h"
#include "Platform/Threads/Task.h"
#include "Sources/Pipeline/PipelineStatus.h"
#include "Sources/WatchdogStatus/GlanceScanOffer.h"
#include "Sources/WatchdogStatus/TrackingStatus.h"
#include "Sources/WatchdogStatus/TrackingStore.h"

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

class GlanceScanMemory;

/// The browser window's model of how change tracking is going. While it runs and the window is visible, it reads the
/// store's facts in the background: every minute, and every three seconds while Backup Health is on screen. Held by a
/// shared pointer; main thread only.
class TrackingMonitor {
public:
    struct Inputs {
        std::function<std::optional<PipelineStatus>()> pipeline = [] { return std::nullopt; };
        std::function<std::optional<TrackingStatus::StoreProblem>()> storeProblem = [] { return std::nullopt; };
        std::optional<std::string> storeURL;
        std::vector<std::string> scopes;         // the folders that tracking covers
        std::optional<TrackingStore> fixedStore; // facts given in advance: the store is never read
        /// Called off the main thread, except with `fixedStore`.
        std::function<bool(const std::string& volumeUUID)> volumeMounted = isBackupVolumeMounted;
        /// Starts or stops the scan of older backups; true when a scan was started.
        std::function<bool(TrackingStatus::Action::Kind)> perform = [](TrackingStatus::Action::Kind) { return false; };
        std::shared_ptr<GlanceScanMemory> scanMemory; // null: one without storage
    };
    explicit TrackingMonitor(Inputs inputs);

    static bool isBackupVolumeMounted(const std::string& volumeUUID);

    platform::Observed<std::optional<TrackingStatus>> status;      // the section "Change Tracking"
    platform::Observed<std::optional<GlanceScanOffer>> glanceScan; // At a Glance's offer to scan older backups
    platform::Observed<std::vector<BackupSpan::Move>> oldestMoves;
    platform::Observed<std::vector<BackupLeftovers::Report>> leftovers;
    platform::Observed<bool> leftoverDatesShown{false}; // only the views change it
    platform::Clock now = platform::Time::now;
    const std::shared_ptr<GlanceScanMemory> scanMemory;

    /// Reads now and then regularly; a monitor that runs already begins anew.
    void start();
    /// The published values stay as they are.
    void stop();
    /// One read of the store's facts; dropped while another is under way.
    void read();
    /// Works the published values out again from the engine's status and the last facts.
    void update();

    void setWindowVisible(bool isVisible);
    void setGlanceVisible(bool isVisible); // At a Glance is on screen
    void setDetailVisible(bool isVisible); // Backup Health is on screen
    bool isWindowVisible() const { return isWindowVisible_; }
    bool isGlanceVisible() const { return isGlanceVisible_; }
    bool isDetailVisible() const { return isDetailVisible_; }

    /// The button of a row or of the offer.
    void perform(TrackingStatus::Action::Kind kind);

    /// The destination lost more of its oldest backups at once than thinning takes.
    std::optional<BackupSpan::Jump> oldestJump(const std::optional<std::string>& destinationID) const;
    /// The destination's oldest backup moved far while nobody watched.
    std::optional<BackupSpan::Move> oldestMove(const std::optional<std::string>& destinationID) const;

private:
    platform::Task<> readStore(std::shared_ptr<TrackingStore::Reader> reader);
    platform::Task<> checkMounts();
    void updateGlanceWatch();

    const Inputs inputs_;
    std::optional<TrackingStore> store_;                  // of the last read
    std::optional<std::set<std::string>> mountedVolumes_; // absent until a mount check has ended
    std::shared_ptr<TrackingStore::Reader> reader_;       // kept while running, shared with the read under way
    bool isRunning_ = false;
    bool reading_ = false;
    bool checkingMounts_ = false;
    bool missedRead_ = false; // a read was due while the window was hidden
    bool isWindowVisible_ = true;
    bool isGlanceVisible_ = false;
    bool isDetailVisible_ = false;
    platform::RepeatingTimer readTimer_;
    platform::RepeatingTimer glanceTimer_; // while At a Glance follows a scan
    platform::OwnedTasks tasks_;
};

} // namespace corvane
