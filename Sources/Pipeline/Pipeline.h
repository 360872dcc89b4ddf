#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Base/EngineLog.h"
#include "Sources/Base/FileLock.h"
#include "Sources/Base/SamplingScheduler.h"
#include "Sources/Index/Sampling/BackupActivity.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Indexer/ChangeIndexer.h"
#include "Sources/Journal/Recording/EventSource.h"
#include "Sources/Journal/Recording/JournalRecorder.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Sources/Pipeline/ErrorSink.h"
#include "Sources/Pipeline/IndexInvariants.h"
#include "Sources/Pipeline/IndexRunner.h"
#include "Sources/Pipeline/PipelineConfiguration.h"
#include "Sources/Pipeline/PipelineStatus.h"
#include "Sources/Pipeline/RecordingStart.h"
#include "Sources/Pipeline/RetentionRunner.h"
#include "Sources/Pipeline/TimeMachineSources.h"
#include "Sources/Scanner/BackupScanner.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace corvane {

class LeftoverChecks;
class OldestBackupTracker;

/// The running engine for one store: it records changes, indexes the backups, prunes the journal, monitors the backups,
/// and checks its own consistency. Thread-safe. It is owned by a shared pointer, since scheduled work holds it weakly.
class Pipeline : public std::enable_shared_from_this<Pipeline> {
public:
    using Configuration = PipelineConfiguration;
    using Status = PipelineStatus;
    using TimeMachineSources = corvane::TimeMachineSources;

    struct Services {
        std::shared_ptr<JournalStore> journal;
        std::shared_ptr<JournalStore> recorderStore; // connections of their own for the recorder's two writers;
        std::shared_ptr<JournalStore> fillStore;     // without them `journal` serves
        std::shared_ptr<ChangeIndexStore> indexStore;
        std::shared_ptr<const EventSource> source;
        TimeMachineSources timeMachine;
        std::function<ChangeIndexer(const std::optional<std::string>& storeUUID)> makeIndexer;
        std::shared_ptr<BackupActivity> activity;
        std::shared_ptr<SamplingScheduler> control; // the recorder and its lock
        std::shared_ptr<SamplingScheduler> work;    // indexing, pruning and checks, one at a time
        std::shared_ptr<SamplingScheduler> filler;  // gaps of the journal
        std::shared_ptr<SamplingScheduler> leftoverWork;
        std::shared_ptr<BackupScanner> scanner;    // of older backups; may be missing
        std::optional<std::string> scannerProblem; // why it is missing, if it should be there
        platform::Clock now;
        EngineLog log;
    };
    Pipeline(Configuration configuration, Services services);
    ~Pipeline();
    Pipeline(const Pipeline&) = delete;
    Pipeline& operator=(const Pipeline&) = delete;

    /// Call it once, and not after `stop`. The work then runs on the schedulers.
    void start();
    /// Ends recording and scanning for good. The recorder gets `timeout` seconds, the scanner 5. An index run or a
    /// pruning that is under way goes on until the process ends.
    void stop(double timeout);

    Status status() const;

    /// The user's scan of the older backups. `scanOlderBackupsNow` returns false if there is no scanner to run it.
    bool scanOlderBackupsNow();
    void stopBackupScan();
    /// The computer has woken up.
    void noteWake();

    struct InvariantCheck {
        platform::Time at;
        IndexInvariants::Report report;
    };
    /// The last check that could be made.
    std::optional<InvariantCheck> lastInvariantCheck() const;

    const Configuration& configuration() const { return configuration_; }
    const std::shared_ptr<ChangeIndexStore>& indexStore() const { return services_.indexStore; }

private:
    std::shared_ptr<IndexRunner> makeIndexRunner() const;
    std::shared_ptr<RetentionRunner> makeRetentionRunner() const;
    bool isStopped() const;
    /// Runs the step later, unless the pipeline is gone or stopped by then.
    void schedule(SamplingScheduler& scheduler, double after, std::function<void(Pipeline&)> step);
    /// Logs what `work` throws, so that the queue survives and the next step is still scheduled.
    void attempt(const char* component, const platform::Action& work) const;

    // On the control schedule:
    void controlStep();
    void takeRecorderLock();
    void retryRecorderLock(bool hasFailed);
    void record();
    void releaseRecorderLock();
    void recordIndexHorizon();
    void convertStorage();
    std::optional<std::uint64_t> launchStartPoint();

    // On the work schedule:
    void indexStep(bool isPeriodic);
    void checkIndex();
    void scheduleNextIndexSteps(bool isPeriodic);
    void retentionStep();
    void checkInvariants();

    const Configuration configuration_;
    const Services services_;
    const std::shared_ptr<ErrorSink> errors_;
    const EngineLog log_;                          // by way of `errors_`
    const std::shared_ptr<FileLock> recorderLock_; // held while this process records
    const std::shared_ptr<JournalRecorder> recorder_;
    const std::shared_ptr<IndexRunner> indexRunner_;
    const std::shared_ptr<RetentionRunner> retention_;
    const std::shared_ptr<OldestBackupTracker> oldestBackups_;
    const std::shared_ptr<LeftoverChecks> leftovers_;

    mutable std::mutex lock_; // guards all below; of the other components, only schedulers are called while it is held
    bool isStarted_ = false;
    bool isStopped_ = false;
    bool isStartingToRecord_ = false; // these two tell when the recorder lock may go: a start that is under way and
    bool hasRecorderEnded_ = false;   // a stop both need it to their end
    std::optional<platform::Time> startedAt_;
    std::int64_t lockRetries_ = 0;
    bool lockTried_ = false;
    std::optional<RecordingStart::Point> catchUpStart_;
    std::optional<platform::Time> periodicCheck_; // when the next index checks come
    std::optional<platform::Time> deadlineCheck_;
    bool invariantsChecked_ = false; // after the first index run
    std::optional<InvariantCheck> lastInvariantCheck_;
};

} // namespace corvane
