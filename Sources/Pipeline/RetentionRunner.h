#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/MergedBackupList.h"
#include "Sources/Base/EngineLog.h"
#include "Sources/Base/FileLock.h"
#include "Sources/Base/Locked.h"
#include "Sources/Base/SharedOptional.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Journal/Recording/EventSource.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Sources/Pipeline/RetentionRunnerState.h"
#include "Sources/Retention/JournalRetention.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace corvane {

/// Deletes from the journal, once a day, what the change index does not need any more.
class RetentionRunner {
public:
    using State = RetentionRunnerState;
    using Keys = JournalRetention::Keys;

    struct Services {
        std::shared_ptr<JournalStore> journal;
        std::shared_ptr<ChangeIndexStore> index;
        std::shared_ptr<const EventSource> source;
        std::function<MergedBackupList()> backupList;
        std::function<SharedOptional<Keys>()> lastAcceptedKeys; // by the index runner
        std::shared_ptr<FileLock> indexLock;
        platform::Clock now;
        EngineLog log;

        // Seconds:
        std::optional<double> appHorizon;
        double minimumAge = 3 * 86'400;
        double pause = 0.1; // between batches of deletion
    };
    explicit RetentionRunner(Services services) : services_(std::move(services)) {}

    /// One pass. Nothing where none was due, another process uses the index, or the pass failed.
    std::optional<JournalRetention::Report> run();

    State state() const { return state_.value(); }

private:
    JournalRetention::Rules rules(platform::Time now) const;
    bool isOfLiveStore(platform::Time now);
    std::string cleanUpBackupRows(const std::optional<Keys>& listed, platform::Time now);
    void noteError(platform::Time now, const std::string& error);

    const Services services_;
    Locked<State> state_;
};

} // namespace corvane
