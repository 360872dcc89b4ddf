#pragma once

#include "Platform/Threads/Executor.h"
#include "Sources/Backups/Disks/BackupDiskTurns.h"
#include "Sources/Backups/Ports/BackupContents.h"
#include "Sources/Base/EngineLog.h"
#include "Sources/Index/Sampling/BackupActivity.h"
#include "Sources/Pipeline/Pipeline.h"
#include "Sources/Pipeline/TimeMachineSources.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace corvane {

struct LivePipelineOptions {
    std::string storeURL;
    std::vector<std::string> paths; // what is recorded and indexed

    // Serial executors that must outlive the pipeline:
    platform::Executor& controlQueue;
    platform::Executor& workQueue;
    platform::Executor& backgroundQueue;

    std::shared_ptr<BackupActivity> activity;
    std::function<std::shared_ptr<BackupContents>()> makeContents; // how an indexing run looks into backups; optional
    TimeMachineSources sources = TimeMachineSources::live();
    EngineLog log;

    bool scanOlderBackups = true;
    bool manualOnly = false;                    // the scanner works only when the user asks it to
    EngineLog backfillLog;                      // the scanner's; without it `log`
    std::shared_ptr<BackupDiskTurns> diskTurns; // shared with the user's own reads; optional
};

/// The engine as the application runs it; the caller starts it. Throws where the store can't be opened. If only the
/// scan store can't be opened, the engine runs without the scanner.
std::shared_ptr<Pipeline> makeLivePipeline(const LivePipelineOptions& options);

} // namespace corvane
