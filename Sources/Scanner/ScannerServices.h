#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Threads/Executor.h"
#include "Sources/Backups/Disks/BackupDiskTurns.h"
#include "Sources/Backups/Ports/DiskImageEjecting.h"
#include "Sources/Backups/Ports/ScanDestinationAttaching.h"
#include "Sources/Base/EngineLog.h"
#include "Sources/Base/FileLock.h"
#include "Sources/Scan/BackupScanStore.h"
#include "Sources/Scan/ReservoirPick.h"
#include "Sources/Scanner/Disks/ScanMounting.h"
#include "Sources/Scanner/IdleSleepPreventing.h"
#include "Sources/Scanner/Pairs/ScanSetSink.h"
#include "Sources/Scanner/ScanBackupList.h"
#include "Sources/Scanner/ScanConditions.h"
#include "Sources/Scanner/ScanIndexSource.h"

#include <functional>
#include <memory>
#include <string>

namespace corvane {

/// The scanner's injected dependencies.
struct ScannerServices {
    ScannerServices(); // with the defaults of everything that has one

    std::shared_ptr<BackupScanStore> store;
    std::shared_ptr<ScanIndexSource> index;
    std::shared_ptr<ScanSetSink> sink;
    std::shared_ptr<ScanMounting> mounter;
    std::shared_ptr<ScanConditions> conditions;
    std::function<ScanBackupList()> backupList; // may throw
    EngineLog log;

    // These may be null:
    std::shared_ptr<FileLock> fileLock; // held while this process scans
    std::shared_ptr<BackupDiskTurns> diskTurns;
    std::shared_ptr<ScanDestinationAttaching> attacher;
    std::shared_ptr<DiskImageEjecting> ejector;
    std::shared_ptr<IdleSleepPreventing> idleSleep;
    std::function<void()> onStop; // the last thing that the scanner's thread does

    std::function<std::string(platform::Time)> names; // how backups are named after their dates
    platform::Clock now;
    ReservoirPick::Random random;
    std::function<bool()> networkAvailable;
    std::function<bool(const std::string& device)> deviceExists;
    std::function<void(platform::Action)> spawn; // runs on a thread of its own
    std::function<void(double seconds)> sleepFor;
};

} // namespace corvane
