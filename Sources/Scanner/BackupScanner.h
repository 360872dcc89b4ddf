#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Scanner/BackupScannerConfiguration.h"
#include "Sources/Scanner/BackupScannerStatus.h"
#include "Sources/Scanner/ScannerServices.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

class ScannerLoop;

/// Compares older backups with one another in the background, where the journal can't tell what changed between them,
/// and puts what it finds into the change index. It works on a thread of its own, in slices, and only while nothing
/// else needs the disk.
///
/// Thread-safe, and started only once. Its services must stay valid until its thread has ended, which may be minutes
/// after `stop` gave up waiting.
class BackupScanner {
public:
    using Configuration = BackupScannerConfiguration;
    using Status = BackupScannerStatus;
    using Phase = Status::Phase;

    BackupScanner(Configuration configuration, ScannerServices services);
    ~BackupScanner(); // asks the thread to end, but doesn't wait for it
    BackupScanner(const BackupScanner&) = delete;
    BackupScanner& operator=(const BackupScanner&) = delete;

    // Before the start:

    /// The turns at the backup disk that it shares with the user's own reads.
    void setDiskTurns(std::shared_ptr<BackupDiskTurns> turns);
    /// Whether this launch's first indexing run is over. Until then the scanner leaves the index alone.
    void setIndexReady(std::function<bool()> isReady);

    void start();
    /// Waits at most `timeout` seconds for the thread.
    void stop(double timeout);

    Status status() const;

    /// The user wants the older backups scanned now, on a network destination that has to be connected for it. False if
    /// no such scan can be started.
    bool scanOlderBackupsNow();
    void stopManualScan();
    /// The computer has woken up.
    void noteWake();

    /// The devices that the user's scan has connected.
    std::vector<std::string> connectedSessionDevices() const;

    /// When old checks were last deleted, and the backups that counted as listed then. Absent until the first clean-up
    /// of this launch.
    struct ChecksCleanup {
        platform::Time at;
        std::set<std::int64_t> listedKeys;
    };
    std::optional<ChecksCleanup> lastChecksCleanup() const;

private:
    const std::shared_ptr<ScannerLoop> loop_; // shared with its thread
    std::atomic<bool> isStarted_ = false;
};

} // namespace corvane
