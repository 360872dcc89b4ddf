#pragma once

#include "Platform/Threads/SerialQueue.h"
#include "Sources/Pipeline/Pipeline.h"
#include "Sources/WatchdogStatus/TrackingStatus.h"

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

class BackupDiskTurns;
class VersionReader;
struct BackupObservation;

/// The application's owner of the engine's `Pipeline`: opens it over the store, tries again while the store can't be
/// opened, and gives access to it. Any thread may call it. Before the pipeline runs, every question answers nothing or
/// false.
class PipelineService {
public:
    /// The store file of the whole application, resolved once. Nothing where the chosen path was refused.
    static const std::optional<std::string>& storeURL();
    /// Whether the store is another than the default one. Such a run leaves no preferences, login item or widget
    /// snapshot behind.
    static bool isScratchStore();

    struct Options {
        std::shared_ptr<BackupActivity> activity;
        std::shared_ptr<BackupDiskTurns> diskTurns;
        /// The reader through which the index looks into local snapshots. Asked on the pipeline's work queue.
        std::function<std::shared_ptr<VersionReader>()> versionReader;
        std::optional<std::string> store = storeURL();
        double retryInterval = 300;
    };
    /// Starts nothing.
    explicit PipelineService(Options options);
    ~PipelineService();

    /// Returns at once.
    void start();
    /// For good. Blocks for a few seconds at most; the recorder lock is free afterwards.
    void stop();

    std::optional<TrackingStatus::StoreProblem> storeProblem() const;
    std::optional<PipelineStatus> status() const;
    std::optional<BackupScannerStatus> scanStatus() const;
    std::optional<Pipeline::InvariantCheck> lastIndexCheck() const;

    void noteWake();
    /// Whether a scan of the older backups was started.
    bool performTrackingAction(TrackingStatus::Action::Kind kind);
    /// Whether the reads were stored in the index.
    bool saveBackupReads(const std::vector<BackupObservation>& reads);

private:
    std::shared_ptr<Pipeline> pipeline() const;
    // On the work queue:
    void openPipeline();
    std::shared_ptr<Pipeline> makePipeline();
    void retryLater(const std::string& error);

    const Options options_;
    const platform::Time startedAt_ = platform::Time::now();
    bool openFailed_ = false; // at least once; used on the work queue

    mutable std::mutex lock_; // guards the three below; never held while the pipeline is called
    std::shared_ptr<Pipeline> pipeline_;
    bool stopped_ = false;
    std::optional<TrackingStatus::StoreProblem> openProblem_;

    // Last, since their actions use all of the above.
    platform::SerialQueue backgroundQueue_;
    platform::SerialQueue controlQueue_;
    platform::SerialQueue workQueue_;
};

} // namespace corvane
