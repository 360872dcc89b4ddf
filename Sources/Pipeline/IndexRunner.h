#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Threads/Executor.h"
#include "Sources/Backups/Ports/BackupCatalog.h"
#include "Sources/Backups/Ports/LocalSnapshotSource.h"
#include "Sources/Base/EngineLog.h"
#include "Sources/Base/FileLock.h"
#include "Sources/Base/Locked.h"
#include "Sources/Index/Sampling/BackupActivity.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Indexer/ChangeIndexer.h"
#include "Sources/Pipeline/IndexRunnerState.h"
#include "Sources/Pipeline/TimeMachineSources.h"

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

struct IndexRunResult;

/// Keeps the change index up to date with the backups. `check` is called periodically: if the backup list has changed,
/// it runs the indexer over every scope or defers the run.
class IndexRunner {
public:
    using State = IndexRunnerState;
    using Deferral = IndexDeferral;
    using Wait = IndexWait;
    using RunProgress = IndexRunProgress;
    using HeldDisk = corvane::HeldDisk;

    /// What one run works with.
    struct Run {
        ChangeIndexer indexer;
        std::shared_ptr<BackupCatalog> catalog;
    };

    /// What came of a check.
    struct Outcome {
        enum class Kind { deferred, failed, upToDate, ran };

        Kind kind = Kind::upToDate;
        std::optional<Deferral> deferral = std::nullopt;
        std::string error = {}; // of `failed`

        friend bool operator==(const Outcome&, const Outcome&) = default;
    };

    struct Services {
        std::shared_ptr<ChangeIndexStore> store;
        std::function<Run()> makeRun;
        std::shared_ptr<LocalSnapshotSource> localSnapshots; // may be missing
        std::vector<std::string> scopes;                     // normalised
        std::function<BackupListHead()> listCheck;
        std::shared_ptr<BackupActivity> activity;
        std::shared_ptr<FileLock> indexLock;
        platform::Clock now;
        EngineLog log;

        // Seconds:
        std::optional<double> horizon; // only backups as young as this are built; nothing: all
        double maxBackupWait = 1800;
        double maxBlockerWait = 1800;
        double retryBase = 300; // after a first failure; it doubles with each
        double retryMax = 14'400;
    };
    explicit IndexRunner(Services services) : services_(std::move(services)) {}

    /// `blocker` returns a reason to defer the run, if there is one; `beforeRun` is called at the start of a run.
    /// Blocks until the run has ended; concurrent calls are serialised.
    Outcome check(const std::function<std::optional<std::string>()>& blocker, const platform::Action& beforeRun);

    State state() const { return state_.value(); }

private:
    struct Obstacle {
        Deferral deferral;
        std::optional<Wait> waitingFor = std::nullopt;
        std::optional<platform::Time> waitEndsBy = std::nullopt;
    };

    Outcome missPreferences(const std::string& error);
    void noteListHead(const BackupListHead& head);
    bool isUpToDate(const BackupListHead& head) const;
    std::optional<platform::Time> backsOffUntil(const std::optional<platform::Time>& latest, platform::Time now) const;
    Outcome decide(Outcome outcome, platform::Time now);

    std::optional<Obstacle> runningBackup(platform::Time now);
    std::optional<Obstacle> blockage(const std::optional<std::string>& reason, platform::Time now);
    std::optional<Obstacle> lockIndex();
    Outcome putOff(const Obstacle& obstacle, PipelineLogLevel level);

    Outcome run(const BackupListHead& head, const platform::Action& beforeRun);
    Outcome finish(const IndexRunResult& result, const BackupListHead& head, platform::Time start);
    static void accept(State& state, const IndexRunResult& result, const BackupListHead& head, platform::Time start);
    Outcome failToReadBackups(const std::string& error, const BackupListHead& head, platform::Time start);
    void countFailure(State& state, const std::optional<platform::Time>& latest, platform::Time start) const;

    const Services services_;
    std::mutex runLock_; // held throughout a check
    std::optional<platform::Time> waitingForBackupSince_;
    std::optional<platform::Time> waitingForBlockerSince_;
    Locked<State> state_;
};

} // namespace corvane
