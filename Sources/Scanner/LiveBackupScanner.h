#pragma once

#include "Sources/Base/EngineLog.h"
#include "Sources/Index/Sampling/BackupActivity.h"
#include "Sources/Scanner/BackupScanner.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace corvane {

/// The scanner that the application runs, over the store file that holds the change index; the caller starts it. Throws
/// where its own store, which lies beside that file, can't be opened.
std::shared_ptr<BackupScanner> makeLiveBackupScanner(const std::string& indexFile,
    const std::vector<std::string>& scopes, std::shared_ptr<BackupActivity> activity, bool manualOnly, EngineLog log);

/// The production services of that scanner. `sessionDevices`: see `BackupScanner::connectedSessionDevices`.
ScannerServices liveScannerServices(const std::string& indexFile, const BackupScannerConfiguration& configuration,
    std::shared_ptr<BackupActivity> activity, EngineLog log, std::function<std::vector<std::string>()> sessionDevices);

} // namespace corvane
