#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/BackupPoint.h"
#include "Sources/Backups/Ports/LocalSnapshotSource.h"
#include "Sources/Versions/BackupFolder.h"
#include "Sources/Versions/BackupStat.h"
#include "Sources/Versions/VersionProviding.h"

#include <memory>
#include <mutex>
#include <vector>

namespace corvane {

/// Provides versions from this computer's snapshots and backups. Slow look-ups are cached for half a minute.
class LiveVersionProvider final : public VersionProviding {
public:
    /// All may be called from any thread.
    struct Inputs {
        std::shared_ptr<LocalSnapshotSource> localSnapshots;
        /// The backups that Time Machine lists now; nothing where that isn't known.
        std::function<std::optional<std::vector<platform::Time>>()> listedBackups;
        /// The backups that the change index knows, and other computers' that can be read.
        std::function<std::vector<BackupPoint>()> storedBackups;
        platform::Clock now = platform::Time::now;
    };

    LiveVersionProvider(
        std::shared_ptr<VersionReader> reader, Inputs inputs, std::shared_ptr<RestoreLedger> restoreLedger = nullptr);

    VersionSource source(const BrowseBackup& backup, bool isFolder) override;
    std::optional<SnapshotDate> snapshotDate(const BrowseBackup& backup) override;
    std::optional<std::string> cachedCopy(const std::string& path, std::int64_t backupID) override;
    void releaseCopies(const std::set<std::string>& stillInUse) override;
    std::string read(const VersionReader::Request& request, const VersionReader::CancellationTest& isCancelled,
        const VersionReader::StageCallback& progress) override;
    Restorer::Result restore(const std::string& path, const BrowseBackup& backup, const std::string& folder,
        const std::string& name, const VersionReader::CancellationTest& isCancelled,
        const std::function<void(const Restorer::Stage&)>& progress) override;

    /// The next question about a source reads the list of snapshots again. So it does after any `snapshotGone`.
    void forgetLocalSnapshots();

    /// Whether the source can be read without a mount of a backup and without a turn at the backup disk.
    bool isFreeToRead(const VersionSource& source);

    /// The states of these paths in the backup's local snapshot, or without one in the backup itself if it is mounted
    /// already; nothing where they can't be read soon.
    std::optional<VersionReader::Stats> boundaryStates(
        const std::vector<std::string>& paths, const BrowseBackup& backup);

    /// The folder as it was in that backup. `countsItems` says by name whose items are counted. Throws `ReadError`.
    BackupFolder listFolder(const std::string& path, const BrowseBackup& backup,
        const BackupFolderEntry::CountsItems& countsItems, const VersionReader::CancellationTest& isCancelled,
        const std::function<void(BackupObservation::Source)>& progress);

    /// The item's state in that backup. With `quick`, a read that is not free throws `needsClick`. Throws `ReadError`.
    BackupStat statItem(const std::string& readPath, const BrowseBackup& backup, bool quick,
        const VersionReader::CancellationTest& isCancelled);

private:
    /// A cached value and its time.
    template <class Value>
    struct Remembered {
        Value value;
        platform::Time at;
    };
    using Guard = std::lock_guard<std::mutex>;

    bool isFresh(platform::Time at) const;
    std::vector<LocalSnapshot> snapshotList();
    void noteFailure(const ReadError& error);
    std::vector<BackupPoint> storedPoints();
    std::optional<BackupPoint> storedPoint(const BrowseBackup& backup);
    BackupFolder listFolderOnce(const std::string& path, const BrowseBackup& backup,
        const BackupFolderEntry::CountsItems& countsItems, const VersionReader::CancellationTest& isCancelled,
        const std::function<void(BackupObservation::Source)>& progress);
    BackupObservation::Source observationSource(const VersionSource& source);

    const std::shared_ptr<VersionReader> reader_;
    const Inputs inputs_;
    const std::shared_ptr<RestoreLedger> restoreLedger_;

    std::mutex lock_; // held during a refresh, so that other threads don't repeat it
    std::optional<Remembered<std::vector<LocalSnapshot>>> snapshotList_;
    std::optional<Remembered<std::vector<BackupPoint>>> stored_;
};

} // namespace corvane
